/*
 * Gives applications that the launcher manages settings of their own. For most kinds
 * add_application_profile makes a folder under the launcher's data and points the command at it
 * through an argument, an environment variable or a prepared configuration. A few programs look
 * beside themselves instead, and ensure_portable_settings makes their file there. chooses_profile
 * tells from the same option table whether the player's arguments already name a place. Anything
 * linked, misplaced or in conflict is refused with a sentence for the player.
 */
#include "launch/application_profile.h"
#include "base/digest.h"
#include "base/text.h"
#include "files/guards.h"
#include "launch/programs/retroarch.h"
#include "launch/programs/shadps4.h"
#include "launch/programs/sunshine.h"
#include "storage/locations.h"
#include <algorithm>
#include <array>
#include <fmt/format.h>

namespace launch {
namespace {

using enum catalogue::ManagedProfile;

// ---- settings beside the program

struct PortableFile {
    // The game's id is the key of the row, and the file is relative to the program's folder.
    std::string_view game, file;
    std::string_view name = "portable settings";              // as sentences call it
    std::string_view content = {};
    // Empty when a custom working folder does no harm. Otherwise it is the middle of the refusal:
    // "Portable" + "managed settings require" + "the application working folder."
    std::string_view must_work_there = {};                    // what needs the program's own folder
};
constexpr PortableFile portable_files[] = {
    {"sameboy", "prefs.bin", "SameBoy preferences"},
    {"snes9x", "snes9x.conf", "Snes9x preferences", "[Sound\\Win]\nSoundDriver = 8\n"},
    {"vba-m", "vbam.ini", "portable settings", "", "managed settings require"},
    {"noods", "noods.ini", "portable settings", "", "managed settings require"},
    {"ludusavi", "ludusavi.portable", "portable settings", "", "Ludusavi settings require"},
};

// Makes the file when it is missing, and leaves every other as it is.
Result<> ensure_settings_file(const Path& path, std::string_view name = "portable settings",
                              std::string_view content = {}) {
    // Keeps the word from doubling: "portable settings" stays as it is, while "Snes9x preferences"
    // becomes "portable Snes9x preferences".
    const std::string portable = fmt::format("{}{}", name.starts_with("portable") ? "" : "portable ", name);
    // Has to come before the file is created or inspected, because the status call below follows
    // links and would describe the target.
    if (files::is_link(path)) return fail(fmt::format("Linked {} need manual setup.", name));
    // Creation itself tells whether the file was there, so there is no gap between a check and the
    // making. Only "file exists" leads on to the inspection below; other errors end here.
    if (auto made = files::create(path, true)) {
        // Both calls return an error that is false on success, so this line reads as "written and
        // flushed".
        if (!made->write(bytes_of(content)) && !made->flush()) return {};
        (void)files::remove(path);                            // half of it would pass for the player's next time
        return fail(fmt::format("Could not {} {}.", content.empty() ? "prepare" : "write", portable));
    } else if (made.error() != std::errc::file_exists) {
        return fail(fmt::format("Could not prepare {}.", portable));
    }

    files::Failure failure;
    const auto status = std::filesystem::status(path, failure);
    if (failure) return fail(fmt::format("Could not inspect {}.", name));
    // One write bit of owner, group or others is enough: mode 0644 passes, 0444 does not.
    const bool can_write = (status.permissions() & std::filesystem::perms(0222)) != std::filesystem::perms::none;
    // Exactly 1 MiB is already too large. When the size can't be read, file_size gives the largest
    // possible number, which is refused here too.
    if (!is_regular_file(status) || !can_write || std::filesystem::file_size(path, failure) >= 1'048'576)
        return fail(fmt::format("{}{} must be a writable local file smaller than 1 MiB.", char(name[0] & ~0x20),
                                name.substr(1)));
    return {};
}

// ---- options that name the place of the settings

struct Option {
    catalogue::ManagedProfile kind;
    // Rows with fewer than five spellings end in empty ones, which fits() has to pass over. The
    // first spelling is put into the command as it stands, so it can't be a pattern with a star.
    std::array<std::string_view, 5> spellings;                // the first is used; "-c*" is all that begins with -c
    // The argument is lowered before the comparison but the spellings are not, so rows with this
    // flag need lower-case spellings.
    bool any_case = false;
};
constexpr Option options[] = {
    {stella, {"-basedir", "-baseinappdir"}},
    {ymir, {"--profile", "--profile=*", "--user", "-p", "-u"}},
    {applewin, {"-conf"}, true},
    {pcsx2, {"-datapath", "-portable"}},
    {dolphin, {"--user", "--user=*", "-u"}},
    {retroarch, {"--config", "--config=*", "-c*"}},
    {playnite, {"--userdatadir", "--userdatadir=*"}, true},
};

// Null for kinds without a row, such as rpcs3, which get their place by other means than these
// options.
const Option* option_of(catalogue::ManagedProfile kind) {
    auto found = std::ranges::find(options, kind, &Option::kind);
    return found == std::end(options) ? nullptr : found;
}

// A star at the end matches any rest, even an empty one: "--user=*" fits "--user=/x" and
// "--user=", but not "--user". Without the test for an empty spelling, an empty argument would
// match the unused places of a row.
bool fits(std::string_view argument, std::string_view spelling) {
    if (spelling.ends_with('*')) return argument.starts_with(spelling.substr(0, spelling.size() - 1));
    return !spelling.empty() && argument == spelling;
}

// ---- what single applications need

Result<> add_playnite_profile(platform::Command& command, const Path& folder, const platform::Runner& runner) {
    if (!folder.is_absolute()) return fail("Playnite needs an absolute managed profile folder.");
    if (!is_valid_utf8(folder.native())) return fail("Playnite needs a Unicode profile path.");
    // Without its verbatim prefix a network path begins with "UNC\", which is why the next check
    // looks for that form as well as for two backslashes.
    const std::string path = files::strip_verbatim_prefix(folder);
    if (path.empty() || path.starts_with("UNC\\") || path.starts_with("\\\\") ||
        path.find_first_of(std::string_view("\0\n\r", 3)) != path.npos)
        return fail("Playnite needs a local profile path without control characters.");
    command.arguments.insert(command.arguments.end(), {"--userdatadir", runner.spell(path)});
    return {};
}

Result<> add_rpcs3_profile(platform::Command& command, const Path& folder, const platform::Runner& runner) {
    const Path windows = platform::windows_folder();
    if (!windows.is_absolute()) return fail("Could not locate the Windows system runtime folder.");
    // Wine makes the folder, with this runtime in it, when it starts its first program.
    const bool is_there = files::kind_of(windows) != files::Kind::missing;
    files::Failure failure;
    if (is_there && !std::filesystem::is_regular_file(windows / "system32" / "vulkan-1.dll", failure))
        return fail("RPCS3 needs the Windows Vulkan runtime before it can open. Install or update your compatible "
                    "graphics driver, or install the official runtime from https://vulkan.lunarg.com/sdk/home#windows, "
                    "then try Play again. Your game files and settings are unchanged.");
    // Whatever has this name counts, be it a folder, a file or a link. The managed folder is not
    // forced on a copy that brings its own profile.
    if (files::kind_of(command.program.parent_path() / "portable") != files::Kind::missing)
        return fail("This RPCS3 copy has an adjacent portable profile. Import it separately to keep using that "
                    "profile, or move it before using the managed profile.");
    if (!is_valid_utf8(folder.native())) return fail("The RPCS3 profile needs a Unicode path.");
    command.environment["RPCS3_CONFIG_DIR"] = runner.spell(files::strip_verbatim_prefix(folder)) + "\\";
    return {};
}

Result<> add_retroarch_profile(platform::Command& command, const library::Entry& entry, const Path& folder,
                               const platform::Runner& runner) {
    if (entry.game_id != "retroarch") return fail("Invalid managed RetroArch profile identity.");
    const auto configuration = TRY(find_retroarch_configuration(folder));
    // An empty result is not a read error: the folder simply has no configuration yet, and
    // RetroArch isn't started without one.
    if (!configuration) return fail("RetroArch's initial profile needs preparation. Please try Play again.");
    command.arguments.insert(command.arguments.end(), {"--menu", "--config", runner.spell(*configuration)});
    return {};
}

Result<> add_sunshine_profile(platform::Command& command, const library::Entry& entry, const Path& folder,
                              const platform::Runner& runner) {
    // The configuration file becomes the command's argument, so arguments or a working folder of
    // the player's are refused rather than mixed with it.
    if (entry.game_id != "sunshine" || entry.now.working_directory || !entry.now.arguments.empty())
        return fail("Managed Sunshine uses its separate configuration profile. Clear custom launch arguments and "
                    "working folders, or import your existing setup separately.");
    command.arguments.push_back(
        runner.spell(TRY(prepare_sunshine_profile(folder, command.program.parent_path(), runner))));
    return {};
}

Result<> add_shadps4_profile(platform::Command& command, const library::Entry& entry, const Path& folder,
                             const platform::Runner& runner) {
    if (entry.game_id != "shadps4" || entry.now.working_directory)
        return fail("Managed shadPS4 needs its stable application profile. Import an existing copy to keep a custom "
                    "working folder.");
    // Reads the entry's managed record without a check, so the entry must have one.
    TRY(prepare_shadps4_profile(folder, entry.now.managed->current, runner));
    command.folder = folder;                                  // where its launcher looks for its files
    return {};
}

// lararadu takes a single folder, spelled for the runner. The other kind gets three XDG folders
// below the profile: for /p these are /p/data, /p/config and /p/cache, left in the system's own
// spelling.
Result<> add_game_profile(platform::Command& command, const Path& folder, catalogue::ManagedProfile kind,
                          const platform::Runner& runner) {
    if (!is_valid_utf8(folder.native())) return fail("The managed game profile needs a Unicode path.");
    const Path plain = files::strip_verbatim_prefix(folder);
    if (kind == lararadu) {
        command.environment["RARADULAUNCHER_DATA"] = std::nullopt;
        command.environment["LARARADU_DATA_ROOT"] = runner.spell(plain);
    } else {                                                  // libraries of the runner's own read these too
        for (auto [name, part] : {std::pair("XDG_DATA_HOME", "data"), {"XDG_CONFIG_HOME", "config"},
                                  {"XDG_CACHE_HOME", "cache"}})
            command.environment[name] = plain / part;
    }
    return {};
}

}

// Walks the two levels one by one, so that a link at either is noticed before anything is made
// below it. A second call finds the folders and makes nothing.
Result<Path> application_profile_folder(const Path& data_folder, std::string_view id) {
    if (!is_game_id(id)) return fail("Invalid managed profile identity.");
    if (files::is_link(data_folder)) return fail("Linked library folders need manual profile setup.");
    Path folder = data_folder;
    for (std::string_view part : {storage::application_profiles, id}) {
        folder /= part;
        if (files::is_link(folder)) return fail("Linked application profiles need manual setup.");
        if (files::kind_of(folder) == files::Kind::missing && files::make_folders(folder))
            return fail("Could not create the application settings folder.");
        // Asked again after the making, which also catches a file that stood there under the
        // folder's name.
        if (files::kind_of(folder) != files::Kind::folder)
            return fail("The application settings path is not a folder.");
    }
    return files::validate_local_folder(folder);
}

// False for kinds without a row in the options. For playnite "--UserDataDir=D:\p" is lowered first
// and fits "--userdatadir=*"; for dolphin "--USER" does not fit, as case counts there.
bool chooses_profile(catalogue::ManagedProfile kind, const std::vector<std::string>& arguments) {
    const Option* option = option_of(kind);
    return option && std::ranges::any_of(arguments, [&](const std::string& argument) {
        const std::string text = option->any_case ? ascii_lower(argument) : argument;
        return std::ranges::any_of(option->spellings, [&](auto spelling) { return fits(text, spelling); });
    });
}

Result<> add_application_profile(platform::Command& command, const library::Entry& entry,
                                 catalogue::ManagedProfile kind, const Path& data_folder,
                                 const platform::Runner& runner) {
    // The folder is made before the kind is looked at, so it may remain although a later step
    // refuses to start the application.
    const Path folder = TRY(application_profile_folder(data_folder, entry.game_id));
    const auto add = [&](const Path& place) {
        // Uses the option's row without a check for null. A kind that is to go through this
        // function needs a row in the options first.
        command.arguments.emplace_back(option_of(kind)->spellings[0]);
        command.arguments.push_back(runner.spell(place));
    };
    switch (kind) {
    case stella: case ymir: case pcsx2: case dolphin: add(folder); return {};
    // Takes a file where its neighbours take a folder, so the file is made or inspected before the
    // command names it.
    case applewin:
        TRY(ensure_settings_file(folder / "applewin.ini"));
        add(folder / "applewin.ini");
        return {};
    case playnite:
        if (entry.game_id != "playnite") return fail("Invalid managed Playnite profile identity.");
        return add_playnite_profile(command, folder, runner);
    case rpcs3: return add_rpcs3_profile(command, folder, runner);
    case lararadu: case kartraradu: return add_game_profile(command, folder, kind, runner);
    case retroarch: return add_retroarch_profile(command, entry, folder, runner);
    case sunshine: return add_sunshine_profile(command, entry, folder, runner);
    case shadps4: return add_shadps4_profile(command, entry, folder, runner);
    }
    return {};
}

// Applications without a row need nothing and succeed. For the others the working folder is
// checked first, so a refusal leaves no new file behind.
Result<> ensure_portable_settings(const library::Entry& entry, const Path& program_folder) {
    const auto* portable = std::ranges::find(portable_files, entry.game_id, &PortableFile::game);
    if (portable == std::end(portable_files)) return {};
    if (entry.now.working_directory && !portable->must_work_there.empty())
        return fail(fmt::format("Portable {} the application working folder. Clear the custom working folder or "
                                "import this executable manually.", portable->must_work_there));
    return ensure_settings_file(program_folder / portable->file, portable->name, portable->content);
}

}
