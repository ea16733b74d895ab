#pragma once
#include "core/core.h"

// What a restart would lose or break off, in the words that tell the player what to end first. The status names the
// first that holds; the restart asks for each once more while it holds the lock that keeps it so. Of uploads their own
// features tell.
namespace self_update {

inline constexpr const char* overlay_is_open = "Close the in-game overlay before restarting to apply this update.";

// Of what the library does: null when nothing is in the way.
const char* core_restart_blocker(const Core& core);

}
