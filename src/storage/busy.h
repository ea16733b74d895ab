#pragma once
#include "core/core.h"

namespace storage {

// Asked before anything touches a game's files: which activity has them, in a sentence for the player.
Result<> ensure_game_not_busy(const Core& core, std::string_view game);
// The same for the game's own download.
Result<> ensure_game_can_download(const Core& core, std::string_view game);

// Whether an installed game runs that this launcher did not start: games go on when the launcher ends.
bool is_played_untracked(const Core& core, std::string_view game);

// While it lives, the game counts as busy: for work on its files that goes on without the library lock. It begins under
// the lock, which nobody on its thread may hold when it ends.
class Operation {
public:
    Operation(Store& store, Core& core, std::string game);
    Operation(const Operation&) = delete;
    ~Operation();

private:
    Store& store;
    const std::string game;
};

}
