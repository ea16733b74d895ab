#pragma once
#include "core/core.h"
#include "files/files.h"
#include <functional>

// The one door through which other files of a game come to count, whatever brings them: so none can forget to ask
// whether somebody plays it, and whoever plays saves into the version that he will play next.
namespace storage {

// The code of the refusal while somebody plays the game. Roads that can wait go on when he has ended.
inline constexpr const char* is_played = "game_played";

// Locks the library, unless somebody plays the game: also when the launcher did not start it, in any of its versions.
// For what changes files in their place, on which nobody else may work meanwhile (`BusyGame`).
Result<Store::Locked> lock_when_not_played(Store& store, std::string_view game);

struct Staged { files::Path from, to; };                      // in one folder, all of them

// All of it under one lock, so that nobody sees the game between its steps.
struct LiveChange {
    std::function<Result<>(Core&)> check;                     // what else must be as it was when the work began
    std::vector<Staged> staged = {};                          // takes its place then, in this order
    const char* not_placed = "";                              // the refusal when it cannot
    std::function<Result<>(Core&)> record;                    // writes it down: from then on it counts
    // Where that fails, everything goes back. When that fails too, this is told: behind the reason or in its place.
    const char* not_put_back = "";
    bool tells_reason = false;
};
Result<> go_live(Store& store, std::string_view game, const LiveChange& change);

}
