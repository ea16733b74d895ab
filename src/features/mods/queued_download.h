#pragma once
#include "mods/change.h"

namespace mods {

// Whether the player's settings and the game let the mod come now.
Result<> ensure_may_come(const ModChange& change, const Mod& mod);

// Installs the mod if that may be now, and writes down how it went. What was broken off or has to wait is no failure:
// it is done as soon as it can be.
Result<> run_queued_mod_download(ModChange& change, const Mod& mod, bool repair = false);

}
