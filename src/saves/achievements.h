#pragma once
#include <string_view>

namespace saves {

// Whether the game once had this achievement for the player to tick off by hand.
bool has_legacy_achievement(std::string_view game, std::string_view achievement);

}
