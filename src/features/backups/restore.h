#pragma once
#include "core/core.h"
#include "library/records.h"
#include "storage/unfinished.h"

namespace backups {

using files::Path;

// A new folder in the game's folder `folder`, for what is restored.
struct StagingWords {
    storage::ScratchName name;
    const char *what, *unmade;
};
Result<storage::Scratch> stage_restore(Store& store, const Path& folder, std::uint64_t bytes, const StagingWords& words);

// Puts a restored copy, staged in the game's folder `folder`, in the place of the installed version, which is retained.
// `package.executable` lies in the staged copy. Who ends it until then is not given the copy. Answers the game's title.
Result<std::string> activate_restored_installation(Store& store, const std::string& game, const Path& folder,
                                                   const Path& staged, library::InstalledVersion package,
                                                   const files::GoOn& go_on);

}
