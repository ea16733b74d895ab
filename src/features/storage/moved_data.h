#pragma once
#include "core/core.h"

namespace storage {

// Whoever moves the data folder, renames his home or copies it to another computer has his games there, but what is
// recorded of them names whole paths. A version that lies in no library any more, and which one of them has, is recorded
// there: at the start, and when the player shows where a library lies now.
void follow_moved_libraries(Core& core);

}
