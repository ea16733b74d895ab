#pragma once
#include "base/guarded.h"
#include "engines/openmw/records.h"

// The mod storage folder, `mod-profiles-v1` in the launcher's data: `registry.json` and, beside it, the files of
// packages, unfinished imports and profiles.
namespace engines::openmw {

// Held from the first look into the registry to its last change, by whoever works on mods or starts the engine. Most
// only try it: "Another mod operation is in progress."
struct ModOperations {};
using ModOperationsLock = Guarded<ModOperations>;

inline constexpr std::size_t most_profiles = 24, most_mods = 256;                // in a profile
inline constexpr std::size_t most_packages = 256;                                // without the retained versions
inline constexpr std::size_t most_versions = 8, most_retained = 1'024;           // of one mod, and of all

Result<Path> mod_storage_folder(const Path& data_folder);     // made when it lacks
Result<> ensure_mod_storage_folder(const Path& folder);       // also for the folders in it; no links on the way

bool is_valid_mod_id(std::string_view id);
Result<> validate_openmw_profile(const Profile& profile);

// The registry, checked whole. Only a file that does not exist is an empty one.
Result<Registry> load_mod_registry(const Path& storage);
// Raises the revision, which stays as it was when writing fails. When it gets too large, packages and versions that no
// profile chose go, with their files.
Result<> write_mod_registry(const Path& storage, Registry& registry);

}
