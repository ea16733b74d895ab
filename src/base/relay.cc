#include "base/relay.h"
#include "base/workers.h"
#include <algorithm>
#include <deque>

namespace {
struct alignas(4096) Page { std::byte bytes[4096]; };         // whole pages: disks like them best
}

struct Relay::Line {
    struct Place {                                            // one taker, and how far it has come
        Taker take;
        std::uint64_t taken = 0;
        Worker thread;
    };

    const std::size_t pieces, piece_size;
    const std::unique_ptr<Page[]> memory;
    std::vector<std::size_t> filled;
    std::mutex mutex;
    std::condition_variable moved;
    std::uint64_t passed = 0;
    bool closed = false, failed = false;
    std::deque<Place> places;                                 // last, so that the threads end first

    Line(std::size_t pieces, std::size_t size)
        : pieces(pieces), piece_size(size), memory(std::make_unique_for_overwrite<Page[]>((pieces * size - 1) / sizeof(Page) + 1)), filled(pieces) {}
    std::span<std::byte> piece(std::uint64_t number) const { return {memory[0].bytes + number % pieces * piece_size, piece_size}; }
    std::uint64_t taken_by_all() const { return std::ranges::min_element(places, {}, &Place::taken)->taken; }

    // Takes the next piece of a place. The lock is open meanwhile: nobody else touches a piece that is not yet taken.
    void take(Place& place, std::unique_lock<std::mutex>& lock) {
        const auto bytes = piece(place.taken).first(filled[place.taken % pieces]);
        lock.unlock();
        bool good = false;
        try {
            good = place.take(bytes);
        } catch (...) {
            // Counts as a failure of the taker.
        }
        lock.lock();
        ++place.taken;
        if (!good) failed = true;
        moved.notify_all();
    }

    void serve(Place& place) {
        std::unique_lock lock(mutex);
        while (true) {
            moved.wait(lock, [&] { return closed || failed || place.taken < passed; });
            if (failed || place.taken == passed) return;
            take(place, lock);
        }
    }
};

Relay::Relay(std::size_t pieces, std::size_t piece_size, std::vector<Taker> takers) : line(std::make_unique<Line>(pieces, piece_size)) {
    for (auto& taker : takers) line->places.emplace_back(std::move(taker));
    if (pieces == 1) return;                                  // nothing could go on beside
    for (auto& place : line->places) place.thread.start("relay", [&, line = line.get()](std::stop_token) { line->serve(place); });
}

Relay::~Relay() { finish(); }

std::span<std::byte> Relay::room() {
    std::unique_lock lock(line->mutex);
    line->moved.wait(lock, [&] { return line->failed || line->passed - line->taken_by_all() < line->pieces; });
    if (line->failed) return {};
    return line->piece(line->passed);
}

void Relay::pass(std::size_t filled) {
    std::unique_lock lock(line->mutex);
    line->filled[line->passed++ % line->pieces] = filled;
    line->moved.notify_all();
    for (auto& place : line->places)
        if (!place.thread.running() && !line->failed) line->take(place, lock);         // it has none
}

bool Relay::finish() {
    {
        std::lock_guard lock(line->mutex);
        line->closed = true;
        line->moved.notify_all();
    }
    for (auto& place : line->places) place.thread.stop();
    return !line->failed;
}
