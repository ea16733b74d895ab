#pragma once
#include "library/records.h"

namespace library {

// The game's versions have new folders: all that the entry says of the old ones follows, and it remembers both.
Result<> relocate(Entry& entry, const std::map<Path, Path>& new_folders);

// Arguments that name a path below a folder that was moved, "-data=/old/place" too, name the new place.
std::vector<std::string> rebase_path_arguments(const std::vector<std::string>& arguments,
                                               const files::RelocatedRoots& roots);

// Whether an argument has the path of the folder, or of something in it, however its program reads that.
bool is_named(const std::vector<std::string>& arguments, const Path& folder);

}
