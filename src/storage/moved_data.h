#pragma once
#include "core/core.h"

namespace storage {

// Whoever moves the data folder, renames his home or copies it to another computer has his games there, but what is
// recorded of them names whole paths. At the start, a version that lies in no library any more, and which the main one
// has, is recorded there.
void follow_data_folder(Core& core);

}
