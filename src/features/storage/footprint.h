#pragma once
#include "library/records.h"

// What installed versions take up, and how much of it is the player's own.
namespace storage {

struct Footprint {
    std::string version;
    std::string role;                                         // "Installed", "Previous" or "Testing"
    std::uint64_t package_bytes = 0;                          // of files that are exactly as they were installed
    std::uint64_t other_bytes = 0;                            // of all others: saves, settings, mods, changed files
    static const json::Record table;
};

Result<Footprint> measure_version(const library::InstalledVersion& version, std::string role,
                                  const files::GoOn& go_on = files::always);

}
