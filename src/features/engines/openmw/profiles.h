#pragma once
#include "engines/openmw/registry.h"
#include <algorithm>

// Profiles and the packages that they choose, in a registry that the caller has loaded and writes afterwards.
namespace engines::openmw {

// The profile in a registry's list, or the choice in a profile's; nothing when there is none.
template <class List> auto find(List& list, std::string_view id) {
    const auto found = std::ranges::find(list, id, &List::value_type::id);
    return found == list.end() ? nullptr : &*found;
}

// Takes the player's whole new list, unless something was written after he saw that revision. What removed profiles had
// stays: their packages, their folder of game data, and on disk their saves.
Result<Registry> save_mod_profiles(const Path& storage, std::vector<Profile> profiles, std::uint64_t revision);

// Whether an archive may be imported into the profile: as a new mod, or for one that it has.
Result<> check_profile_import(const Registry& registry, std::string_view profile,
                              const std::optional<std::string>& mod);

// The imported package becomes its mod's current one. The former stays, for profiles that chose it.
Result<> record_package_version(Registry& registry, Package imported);

// Exactly the version that the profile chose. The answer lives as long as the registry does not change.
Result<const Package*> resolve_saved_package(const Registry& registry, const Choice& choice);

}
