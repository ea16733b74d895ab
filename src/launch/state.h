#pragma once
#include <cstdint>
#include <map>
#include <string>

namespace launch {

// A game that the launcher started and that still runs.
struct TrackedGame {
    std::uint64_t started_at = 0;                             // Unix ms
};

// A program that sets up a game's original data.
struct Preparation {
    std::uint64_t started_at = 0;
};

// What the library lock guards of the programs that were started, by game id.
struct State {
    std::map<std::string, TrackedGame, std::less<>> games;
    std::map<std::string, Preparation, std::less<>> preparations;
};

}
