#pragma once
#include "mods/change.h"

namespace mods {

// Takes a mod's files out of the game, and answers what the mod is then. Held back while another mod requires it; what
// the player changed stays, as does everything in a copy of the game that is not the launcher's own.
Result<Status> remove_mod(const ModChange& change, const Mod& mod);

// Makes room for the reviewed file in the place of one that the player changed, which is kept.
Result<> make_room_for_repair(const ModChange& change, const Mod& mod);

}
