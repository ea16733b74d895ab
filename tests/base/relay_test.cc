#include "base/relay.h"
#include <cstring>
#include <doctest/doctest.h>
#include <thread>

namespace {

// Passes the numbers from 0 on, and answers how many were wanted.
int pass_numbers(Relay& relay, int count) {
    for (int i = 0; i < count; ++i) {
        auto room = relay.room();
        if (room.empty()) return i;
        std::memcpy(room.data(), &i, sizeof i);
        relay.pass(sizeof i);
    }
    if (!relay.room().empty()) relay.pass(0);
    return count;
}

// Takes numbers as long as they come in order, and answers how many there were.
int take_numbers(Relay& relay, std::size_t taker) {
    for (int expected = 0;; ++expected) {
        auto piece = relay.next(taker);
        if (piece.empty() || std::memcmp(piece.data(), &expected, sizeof expected) != 0) return expected;
    }
}

}

TEST_CASE("every taker sees every piece once and in order") {
    Relay relay(3, 64, 2);
    int taken = 0;
    std::jthread other([&] { taken = take_numbers(relay, 0); });
    std::jthread maker([&] { pass_numbers(relay, 20'000); });
    CHECK(take_numbers(relay, 1) == 20'000);
    other.join();
    CHECK(taken == 20'000);
}

TEST_CASE("whoever stops lets all others go") {
    Relay relay(2, 64, 2);
    std::jthread idle([&] { while (!relay.next(0).empty()) {} });
    std::jthread stopping([&] { relay.next(1), relay.next(1), relay.stop(); });
    CHECK(pass_numbers(relay, 20'000) < 5);
    CHECK(relay.is_stopped());
}
