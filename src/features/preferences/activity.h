#pragma once
#include "preferences/document.h"
#include <span>

// How much and when games are played; whoever starts a game tells it here.
namespace preferences {

// What is known of how the game was played, or a record that says nothing.
const Activity& game_activity(const PreferencesDocument& document, std::string_view game);

Result<> record_launch(State& state, const std::string& game, std::uint64_t at);

struct PlayReport {
    std::string game;
    std::uint64_t seconds = 0;                                // since its last report
    std::uint64_t session_seconds = 0;                        // since its start
    std::optional<PlaySession> finished;
};
// All of them in one change, or none.
Result<> record_play(State& state, std::span<const PlayReport> reports);
// The same in memory alone, for a game that goes on: it reaches the file, which can be large, with the next change.
// False when that would be refused.
bool count_play(State& state, const PlayReport& report);

}
