#pragma once
#include "base/result.h"
#include <string_view>

struct Core;

namespace storage {

// Asked before anything touches a game's files: which activity has them, in a sentence for the player.
Result<> ensure_game_not_busy(const Core& core, std::string_view game);
// The same for the game's own download.
Result<> ensure_game_can_download(const Core& core, std::string_view game);

}
