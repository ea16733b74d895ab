/*
 * Checks which command lines count as a shortcut request and how the queue of waiting tokens
 * treats repeats and overflow.
 */
#include "launch/shortcut_requests.h"
#include <doctest/doctest.h>

using namespace launch;

TEST_CASE("shortcuts wait in their order, each once and sixteen at most") {
    const std::string play = "--play-library-shortcut", token = "0b7c1f4e-8a51-4d0e-9c3b-2f6a7d8e9a10";
    REQUIRE(parse_shortcut_arguments({play, token}));
    for (auto& refused : std::vector<std::vector<std::string>>{
             {play}, {play, token, "x"}, {"--Play-library-shortcut", token}, {play, "0B7C1F4E-8A51-4D0E-9C3B-2F6A7D8E9A10"},
             {play, "0b7c1f4e-8a51-1d0e-9c3b-2f6a7d8e9a10"}, {play, "0b7c1f4e8a514d0e9c3b2f6a7d8e9a10"}})
        CHECK_FALSE(parse_shortcut_arguments(refused));

    ShortcutRequests requests;
    std::vector<Uuid> tokens;
    for (int i = 0; i < 17; ++i) tokens.push_back(Uuid::random());
    // The first token is offered again after each other one, yet comes out once; of 17 distinct
    // tokens the last finds 16 waiting and is dropped.
    for (auto& each : tokens) requests.add(each), requests.add(tokens[0]);
    for (int i = 0; i < 16; ++i) CHECK(requests.take().value() == tokens[i]);
    CHECK_FALSE(requests.take().value());
}
