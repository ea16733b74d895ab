/*
 * A ring of pieces between one maker and several takers. The maker fills what room gives and calls
 * pass; each taker calls next with its own number. The counts only grow, and their remainder by
 * the number of pieces finds the place in the ring. Both sides wait on one condition, so each
 * change wakes all.
 */
#include "base/relay.h"
#include <algorithm>

// Rounds up to whole pages: 3 pieces of 5000 bytes need 14999 / 4096 + 1 = 4. Neither factor may
// be zero, or the subtraction wraps around.
Relay::Relay(std::size_t pieces, std::size_t piece_size, std::size_t takers)
    : piece_size(piece_size), memory((pieces * piece_size - 1) / sizeof(Page) + 1), filled(pieces), taken(takers) {}

std::span<std::byte> Relay::room() {
    std::unique_lock lock(mutex);
    // The slowest taker may still be reading its last piece, so that one counts too: with 5 passed
    // and 3 taken, 5 - 3 + 1 = 3 are in use.
    auto in_use = [&] { return passed - std::ranges::min(taken) + (std::ranges::min(taken) > 0); };
    moved.wait(lock, [&] { return stopped || in_use() < filled.size(); });
    return stopped ? std::span<std::byte>() : piece(passed);
}

void Relay::pass(std::size_t count) {
    std::lock_guard lock(mutex);
    filled[passed++ % filled.size()] = count;
    moved.notify_all();
}

std::span<const std::byte> Relay::next(std::size_t taker) {
    std::unique_lock lock(mutex);
    moved.wait(lock, [&] { return stopped || taken[taker] < passed; });
    if (stopped) return {};
    const std::uint64_t number = taken[taker]++;
    // Taking a piece gives back the one before, which may be what room waits for.
    moved.notify_all();
    return piece(number).first(filled[number % filled.size()]);
}

void Relay::stop() {
    std::lock_guard lock(mutex);
    stopped = true;
    moved.notify_all();
}

bool Relay::is_stopped() const {
    std::lock_guard lock(mutex);
    return stopped;
}
