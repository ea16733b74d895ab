/*
 * Sets up a RetroArch profile once: copies the package's resource folders into it and writes a
 * first configuration that points at them. Resources are copied and checked in a staging folder,
 * then moved into place folder by folder, and retroarch.cfg comes last. That file therefore marks
 * a finished profile: while it is missing, unprepared_retroarch_profile names the profile as still
 * to be prepared, and once it exists prepare_retroarch_profile returns it untouched. A setup that
 * failed halfway can be repeated, because resource folders already in place are kept and skipped.
 */
#include "launch/programs/retroarch.h"
#include "base/digest.h"
#include "base/parallel.h"
#include "base/text.h"
#include "launch/application_profile.h"
#include "storage/unfinished.h"
#include <algorithm>
#include <fmt/format.h>
#include <set>

namespace launch {
namespace {

// The names are the same below the program's folder and in the profile, so they serve to pick the
// files and to move the folders.
constexpr std::string_view resource_folders[] = {"assets", "autoconfig", "info", "database", "overlays", "shaders",
                                                 "filters", "cheats"};

constexpr std::string_view first_settings =
    "# Tolvu initial profile. RetroArch owns subsequent preferences.\n"
    "config_save_on_exit = \"true\"\n"
    "video_driver = \"d3d11\"\n"
    "menu_driver = \"ozone\"\n"
    "video_fullscreen = \"false\"\n"
    "network_cmd_enable = \"false\"\n";

// What lies where in the profile.
struct Place { std::string_view setting, path; };
// These folders are created if they are missing, unlike the files in the next table, whose paths
// are only written down.
constexpr Place folders[] = {
    {"assets_directory", "assets"},
    {"joypad_autoconfig_dir", "autoconfig"},
    {"libretro_info_path", "info"},
    {"content_database_path", "database/rdb"},
    {"overlay_directory", "overlays"},
    {"video_shader_dir", "shaders"},
    {"video_filter_dir", "filters/video"},
    {"audio_filter_dir", "filters/audio"},
    {"cheat_database_path", "cheats"},
    {"libretro_directory", "cores"},
    {"savefile_directory", "saves"},
    {"savestate_directory", "states"},
    {"system_directory", "system"},
    {"playlist_directory", "playlists"},
    {"thumbnails_directory", "thumbnails"},
    {"screenshot_directory", "screenshots"},
    {"input_remapping_directory", "remaps"},
    {"rgui_config_directory", "config"},
    {"cache_directory", "cache"},
    {"recording_output_directory", "recordings"},
    {"recording_config_directory", "recording-config"},
    {"core_assets_directory", "downloads"},
};
constexpr Place file_places[] = {
    {"core_options_path", "retroarch-core-options.cfg"},
    {"content_history_path", "playlists/content_history.lpl"},
    {"content_favorites_path", "playlists/content_favorites.lpl"},
    {"content_image_history_path", "playlists/content_image_history.lpl"},
    {"content_music_history_path", "playlists/content_music_history.lpl"},
    {"content_video_history_path", "playlists/content_video_history.lpl"},
};

Result<std::string> path_value(const Path& path) {
    std::string text = path;
    if (!is_valid_utf8(text)) return fail("RetroArch needs a Unicode profile path.");
    // A quotation mark would end the quoted value early.
    if (text.contains('"') || !text_within(text, 0, text.size())) return fail("Unsupported RetroArch profile path.");
    // Network paths need their two leading slashes: "\\?\UNC\nas\games" becomes "//nas/games" once
    // the backslashes are turned. This has to run before the general removal of the prefix.
    if (text.starts_with(R"(\\?\UNC\)")) text.replace(0, 8, "//");
    text = files::strip_verbatim_prefix(std::move(text));
    std::ranges::replace(text, '\\', '/');
    return fmt::format("\"{}\"", text);
}

Result<Path> ensure_folder(const Path& profile, std::string_view inside) {
    // Called for its check alone: an inner path that it refuses ends the function before anything
    // is created.
    TRY(files::join_archive_entry(profile, inside));
    Path folder = profile;
    // Goes level by level, so "database/rdb" has both folders examined and a link at either level
    // is refused rather than followed.
    for (auto part : split(inside, '/')) {
        folder /= part;
        switch (files::kind_of(folder)) {
        case files::Kind::folder: break;
        case files::Kind::link: return fail("Linked RetroArch profile folders need manual setup.");
        case files::Kind::missing:
            if (files::make_folders(folder)) return fail("Could not create a RetroArch profile folder.");
            break;
        default: return fail("A RetroArch profile folder is occupied by a file.");
        }
    }
    return folder;
}

Result<std::string> first_configuration(const Path& profile, const platform::Runner& runner) {
    std::string text(first_settings);
    const auto add = [&](std::string_view setting, const Path& path) -> Result<> {
        // The path is first spelled the way the started program sees it, then quoted for the
        // configuration.
        text += fmt::format("{} = {}\n", setting, TRY(path_value(runner.spell(path))));
        return {};
    };
    // Creates the folders as it goes, so this function changes the profile as well as returning
    // text.
    for (auto& [setting, path] : folders) TRY(add(setting, TRY(ensure_folder(profile, path))));
    for (auto& [setting, path] : file_places) TRY(add(setting, TRY(files::join_archive_entry(profile, path))));
    return text;
}

// ---- resources

struct Resource { const files::OwnedFile* file; std::string path; };             // below the program's folder

// The package's files in resource folders that the profile does not have yet.
Result<std::vector<Resource>> missing_resources(const library::InstalledVersion& package, const Path& program_folder,
                                                const std::set<std::string_view>& present) {
    // The resources returned below point into the package's list of files, so the package must
    // outlive them.
    if (package.files.size() > 50'000) return fail("RetroArch package has too many files.");
    std::vector<Resource> resources;
    std::uint64_t total = 0;
    for (auto& file : package.files) {
        // Empty for files elsewhere in the package. With the program in "app", "app/assets/a.png"
        // becomes "assets/a.png" and belongs to "assets".
        const auto inside = files::path_inside(program_folder, file.path);
        if (!inside || inside->empty()) continue;
        const std::string first = inside->begin()->native();
        // A folder that the profile already has is skipped as a whole and never merged, so the
        // player's files in it stay as they are.
        if (std::ranges::find(resource_folders, first) == std::end(resource_folders) || present.contains(first))
            continue;
        // Checked before the 4 GiB bound, which a wrapped sum could otherwise slip under. Skipped
        // files do not count.
        if (__builtin_add_overflow(total, file.bytes, &total)) return fail("RetroArch resource size overflow.");
        if (total > 4ull << 30) return fail("RetroArch profile resources exceed their bound.");
        if (!is_valid_utf8(inside->native())) return fail("Invalid RetroArch resource path.");
        resources.push_back({&file, inside->native()});
    }
    return resources;
}

Result<> copy_resource(const Path& root, const Resource& resource, const Path& staging,
                       const files::GoOn& go_on) {
    const files::OwnedFile& file = *resource.file;
    const Path from = TRY(files::join_archive_entry(root, file.path)),
               to = TRY(files::join_archive_entry(staging, resource.path));
    const auto changed =
        fail("A bundled RetroArch resource changed. Verify and repair the application before first launch.");
    const auto kind = files::kind_of(from);
    if (kind == files::Kind::missing || kind == files::Kind::unreadable)
        return fail("A RetroArch resource is missing.");
    files::Failure failure;
    // A different size settles it without reading the file. If the size cannot be read, file_size
    // gives the largest value, which ends in the same refusal.
    if (kind != files::Kind::file || std::filesystem::file_size(from, failure) != file.bytes) return changed;
    if (files::make_folders(to.parent_path())) return fail("Could not stage a RetroArch resource folder.");
    // Fed during the copy, so it covers the bytes that were read from the package.
    Sha256 digest;
    const auto copied = files::copy(from, to, go_on, &digest);
    if (!copied)
        return std::unexpected(copied.error().worded(
            {"A RetroArch resource is unavailable.", "Could not stage a RetroArch resource.",
             "Could not copy a RetroArch resource.", "Could not copy a RetroArch resource."}));
    if (hex(digest.finish()) != file.sha256) return changed;
    // Reads the copy again. The digest above speaks for the source alone, and this one for what
    // reached the staging folder.
    if (TRY(files::sha256_file(to, go_on)) != file.sha256) return fail("A RetroArch resource changed while copying.");
    return {};
}

Result<> stage_resources(const library::InstalledVersion& package, const std::vector<Resource>& resources,
                         const Path& staging, const Path& profile, const files::GoOn& go_on) {
    // All copies must succeed before the first folder moves, so a bad file leaves the profile's
    // resources unchanged.
    TRY(in_parallel(resources.size(),
                    [&](std::size_t i) { return copy_resource(package.root, resources[i], staging, go_on); }));
    for (auto name : resource_folders) {
        // Not staged because the package has no such files or the profile already had the folder.
        if (files::kind_of(staging / name) != files::Kind::folder) continue;
        if (files::kind_of(profile / name) != files::Kind::missing)
            return fail("A RetroArch resource folder appeared during setup; existing files were preserved.");
        // Moves a complete folder at once and does not overwrite. If a later one fails, those
        // already moved stay, and the next attempt counts them as present.
        if (files::rename_without_replace(staging / name, profile / name))
            return fail("Could not finish RetroArch resource setup.");
    }
    return {};
}

Result<> add_resources(const Path& staging, const Path& profile, const library::InstalledVersion& package,
                       const files::GoOn& go_on) {
    if (!package.executable.has_relative_path()) return fail("Invalid RetroArch executable folder.");
    // Relative to the package's root, like the paths in its list of files, so the two can be
    // compared.
    const auto program_folder = files::path_inside(package.root, package.executable.parent_path());
    if (!program_folder) return fail("RetroArch is outside its managed package.");
    std::set<std::string_view> present;
    for (auto name : resource_folders) {
        const auto kind = files::kind_of(profile / name);
        // A link or a file under one of these names stops the setup, as nothing could be moved
        // there.
        if (kind == files::Kind::folder) present.insert(name);
        else if (kind != files::Kind::missing) return fail("Unexpected RetroArch resource folder.");
    }

    // Leftovers under this fixed name are neither used nor removed; the setup stops and leaves
    // them to the player.
    if (files::kind_of(profile / fmt::format(".tolvu-initial-resources-{}", package.asset_id)) != files::Kind::missing)
        return fail("A prior RetroArch profile setup needs review before continuing.");
    if (files::make_folders(staging)) return fail("Could not stage RetroArch profile resources.");
    // The result is kept instead of returned at once, so that the staging folder is removed after
    // a failure too.
    auto resources = missing_resources(package, *program_folder, present);
    auto staged = resources ? stage_resources(package, *resources, staging, profile, go_on)
                            : std::unexpected(std::move(resources.error()));
    // A failed removal is reported even when the resources themselves were moved into place.
    if (files::remove_tree(staging)) return fail("Could not remove the private RetroArch setup staging folder.");
    return staged;
}

}

// Has three answers: a path for a usable configuration, nullopt when there is none yet, and a
// failure for something in its place that must not be replaced.
Result<std::optional<Path>> find_retroarch_configuration(const Path& profile) {
    if (!profile.is_absolute() || files::kind_of(profile) != files::Kind::folder)
        return fail("Invalid external RetroArch profile.");
    const Path path = profile / "retroarch.cfg";
    switch (files::kind_of(path)) {
    case files::Kind::missing: return std::nullopt;
    case files::Kind::link: return fail("Linked RetroArch configuration needs manual setup.");
    case files::Kind::unreadable: return fail("RetroArch configuration is unavailable.");
    case files::Kind::file:
        // Up to 512 KiB is accepted. A larger file, or one whose size cannot be read, falls
        // through to the failure.
        if (files::Failure failure; std::filesystem::file_size(path, failure) <= 524'288) return path;
        [[fallthrough]];
    default: return fail("Unexpected RetroArch configuration file.");
    }
}

Result<Path> prepare_retroarch_profile(Store& store, const Path& profile, const library::InstalledVersion& package,
                                       const platform::Runner& runner, const files::GoOn& go_on) {
    // An existing configuration ends the matter here, before resources or folders are touched.
    if (auto existing = TRY(find_retroarch_configuration(profile))) return std::move(*existing);
    // All that is half done lies in here and goes, even when the launcher is killed. Other names are not ours.
    const auto unfinished = storage::Scratch::make(store, profile, ".tolvu-initial-");
    if (!unfinished) return fail("Could not stage RetroArch profile resources.");
    // Must come before first_configuration, which creates missing folders such as "assets";
    // add_resources would then take them for the player's and copy nothing into them.
    TRY(add_resources(unfinished->path / "resources", profile, package, go_on));
    const std::string text = TRY(first_configuration(profile, runner));
    const Path path = profile / "retroarch.cfg";
    if (files::kind_of(profile / ".tolvu-initial-retroarch.cfg") != files::Kind::missing)
        return fail("A prior RetroArch configuration setup needs review before continuing.");
    // The last step, since this file tells later starts that the profile is ready.
    if (files::place(path, text, unfinished->path / "retroarch.cfg"))
        return fail("Could not finish RetroArch configuration setup. Existing preferences were preserved.");
    return path;
}

Result<std::optional<Path>> unprepared_retroarch_profile(const Path& data_folder, const library::Entry& entry) {
    // Other games, unmanaged installations and players who choose a profile in their arguments
    // have nothing to prepare.
    if (entry.game_id != "retroarch" || !entry.now.managed ||
        chooses_profile(catalogue::ManagedProfile::retroarch, entry.now.arguments))
        return std::nullopt;
    const Path profile = TRY(application_profile_folder(data_folder, entry.game_id));
    // The sense is reversed: a configuration that is found gives nullopt, and a missing one gives
    // the folder to prepare.
    return TRY(find_retroarch_configuration(profile)) ? std::nullopt : std::optional(profile);
}

}
