#pragma once
#include "engines/openmw/engine.h"
#include "engines/openmw/mod_work.h"
#include "engines/openmw/packages.h"

namespace engines::openmw {

// Whether mods of a profile have the files that were imported. The code of a refusal is the mod's id.
Result<> verify_mods(const Path& storage, const Registry& registry, const std::vector<Choice>& mods,
                     const Progress& progress = unheard, HashFile& hash = files::sha256_of_program);
inline constexpr char check_stopped[] = "The check of the files was stopped.";

// Verifies the profile's enabled mods, and answers the folder with the configuration.
Result<Path> write_profile_config(const Path& storage, const Registry& registry, const Profile& profile,
                                  const Engine& engine, const Progress& progress = unheard);

// Starts the engine with this profile's mods and nothing of the player's own configuration. Checks all its files first.
// The answer is the number of its process.
Result<std::uint32_t> launch_profile(Store& store, ModOperationsLock& operations, shell::Shell& shell,
                                     std::stop_token stop, std::string profile);

}
