#pragma once
#include "engines/openmw/pending_imports.h"
#include "engines/openmw/registry.h"

// Profiles as the pages see them. Most commands for them answer with it.
namespace engines::openmw {

struct PackageVersion {
    std::string version, title;                               // its archive's name
    std::optional<std::uint64_t> imported_at;                 // Unix ms
    std::vector<std::string> plugins;
    static const json::Record table;
};

struct PackageView {
    std::string id, title, game_id, version, provider = "Local archive";
    std::vector<std::string> dependencies, plugins;
    std::vector<PackageVersion> versions;                     // the current one first, then the oldest
    static const json::Record table;
};

struct Review {
    std::vector<std::string> issues;                          // what keeps the profile from being played
    std::optional<std::string> mod;                           // with which that is so
    std::vector<std::string> overrides;                       // which mod's files take the place of another's
    static const json::Record table;
};

struct Snapshot {
    std::uint64_t version = 1, revision = 0;
    std::vector<Profile> profiles;
    std::vector<PackageView> packages;
    std::map<std::string, Review> reviews;                    // by profile
    std::vector<PendingImport> pending_imports;
    static const json::Record table;
};

// A profile that cannot be reviewed has the reason as its issue.
Snapshot take_snapshot(const Path& storage, Registry registry);

}
