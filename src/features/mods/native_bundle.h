#pragma once
#include "mods/install.h"
#include "workshop/pack_removal.h"

// Installs, removes and restores mods with code of their own. While files are compared and moved, the game counts as
// busy: nobody waits for the library meanwhile.
namespace mods {

// Answers the installed version. With `repair`, files that the player changed make room and are kept.
Result<std::string> install_native_bundle(const ModChange& change, const Mod& mod, bool repair, std::stop_token stop);

// Held back while another mod requires it. Files that the player changed stay.
Result<workshop::PackRemoval> remove_native_bundle(const ModChange& change, const Mod& mod);

// Brings back what was installed before the last change.
Result<> restore_native_generation(const ModChange& change, const Mod& mod);

}
