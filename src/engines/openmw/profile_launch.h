#pragma once
#include "engines/openmw/engine.h"
#include "engines/openmw/operation.h"

namespace engines::openmw {

// Reads every file that a mod of a profile has. The code of a refusal is the mod's id.
Result<> verify_mod(const Path& storage, const Registry& registry, const Choice& mod,
                   const files::GoOn& go_on = files::always);

// Verifies the profile's enabled mods, and answers the folder with the configuration.
Result<Path> write_profile_config(const Path& storage, const Registry& registry, const Profile& profile,
                                  const Engine& engine, const files::GoOn& go_on = files::always);

// Starts the engine with this profile's mods and nothing of the player's own configuration. Checks all its files first.
// The answer is the number of its process.
Result<std::uint32_t> launch_profile(Store& store, ModOperationsLock& operations, std::stop_token stop,
                                     std::string profile);

}
