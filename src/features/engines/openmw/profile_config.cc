/*
 * Builds the text of an `openmw.cfg` from the registry and one profile. The game's data and then
 * the enabled mods, in the profile's order, are gathered into one Content; the plugins are put
 * into load order, and everything is written out as lines. Order carries the meaning throughout:
 * the engine lets a later data folder win over an earlier one, and the list of overrides is
 * gathered in that same sequence. The first refusal ends the work, with the mod's id where one is
 * to blame.
 */
#include "engines/openmw/profile_config.h"
#include "base/text.h"
#include "engines/openmw/packages.h"
#include "engines/openmw/profiles.h"
#include "files/guards.h"
#include "mod_formats/load_order.h"
#include "mods/sources.h"
#include <fmt/format.h>
#include <unordered_map>

namespace engines::openmw {
namespace {

// What the engine gets to read, in its order.
struct Content {
    std::vector<Path> folders;
    mod_formats::ContentFiles plugins;                        // all that are there
    std::map<std::string, std::string> mods;                  // of the plugins, by their ids
    std::vector<std::string> wanted, archives;                // plugins in the player's order
    // The titles are borrowed from the packages, so those must outlive this map; the lists of
    // overrides hold text of their own.
    std::unordered_map<std::string, std::string_view> suppliers;              // of each file, by its small letters
    std::vector<std::string> overrides;
};

Result<> check_requirements(const Profile& profile, const Choice& choice) {
    for (auto& needed : TRY(mods::reviewed_mod_requirements(mods::Reviewed(), choice.id, "openmw"))) {
        // A mod that is missing from the profile and one that is switched off are refused alike.
        const Choice* other = find(profile.mods, needed);
        if (!other || !other->enabled) return fail(fmt::format("Enable the required mod: {}", needed));
    }
    return {};
}

Result<> add_plugins(Content& content, const Package& package, const Choice& choice) {
    const auto is_in_package = [&](const std::string& name) { return package.plugins.contains(name); };
    // No list means every plugin of the package, an empty list means none. A listed name that the
    // package lacks is refused here, since the loop below walks the package's names and would drop
    // it silently.
    if (choice.plugins && !std::ranges::all_of(*choice.plugins, is_in_package))
        return fail("A selected content plugin is no longer in the imported package.");
    for (auto& [name, masters] : package.plugins) {
        if (choice.plugins && std::ranges::find(*choice.plugins, name) == choice.plugins->end()) continue;
        // Compared one by one because "Rock.esp" and "rock.esp" count as the same plugin. The
        // game's masters are already in the map, so a mod cannot supply one of them again either.
        for (auto& [other, its_masters] : content.plugins)
            if (same_ignoring_ascii_case(other, name))
                return fail(fmt::format("Two enabled mods supply {}. Disable one before playing.", name));
        content.plugins.emplace(name, masters);
        content.mods.emplace(name, choice.id);
        content.wanted.push_back(name);
    }
    return {};
}

void add_files(Content& content, const Package& package) {
    // The slash keeps a root from matching its neighbours: with root "Data",
    // "Data/textures/rock.dds" becomes "textures/rock.dds", while "Data Files/rock.dds" is left
    // out.
    const std::string folder = package.data_root.empty() ? "" : package.data_root + "/";
    for (const FileRecord& file : package.files) {
        if (!file.path.starts_with(folder) || file.path.size() == folder.size()) continue;
        const std::string_view path = std::string_view(file.path).substr(folder.size());
        // try_emplace leaves an earlier supplier in place, so its title can still be reported
        // before it is replaced. If mods A, B and C hold the same file, the lines say that B
        // overrides A and that C overrides B. Files of the game itself are not entered, so
        // replacing those is not reported.
        auto [supplier, is_new] = content.suppliers.try_emplace(ascii_lower(path), package.title);
        if (is_new) continue;
        content.overrides.push_back(fmt::format("{}: {} overrides {}", path, package.title, supplier->second));
        supplier->second = package.title;
    }
}

Result<> add_mod(Content& content, const Path& storage, const Registry& registry, const Profile& profile,
                 const Choice& choice) {
    const Package& package = *TRY(resolve_saved_package(registry, choice));
    TRY(check_requirements(profile, choice));
    const Path folder = package_folder(storage, package);
    content.folders.push_back(package.data_root.empty() ? folder : folder / package.data_root);
    TRY(add_plugins(content, package, choice));
    content.archives.insert(content.archives.end(), package.archives.begin(), package.archives.end());
    add_files(content, package);
    return {};
}

Result<Content> collect(const Path& storage, const Registry& registry, const Profile& profile, const Engine* engine) {
    const auto data_folder = registry.data_paths.find(profile.id);
    if (data_folder == registry.data_paths.end()) return fail("Choose your Morrowind Data Files folder first.");
    GameData data = TRY(scan_game_data(data_folder->second));
    Content content;
    // The engine's own folder comes first and the game's second, so the mods added below can
    // override both.
    if (engine && engine->morrowind_resources) content.folders.push_back(*engine->morrowind_resources);
    content.folders.push_back(data_folder->second);
    // Enters each master with no masters of its own. It has to run before the next line moves the
    // names away.
    for (auto& master : data.masters) content.plugins[master];
    content.wanted = std::move(data.masters);
    content.archives = std::move(data.archives);
    for (const Choice& choice : profile.mods) {
        if (!choice.enabled) continue;
        const auto added = add_mod(content, storage, registry, profile, choice);
        // Wraps the error again to attach the id of the mod, which add_mod leaves out.
        if (!added) return fail(added.error().text, {}, choice.id);
    }
    return content;
}

Result<std::vector<std::string>> order_plugins(const Content& content) {
    mod_formats::LoadOrder order(content.plugins);
    for (auto& name : content.wanted) {
        const auto added = order.add(name);
        if (added) continue;
        // The error names the plugin it is about. One that came from the game belongs to no mod,
        // and the id stays empty.
        const auto mod = content.mods.find(added.error().about);
        return fail(added.error().text, {}, mod == content.mods.end() ? "" : mod->second);
    }
    return order.names();
}

// A path as `openmw.cfg` quotes it, spelled as the engine reads it.
Result<std::string> quoted(const Path& path, const Engine* engine) {
    const std::string spelled = engine ? engine->runner.spell(path) : path.native();
    if (!is_valid_utf8(spelled)) return fail("The game data path is not UTF-8.");
    if (!text_within(spelled, 0, spelled.size())) return fail("The game data path contains invalid characters.");
    std::string text = "\"";
    for (const char c : spelled) {
        // Inside quotes the engine takes `&` as the escape sign, so both it and the quote get one
        // in front: a"b&c is written as "a&"b&&c".
        if (c == '&' || c == '"') text += '&';
        text += c;
    }
    return text + '"';
}

}

Result<ProfileConfig> build_profile_config(const Path& storage, const Registry& registry, const Profile& profile,
                                           const Engine* engine) {
    // Goes first because the profile's id becomes a folder name below.
    TRY(validate_openmw_profile(profile));
    Content content = TRY(collect(storage, registry, profile, engine));
    const auto plugins = TRY(order_plugins(content));
    const Path folder = storage / "profiles" / profile.id;
    TRY(ensure_mod_storage_folder(folder / "data"));

    // The `replace` lines make the engine drop the data folders, plugins and archives that other
    // configurations list, instead of adding these to them.
    std::string text = "# Managed by Tolvu for this profile only.\n"
                       "replace=data\nreplace=content\nreplace=fallback-archive\n";
    const auto add_path = [&](std::string_view key, const Path& path) -> Result<> {
        text += fmt::format("{}={}\n", key, TRY(quoted(path, engine)));
        return {};
    };
    const auto add_names = [&](std::string_view key, const std::vector<std::string>& names) -> Result<> {
        for (auto& name : names) {
            // Names are written without quotes, one to a line, so each is checked before it gets
            // into the text.
            TRY(files::check_archive_name(name));
            text += fmt::format("{}={}\n", key, name);
        }
        return {};
    };
    TRY(add_path("data-local", folder / "data"));
    TRY(add_path("user-data", folder));
    if (engine) TRY(add_path("resources", engine->resources));
    // Plugins load in the order of their `content` lines, so the built-in scripts have to stand
    // before the profile's own.
    if (engine && engine->needs_builtin_scripts()) text += "content=builtin.omwscripts\n";
    for (auto& data : content.folders) TRY(add_path("data", data));
    TRY(add_names("content", plugins));
    TRY(add_names("fallback-archive", content.archives));
    return ProfileConfig{std::move(text), std::move(content.overrides)};
}

}
