#include "base/relay.h"
#include "base/workers.h"
#include <algorithm>
#include <deque>

struct Relay::Line {
    struct Place {                                            // one taker, and how far it has come
        Taker take;
        std::uint64_t taken = 0;
        Worker thread;
    };

    std::vector<std::vector<std::byte>> pieces;
    std::vector<std::size_t> filled;
    std::mutex mutex;
    std::condition_variable moved;
    std::uint64_t passed = 0;
    bool closed = false, failed = false;
    std::deque<Place> places;                                 // last, so that the threads end first

    std::uint64_t taken_by_all() const { return std::ranges::min_element(places, {}, &Place::taken)->taken; }

    // Takes the next piece of a place. The lock is open meanwhile: nobody else touches a piece that is not yet taken.
    void take(Place& place, std::unique_lock<std::mutex>& lock) {
        const std::size_t index = place.taken % pieces.size();
        lock.unlock();
        bool good = false;
        try {
            good = place.take(std::span(pieces[index]).first(filled[index]));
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

Relay::Relay(std::size_t pieces, std::size_t piece_size, std::vector<Taker> takers) : line(std::make_unique<Line>()) {
    line->pieces.assign(pieces, std::vector<std::byte>(piece_size));
    line->filled.resize(pieces);
    for (auto& taker : takers) line->places.emplace_back(std::move(taker));
    for (auto& place : line->places) place.thread.start("relay", [&, line = line.get()](std::stop_token) { line->serve(place); });
}

Relay::~Relay() { finish(); }

std::span<std::byte> Relay::room() {
    std::unique_lock lock(line->mutex);
    line->moved.wait(lock, [&] { return line->failed || line->passed - line->taken_by_all() < line->pieces.size(); });
    if (line->failed) return {};
    return line->pieces[line->passed % line->pieces.size()];
}

void Relay::pass(std::size_t filled) {
    std::unique_lock lock(line->mutex);
    line->filled[line->passed++ % line->pieces.size()] = filled;
    line->moved.notify_all();
    for (auto& place : line->places)
        if (!place.thread.running() && !line->failed) line->take(place, lock);         // the system refused it a thread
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
