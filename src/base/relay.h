#pragma once
#include "base/page.h"
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <span>
#include <vector>

// Hands bytes from the thread that makes them to others, in pieces. Every taker sees every piece, in order. A few
// pieces may wait, so that nobody stands still for long.
class Relay {
public:
    Relay(std::size_t pieces, std::size_t piece_size, std::size_t takers);

    std::span<std::byte> room();                              // the piece to fill next; empty once stopped
    void pass(std::size_t filled);                            // hands it on; nothing filled is the end

    // The next piece; what the taker had before is given back. Empty at the end, or once stopped.
    std::span<const std::byte> next(std::size_t taker);

    void stop();                                              // by any side that cannot go on
    bool is_stopped() const;

private:
    std::span<std::byte> piece(std::uint64_t number) {
        return std::as_writable_bytes(std::span(memory)).subspan(number % filled.size() * piece_size, piece_size);
    }

    const std::size_t piece_size;
    std::vector<Page> memory;
    std::vector<std::size_t> filled;                          // by piece
    std::vector<std::uint64_t> taken;                         // by taker; the last one may still be in use
    mutable std::mutex mutex;
    std::condition_variable moved;
    std::uint64_t passed = 0;
    bool stopped = false;
};
