#include "storage/needs.h"
#include "base/text.h"
#include "files/installed_files.h"
#include "library/document.h"
#include "library/launch_profiles.h"
#include "platform/runner.h"

namespace storage {
namespace {

// Where Windows programs keep their settings, besides their own folder.
std::vector<files::Path> settings_folders() {
    using enum platform::WindowsFolder;
    return {platform::windows_folder(roaming_data), platform::windows_folder(local_data),
            platform::windows_folder(local_data) / "../LocalLow",
            platform::windows_folder(profile) / "Documents/My Games"};
}

// A log tells where the game has been, and names each version in turn.
bool is_log(const files::Path& file) {
    const std::string name = ascii_lower(file.filename().native());
    if (name.ends_with(".txt") && name.contains("log")) return true;
    return name.ends_with(".log") || is_one_of(name, {"debug.txt", "stdout.txt", "stderr.txt"});
}

constexpr std::uint64_t largest_settings = 524'288;

// Some programs write as Windows spells its own texts, with two bytes for each letter.
bool has_name(const files::Path& file, std::string_view name) {
    const std::string text = ascii_lower(files::read_whole(file, largest_settings).value_or(""));
    std::string wide;
    for (const char letter : name) wide.append({letter, '\0'});
    return text.contains(name) || text.contains(wide);
}

}

Need who_needs(const Core& core, const files::Path& folder, std::string_view leaving) {
    if (library::is_named(*core.library, folder, leaving)) return Need::all_files;
    // When that cannot be told, somebody does.
    if (library::is_named_in_profiles(core.data_folder, *core.library, folder, leaving).value_or(true))
        return Need::all_files;
    return library::is_remembered(*core.library, folder) ? Need::player_files : Need::none;
}

Result<bool> is_named_in_settings(const files::Path& earlier, std::span<const library::InstalledVersion* const> present,
                                  const files::GoOn& go_on) {
    const std::string name = ascii_lower(earlier.filename().native());          // no other folder has it
    std::vector<files::Path> folders = settings_folders();
    for (auto* version : present) folders.push_back(version->root);
    for (const files::Path& folder : folders) {
        files::Failure missing;
        const files::Path root = std::filesystem::canonical(folder, missing);   // a prefix may be a link
        if (missing) continue;
        for (auto& file : TRY(files::scan_installed_files(root, go_on, files::Names::any)).files) {
            TRY(go_on(0));
            const bool may_be = file.bytes <= largest_settings && !is_log(file.path);
            if (may_be && has_name(root / file.path, name)) return true;
        }
    }
    return false;
}

}
