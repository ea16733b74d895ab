#pragma once
#include "base/address.h"
#include "base/result.h"

namespace web_gaming {

// What the player typed, or a file holds, as an address that the gaming browser opens: public and encrypted.
Result<Address> check_web_address(std::string_view text);

// One of the four categories; without a text the first.
Result<std::string> check_web_game_category(std::string_view text);

}
