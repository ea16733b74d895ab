#pragma once
#include "archive/input.h"
#include <vector>

namespace mod_formats {

// The files that a plugin of Morrowind needs before it, from its first record. Nothing else of it is read.
Result<std::vector<std::string>> read_plugin_masters(const archive::Input& plugin);

}
