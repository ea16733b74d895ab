#pragma once
#include "library/records.h"
#include "platform/processes.h"

namespace launch {

// Some games play from the player's own disc. Whether its data lies where the game will look, unless the player starts
// it in another way.
Result<> check_disc_data(const library::Entry& entry, const platform::Command& command);

}
