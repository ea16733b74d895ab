#pragma once
#include "files/guards.h"
#include <vector>

namespace json { struct Record; }

namespace files {

// A file that an installation brought along and may check, replace and remove again.
struct OwnedFile {
    std::string path;                                         // below the installation, "/" between folders
    std::string sha256;
    std::uint64_t bytes = 0;
    bool operator==(const OwnedFile&) const = default;
    static const json::Record table;
};

struct IntegrityResult {
    std::uint64_t checked = 0, healthy = 0;
    std::vector<std::string> missing, changed;                // the first 100 of each
    static const json::Record table;
};
// Whether the files below `root` are still as they were installed.
Result<IntegrityResult> verify_owned_files(const Path& root, std::span<const OwnedFile> files,
                                           const GoOn& go_on = always);

struct Removal { std::uint64_t removed = 0, kept = 0; };
// Removes those that are; whatever the player changed or added stays, and so do the folders. When it fails half-way, it
// can be done again. `root` must lie in the library folder `library`. Whoever has read the files says by `hash` what
// they hold.
Result<Removal> remove_unchanged_owned_files(const Path& root, std::span<const OwnedFile> files, const Path& library,
                                             const GoOn& go_on = always, const HashFile& hash = sha256_file);

}
