#pragma once
#include "marketplace/previews/records.h"

// Puts back what changed of a preview's reviewed files. The player's own stay, and what he changed of the others moves
// to `repair-backups/UUID/`. A repair that is broken off can be done again.
namespace previews {

struct ChangedFile {
    std::string path;                                         // below the preview's files
    bool existed = false;                                     // and is moved aside
};
Result<std::vector<ChangedFile>> find_changed_files(const Path& preview, std::span<const files::OwnedFile> reviewed,
                                                    const files::GoOn& go_on);

// Takes them and the installation's record out of `staged`, which is laid out like a preview.
Result<> put_back(const Path& staged, const Path& preview, std::span<const ChangedFile> changed);

// Where it lies, if anything was ever moved aside.
std::optional<Path> find_backups(const Path& preview);

}
