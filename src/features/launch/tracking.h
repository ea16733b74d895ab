#pragma once
#include "core/core.h"
#include "json/table.h"
#include "launch/state.h"
#include <set>

// The games that run: how long they are played, and how they end. They go on when the launcher ends, but for private
// previews.
namespace launch {

// Answers the process's number.
Result<std::uint32_t> track(Core& core, const std::string& game, platform::Process process, Launch launch = {});

// Nothing when it does not run.
TrackedGame* running_game(const Core& core, std::string_view game);

// Notes what has ended, and how long the others have been played. Called about once a second, and writes at most once.
void watch_tracked_games(Core& core);
// The launcher ends: the games that run have no end that it could tell. Previews, and what prepares data, end with it.
void end_sessions(Core& core);

// Asks it to end, so that it can save. `now` ends it unsaved.
Result<> stop_game(Core& core, std::string game, std::optional<bool> now = {});

struct RunningGame {
    bool can_share_game = false;                              // as what the player does now
    std::string game_id;
    std::uint32_t pid = 0;
    std::uint64_t started_at = 0, seconds = 0;
    static const json::Record table;
};
std::vector<RunningGame> running_games(const Core& core);

// What could not be kept of the games that run, or of what was made for them.
std::set<std::string> failures(const Core& core);

}
