#include "base/relay.h"
#include "base/digest.h"
#include <cstring>
#include <doctest/doctest.h>
#include <utility>

namespace {

// Passes `count` numbers and answers whether all were taken.
bool pass_numbers(Relay& relay, int count) {
    for (int i = 0; i < count; ++i) {
        auto room = relay.room();
        if (room.empty()) return false;
        std::memcpy(room.data(), &i, sizeof i);
        relay.pass(sizeof i);
    }
    return relay.finish();
}

Relay::Taker add_up(int& sum, int& last) {
    return [&](std::span<const std::byte> piece) {
        int number;
        std::memcpy(&number, piece.data(), sizeof number);
        sum += number;
        return std::exchange(last, number) == number - 1;
    };
}

}

TEST_CASE("every taker sees every piece once and in order") {
    int sums[2] = {}, last[2] = {-1, -1};
    Relay relay(3, 64, {add_up(sums[0], last[0]), add_up(sums[1], last[1])});
    CHECK(pass_numbers(relay, 10'000));
    CHECK(sums[0] == 49'995'000);
    CHECK(sums[1] == sums[0]);
}

TEST_CASE("a taker that fails or throws stops whoever passes") {
    int sum = 0, last = -1;
    auto refuse = [&](std::span<const std::byte>) { return false; };
    auto throws = [&](std::span<const std::byte>) -> bool { throw std::bad_alloc(); };
    for (Relay::Taker bad : {Relay::Taker(refuse), Relay::Taker(throws)}) {
        Relay relay(2, 64, {add_up(sum, last), bad});
        CHECK_FALSE(pass_numbers(relay, 10'000));
        CHECK_FALSE(relay.finish());
        sum = 0, last = -1;
    }
}
