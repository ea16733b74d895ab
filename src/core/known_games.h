#pragma once
#include "base/result.h"
#include <string_view>

struct Core;

// "Unknown game." unless the catalogue or the player's own library has it.
Result<> ensure_known_game(const Core& core, std::string_view game);
