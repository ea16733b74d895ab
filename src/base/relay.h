#pragma once
#include <cstddef>
#include <functional>
#include <memory>
#include <span>
#include <vector>

// Passes bytes from the thread that makes them to others, in pieces. Each taker has a thread of its own and sees every
// piece, in order; a few pieces may wait, so that nobody stands still for long. With one piece only, all happens on the
// thread that passes.
class Relay {
public:
    using Taker = std::function<bool(std::span<const std::byte>)>;       // false: it failed, and wants no more
    Relay(std::size_t pieces, std::size_t piece_size, std::vector<Taker> takers);
    ~Relay();                                                 // waits for the takers; what was not passed is dropped

    std::span<std::byte> room();                              // the piece to fill next; empty once a taker failed
    void pass(std::size_t filled);                            // hands on the first `filled` bytes of it
    bool finish();                                            // waits until all is taken; false when a taker failed

private:
    struct Line;
    std::unique_ptr<Line> line;
};
