/*
 * Loads, checks and writes the registry of profiles and packages, and makes the folders in which
 * it lies. Reading goes through check_registry, so callers get a registry whose ids, names and
 * counts are within the rules. Writing raises the revision and first measures the JSON; if it is
 * too large, a copy is cut down to what profiles chose, and that copy is written and handed back.
 * A caller therefore has to go on with the registry as it is after write_mod_registry, since
 * packages may have left it.
 */
#include "engines/openmw/registry.h"
#include "base/text.h"
#include "engines/openmw/packages.h"
#include "files/guards.h"
#include "store/state_files.h"
#include <algorithm>
#include <functional>
#include <limits>

namespace engines::openmw {
namespace {

constexpr std::size_t most_files = 10'000, most_plugins = 256;

Result<> check_choice(const Choice& choice) {
    // No version at all passes here too; such a choice can be saved, though not resolved to a
    // package.
    const bool is_pinned = !choice.version || (choice.version->size() <= 64 && text_within(*choice.version, 1, 64));
    if (!is_valid_mod_id(choice.id) || !is_pinned) return fail("A mod identity or pinned version is invalid.");
    if (!choice.plugins) return {};
    if (choice.plugins->size() > most_plugins || !all_different(*choice.plugins))
        return fail("Invalid plugin selection.");
    // Plugin names come from a file or a page and are held to the rules for names in an archive. A
    // slash would put the plugin below the top of the data root, where packages list none.
    for (auto& plugin : *choice.plugins) {
        TRY(files::check_archive_name(plugin));
        if (plugin.contains('/')) return fail("Content plugins must be in the mod data root.");
    }
    return {};
}

// Used for current and retained packages alike. The map's key has to repeat the package's own id,
// because lookups go by the key and other code by the id.
Result<> check_package(std::string_view key, const Package& package) {
    if (key != package.id || !is_valid_mod_id(package.id) || package.game_id != "openmw" ||
        !is_sha256_in_any_case(package.archive_sha256) || package.files.size() > most_files)
        return fail("The package registry is invalid.");
    // An empty data root means the package's own folder, so there is no name to check.
    if (!package.data_root.empty()) TRY(files::check_archive_name(package.data_root));
    for (auto& file : package.files) TRY(files::check_archive_name(file.path));
    return {};
}

Result<> check_registry(const Registry& registry) {
    if (registry.profiles.size() > most_profiles || registry.packages.size() > most_packages)
        return fail("The mod registry exceeds its budget.");
    std::set<std::string_view> seen;
    for (auto& profile : registry.profiles) {
        TRY(validate_openmw_profile(profile));
        if (!seen.insert(profile.id).second) return fail("Duplicate mod profile.");
    }
    // The total needs a limit of its own: 256 mods with 8 versions each would make 2048, while
    // 1024 is the most, which 128 such mods already reach.
    std::size_t retained = 0;
    bool is_within = registry.history.size() <= most_packages;
    for (auto& [id, versions] : registry.history) {
        retained += versions.size();
        is_within &= versions.size() <= most_versions;
    }
    if (!is_within || retained > most_retained) return fail("The retained mod versions exceed their budget.");

    for (auto& [id, package] : registry.packages) TRY(check_package(id, package));
    for (auto& [id, versions] : registry.history)
        for (auto& package : versions) TRY(check_package(id, package));
    return {};
}

// Of a mod whose current version goes, the newest one that a profile chose becomes the current one.
void let_go_of_unneeded(Registry& registry) {
    // A choice without a version stands for whichever version is asked about, so it keeps all
    // versions of its mod.
    const auto is_chosen = [&](const Package& package) {
        return std::ranges::any_of(registry.profiles, [&](const Profile& profile) {
            return std::ranges::any_of(profile.mods, [&](const Choice& mod) {
                return mod.id == package.id && mod.version.value_or(package.version) == package.version;
            });
        });
    };
    // The history is oldest first and the current package is added behind it, so the last element
    // is the newest. With 1.0 and 1.1 retained, 1.2 current and profiles on 1.0 and 1.1, 1.2 is
    // erased, 1.1 becomes current and 1.0 stays in the history.
    auto versions = std::exchange(registry.history, {});
    for (auto& [id, package] : std::exchange(registry.packages, {})) versions[id].push_back(package);
    for (auto& [id, all] : versions) {
        std::erase_if(all, std::not_fn(is_chosen));
        if (all.empty()) continue;
        registry.packages[id] = std::move(all.back());
        all.pop_back();
        if (!all.empty()) registry.history[id] = std::move(all);
    }
}

Result<bool> has_room(const Registry& registry) {
    std::uint64_t length = 0;
    // Adds up the length of each piece without storing it. The comma makes the result true, which
    // tells the writer to go on.
    const auto count = [&](std::string_view piece) { return length += piece.size(), true; };
    if (!json::write(json::type<Registry>, &registry, json::Layout::indented, count))
        return fail("Invalid mod registry.");
    return length <= store::mod_registry.limit && registry.packages.size() <= most_packages;
}

Result<> write_whole(const Path& storage, Registry& registry) {
    const auto& [name, limit] = store::mod_registry;
    if (TRY(has_room(registry))) return store::write_state_file(storage / name, registry, limit);
    // The cut is made in a copy, so the caller's registry keeps its packages if the shorter one
    // does not fit or cannot be written.
    Registry shorter = registry;
    let_go_of_unneeded(shorter);
    if (!TRY(has_room(shorter)))
        return fail("The mod registry exceeds its budget. Existing profiles and files were kept.");
    TRY(store::write_state_file(storage / name, shorter, limit));
    // Files go after the new registry is on disk. In the other order, a failed write would leave a
    // registry that names packages whose files are gone.
    remove_unneeded(storage);
    registry = std::move(shorter);
    return {};
}

}

Result<Path> mod_storage_folder(const Path& data_folder) {
    Path folder = data_folder / "mod-profiles-v1";
    TRY(ensure_mod_storage_folder(folder));
    return folder;
}

Result<> ensure_mod_storage_folder(const Path& folder) {
    // Has to come before the folders are made, or they could be created behind the link.
    if (files::leads_through_link(folder))
        return fail("A mod storage folder is a link. Choose an ordinary local folder.");
    if (files::make_folders(folder)) return fail("The mod storage folder could not be created.");
    if (files::kind_of(folder) != files::Kind::folder) return fail("The mod storage folder is unavailable.");
    return {};
}

// Takes 1 to 160 characters, the first a letter or digit. "mod.1_a" passes; "..", "-x" and names
// with a slash do not.
bool is_valid_mod_id(std::string_view id) {
    const auto is_plain = [](char c) { return is_letter(c) || is_digit(c); };
    return !id.empty() && id.size() <= 160 && is_plain(id.front()) &&
           std::ranges::all_of(id, [&](char c) { return is_plain(c) || c == '-' || c == '.' || c == '_'; });
}

Result<> validate_openmw_profile(const Profile& profile) {
    TRY(files::check_archive_name(profile.id));
    // Ids must be in lower case, so two profiles cannot differ by case alone.
    if (!is_valid_mod_id(profile.id) || profile.id != ascii_lower(profile.id) || trim(profile.name).empty() ||
        !text_within(profile.name, 1, 80) || profile.game_id != "openmw" || profile.mods.size() > most_mods)
        return fail("This profile is not supported by the OpenMW adapter.");
    std::set<std::string_view> seen;
    for (auto& choice : profile.mods) {
        // One mod may stand in a profile once, even if the two choices name different versions.
        if (!seen.insert(choice.id).second) return fail("A mod identity or pinned version is invalid.");
        TRY(check_choice(choice));
    }
    return {};
}

Result<Registry> load_mod_registry(const Path& storage) {
    const auto& [name, limit] = store::mod_registry;
    // The link is refused before the file is opened, and the content is checked before the caller
    // sees it.
    if (files::is_link(storage / name)) return fail("The mod registry is a link.");
    auto registry = TRY(store::load_state_file<Registry>(storage / name, limit));
    TRY(check_registry(registry));
    return registry;
}

Result<> write_mod_registry(const Path& storage, Registry& registry) {
    if (store::is_redirected(storage / store::mod_registry.name)) return fail("The mod registry path changed.");
    if (registry.revision == std::numeric_limits<std::uint64_t>::max())
        return fail("Profile revision exceeded its limit.");
    // Raised before writing, so that the file holds the new number, and taken back on failure, so
    // that the caller can try again with the revision it loaded. The largest value was refused
    // above, because one more would wrap to 0.
    ++registry.revision;
    const auto written = write_whole(storage, registry);
    if (!written) --registry.revision;
    return written;
}

}
