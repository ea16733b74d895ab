#pragma once
#include "engines/openmw/engine.h"
#include "engines/openmw/registry.h"

// Each profile has an `openmw.cfg` of its own, so that the player's stays as it is. The profile's folder also holds
// what the engine writes: saves, settings and its log.
namespace engines::openmw {

struct ProfileConfig {
    std::string text;
    std::vector<std::string> overrides;                       // "textures/rock.dds: Stones overrides Walls"
};
// Or the first thing that keeps the profile from being played. Opens no file of a package. Without an engine, the text
// only shows whether the profile is sound.
Result<ProfileConfig> build_profile_config(const Path& storage, const Registry& registry, const Profile& profile,
                                           const Engine* engine);

}
