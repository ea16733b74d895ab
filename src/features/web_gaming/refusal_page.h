#pragma once
#include "web_gaming/player_target.h"

namespace web_gaming {

// The address of a page of our own, for a game whose very first page may not be visited. It holds all that it shows:
// where the game wanted to go, and what helps.
std::string refusal_page(const Target& target, const Address& refused);

}
