#pragma once
#include "core/core.h"

namespace manage {

// "Unknown game." unless the catalogue, the player's own library or the pinned web games have it.
Result<> ensure_known_game(const Core& core, std::string_view game);

}
