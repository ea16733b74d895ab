#pragma once
#include "core/core.h"

namespace preferences {

// Pages show the player's own pictures by an address for each: "/pictures/GAME/ROLE", where "cover" is the card at the
// size of lists. What follows a "?" is theirs, so that the address can change with the picture.
inline constexpr std::string_view picture_addresses = "/pictures/";
shell::MediaAnswer show_picture(Store& store, std::string_view address);

}
