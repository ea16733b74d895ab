#pragma once
#include "library/records.h"

namespace library {

// The game's versions have new folders: all that the entry says of the old ones follows, and it remembers both.
Result<> relocate(Entry& entry, const std::map<Path, Path>& new_folders);

}
