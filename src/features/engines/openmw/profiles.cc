/*
 * Replaces the registry's profiles as a whole, and works out which package versions it keeps and
 * which one a profile's choice means. The functions work on a Registry in memory;
 * save_mod_profiles alone loads and writes one, and it does so under a revision check. An import
 * asks check_profile_import first and then record_package_version, which moves the former current
 * package into the history. resolve_saved_package later looks in both places, so a profile can
 * stay on an older version after a newer one has been imported.
 */
#include "engines/openmw/profiles.h"
#include <fmt/format.h>

namespace engines::openmw {
namespace {

// An absent version equals no string, so it finds nothing. The pointer leads into the vector and
// is good until that vector changes.
const Package* find_version(const std::vector<Package>& versions, const std::optional<std::string>& version) {
    const auto found = std::ranges::find(versions, version, &Package::version);
    return found == versions.end() ? nullptr : &*found;
}

// Keeps the current package beside the new one, for profiles that chose it.
Result<> retain(Registry& registry, const Package& current, const std::string& imported_version) {
    auto& versions = registry.history[current.id];
    // The imported version is about to become current and must not stand in the history too.
    // Erasing it before the limits are counted also frees its place: with 8 retained versions, one
    // of them imported again, 7 remain and the current one still fits.
    std::erase_if(versions, [&](const Package& package) { return package.version == imported_version; });
    if (find_version(versions, current.version)) return {};
    std::size_t all = 0;
    for (auto& [id, retained] : registry.history) all += retained.size();
    if (versions.size() >= most_versions || all >= most_retained)
        return fail("This mod has reached its retained-version limit. Existing versions and saves were kept.",
                    "too_many_versions");
    versions.push_back(current);
    return {};
}

}

Result<Registry> save_mod_profiles(const Path& storage, std::vector<Profile> profiles, std::uint64_t revision) {
    Registry registry = TRY(load_mod_registry(storage));
    // The caller's list was made from an older registry if the numbers differ, and saving it would
    // undo what was written since.
    if (registry.revision != revision) return fail("Profiles changed. Reload them before saving.");
    if (profiles.size() > most_profiles) return fail("Keep up to 24 profiles. Export one before removing it.");
    registry.profiles.clear();
    for (Profile& profile : profiles) {
        // An error in the loop returns before anything is written, so the registry on disk keeps
        // its former profiles. Duplicates are sought among the profiles already moved over.
        TRY(validate_openmw_profile(profile));
        if (find(registry.profiles, profile.id)) return fail("Duplicate profile identity.");
        registry.profiles.push_back(std::move(profile));
    }
    TRY(write_mod_registry(storage, registry));
    return registry;
}

Result<> check_profile_import(const Registry& registry, std::string_view id, const std::optional<std::string>& mod) {
    const Profile* profile = find(registry.profiles, id);
    if (!profile) return fail("Choose an existing OpenMW profile.");
    if (profile->game_id != "openmw") return fail("This archive importer supports OpenMW profiles.");
    if (mod && !find(profile->mods, *mod)) return fail("Associate files only with a mod already in this profile.");
    if (!mod && profile->mods.size() >= most_mods)
        return fail("This profile is full. Select an existing mod to replace or repair.");
    // Those that no profile has make room.
    const auto is_needed = [&](auto& package) {
        return std::ranges::any_of(registry.profiles, [&](auto& one) { return find(one.mods, package.first); });
    };
    // A mod that the profile lists but that has no current package adds one as well, so it counts
    // as new. With 256 packages of which 3 are in no profile, the count is 253 and the import may
    // go on.
    const bool is_new = !mod || !registry.packages.contains(*mod);
    if (is_new && std::size_t(std::ranges::count_if(registry.packages, is_needed)) >= most_packages)
        return fail(
            "The imported package limit has been reached. Select an existing imported mod to replace or repair.");
    return {};
}

Result<> record_package_version(Registry& registry, Package imported) {
    const auto current = registry.packages.find(imported.id);
    // The same version again, as in a repair, replaces the package and leaves the history alone.
    if (current != registry.packages.end() && current->second.version != imported.version)
        TRY(retain(registry, current->second, imported.version));
    // The key is copied first, because the package that holds it is moved from in the next call.
    const std::string id = imported.id;
    registry.packages.insert_or_assign(id, std::move(imported));
    return {};
}

// A choice without a version matches neither the current package nor a retained one, and so ends
// in the error.
Result<const Package*> resolve_saved_package(const Registry& registry, const Choice& choice) {
    const auto current = registry.packages.find(choice.id);
    if (current != registry.packages.end() && current->second.version == choice.version) return &current->second;
    const auto history = registry.history.find(choice.id);
    if (const Package* retained = history == registry.history.end() ? nullptr
                                                                    : find_version(history->second, choice.version))
        return retained;
    return fail(fmt::format("Import the saved file version for {} before playing.", choice.id));
}

}
