#pragma once
#include "core/core.h"
#include "library/records.h"

namespace storage {

// Puts a restored copy, staged in the game's folder `folder`, in the place of the installed version, which is retained.
// `package.executable` lies in the staged copy. Answers the game's title.
Result<std::string> activate_restored_installation(Store& store, const std::string& game, const files::Path& folder,
                                                   const files::Path& staged, library::InstalledVersion package);

}
