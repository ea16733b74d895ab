/*
 * Works out from a program's place which folder holds the whole game, and knows helper programs by
 * their file names. A folder counts only if it is no Windows system folder, no system folder of
 * the machine and not the player's home. From a nested engine layout the search climbs, and the
 * folders it climbs to must pass the same checks again.
 */
#include "library/game_folder.h"
#include "base/text.h"
#include "platform/folders.h"
#include <algorithm>

namespace library {

using files::Path;

namespace {

// Whether a folder on a drive of Windows programs belongs to their system, or holds more than one program.
bool is_protected_by_windows(const Path& folder) {
    // The empty part ends the path with a slash, so /games/drive_c is found as the drive itself
    // and leaves "" behind. What starts with windows is refused with all below it, the others only
    // as the folder itself: users/ is refused, users/me/game/ is not.
    const std::string name = ascii_lower((folder / "").native());
    constexpr std::string_view drive = "/drive_c/";
    const auto start = name.rfind(drive);
    if (start == name.npos) return false;
    const auto on_drive = std::string_view(name).substr(start + drive.size());
    return on_drive.starts_with("windows") ||
           is_one_of(on_drive, {"", "users/", "programdata/", "program files/", "program files (x86)/"});
}

// Not one that holds other things than a single game, like the player's home.
bool is_allowed_game_folder(const Path& folder) {
    if (files::kind_of(folder) != files::Kind::folder || !folder.has_relative_path()) return false;
    if (is_protected_by_windows(folder)) return false;
    const std::string name = (folder / "").parent_path().native();
    if (name == platform::folder(platform::Folder::home).native()) return false;
    // /usr/share/game gives /usr, so these are refused at any depth. The list after it refuses
    // only the folder itself: /opt, but not /opt/game.
    const std::string_view first = std::string_view(name).substr(0, name.find('/', 1));
    if (is_one_of(first, {"/usr", "/bin", "/sbin", "/lib", "/lib64", "/etc", "/proc", "/sys", "/dev", "/boot"}))
        return false;
    return !is_one_of(name, {"/home", "/root", "/opt", "/var", "/srv", "/mnt", "/media", "/run", "/tmp"});
}

bool has_engine(const Path& folder) {
    return is_allowed_game_folder(folder) && files::kind_of(folder / "Engine") == files::Kind::folder;
}

}

Result<Path> executable_scan_root(const Path& executable) {
    if (files::kind_of(executable) != files::Kind::file)
        return fail("The game executable is missing or is an unsafe symbolic link.");
    const Path folder = executable.parent_path();
    if (folder.empty()) return fail("Invalid game executable folder.");
    if (!is_allowed_game_folder(folder))
        return fail("Game executable cannot live directly in a protected Windows system folder.");

    // ROOT/Engine beside ROOT/PROJECT/Binaries/Win64/Game.exe
    const bool is_nested = is_one_of(ascii_lower(folder.filename().native()), {"x64", "bin", "win64", "wingdk"}) &&
                           same_ignoring_ascii_case(folder.parent_path().filename().native(), "binaries");
    if (!is_nested) return folder;
    const Path project = folder.parent_path().parent_path();
    // For /g/Root/Game/Binaries/Win64/Game.exe this tries /g/Root, then /g/Root/Game.
    for (const Path& root : {project.parent_path(), project}) if (has_engine(root)) return root;
    return folder;
}

bool is_helper_program(const Path& program) {
    return is_one_of(ascii_lower(program.filename().native()), {
        "dxsetup.exe", "vc_redist.x64.exe", "vc_redist.x86.exe", "crashpad_handler.exe", "crashreportclient.exe",
        "crashreportclienteditor.exe", "ueprereqsetup_x64.exe", "ue4prereqsetup_x64.exe", "unitycrashhandler64.exe",
        "unitycrashhandler32.exe"});
}

}
