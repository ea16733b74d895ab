#pragma once
#include "base/background.h"
#include "storage/game_work.h"

namespace storage {

// Moves a game in the background.
Result<> start_move(Store& store, shell::Shell& shell, Background& background, const std::string& game,
                    const std::string& location);
Result<> cancel_move(Core& core, std::string game);

}
