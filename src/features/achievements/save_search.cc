/*
 * Decides which folders may hold a game's saves and collects the matching files from them. A
 * folder that the player chose is first carried over to the present version of the game, and then
 * stands alone; without one, the program's own folders and a table of known places serve. The
 * search goes down level by level and stops at fixed limits.
 */
#include "achievements/save_search.h"
#include "base/text.h"
#include "files/guards.h"
#include "library/records.h"
#include "platform/runner.h"
#include <algorithm>

namespace achievements {
namespace {

using files::Path;
using platform::WindowsFolder;

constexpr int deepest = 2;                                    // levels below the folder
constexpr std::size_t most_entries = 1'024;                   // of the folder and all below it

// The path is relative to the Windows folder beside it. One begins with "..", because LocalLow
// lies next to the local data folder, not in it.
struct KnownFolder { const char* game; WindowsFolder in; const char* path; };
constexpr KnownFolder known_folders[] = {
    {"openmw", WindowsFolder::profile, "Documents/My Games/OpenMW/saves"},
    {"openrct2-pc", WindowsFolder::profile, "Documents/OpenRCT2"},
    {"the-force-engine", WindowsFolder::profile, "Documents/TheForceEngine"},
    {"zelda64", WindowsFolder::local_data, "Zelda64Raraduiled"},
    {"doukutsu-rs", WindowsFolder::local_data, "doukutsu-rs"},
    {"daggerfall-unity", WindowsFolder::local_data, "../LocalLow/Daggerfall Workshop/Daggerfall Unity/Saves"},
    {"rigelengine", WindowsFolder::roaming_data, "lethal-guitar/Rigel Engine"},
    {"jak-and-daxter-opengoal", WindowsFolder::roaming_data, "OpenGOAL/jak1/saves"},
    {"jak-ii-opengoal", WindowsFolder::roaming_data, "OpenGOAL/jak2/saves"},
    {"jak-3-opengoal", WindowsFolder::roaming_data, "OpenGOAL/jak3/saves"},
};

// A pattern may have one "*", which stands for anything; names and patterns are in small letters.
bool matches(std::string_view name, std::string_view pattern) {
    // For "save*.dat" the name must start with "save" and end with ".dat", so "save01.dat"
    // matches. Without a star the whole name must be equal.
    const auto star = pattern.find('*');
    if (star == pattern.npos) return name == pattern;
    return name.starts_with(pattern.substr(0, star)) && name.ends_with(pattern.substr(star + 1));
}

bool is_passed_over(std::string_view folder) {
    return folder.starts_with('.') || is_one_of(folder, {"mods", "~romhacks", "backups"});
}

class Search {
public:
    Search(const std::vector<std::string>& given, std::set<Path>& found) : found(found) {
        // Patterns are lowered once here and names in take, which is what makes the comparison
        // ignore case.
        for (auto& pattern : given) patterns.push_back(ascii_lower(pattern));
    }

    // The chosen folder has depth 0. An unreadable folder sets the failure and ends its own loop
    // only; what was found before stays.
    void look_in(const Path& folder, int depth) {
        if (files::kind_of(folder) != files::Kind::folder) return;
        std::error_code failure;
        std::filesystem::directory_iterator entry(folder, failure);
        for (; !failure && entry != std::filesystem::directory_iterator(); entry.increment(failure)) {
            // Entries count across all levels of this search, including those that do not match.
            // The found set belongs to the caller, so its limit also covers saves from folders
            // searched earlier.
            if (entries == most_entries || found.size() >= most_saves) return;
            ++entries;
            take(*entry, depth);
        }
    }

private:
    // The system lists what kind an entry is, so that nothing else is asked about most of them.
    void take(const std::filesystem::directory_entry& entry, int depth) {
        std::string_view name = entry.path().native();
        // Without a slash, rfind gives npos, and npos + 1 is 0, so the whole name stays.
        name.remove_prefix(name.rfind('/') + 1);
        std::error_code ignored;
        // Links must be ruled out first, because is_directory and is_regular_file answer for a
        // link's target.
        if (entry.is_symlink(ignored) || !is_valid_utf8(name)) return;
        if (entry.is_directory(ignored)) {
            // Depth 0 and 1 lead further down; folders met at depth 2 are not entered.
            if (depth < deepest && !is_passed_over(name)) look_in(entry.path(), depth + 1);
        } else if (entry.is_regular_file(ignored)) {
            const std::string small = ascii_lower(name);
            if (std::ranges::any_of(patterns, [&](auto& pattern) { return matches(small, pattern); }))
                found.insert(entry.path());
        }
    }

    std::vector<std::string> patterns;
    std::set<Path>& found;
    std::size_t entries = 0;
};

}

// With the present root /g/release-2, a chosen /g/release-1/saves becomes /g/release-2/saves.
// Folders outside /g, /g itself, and those in the present version or in a folder not named
// "release-" keep their path, apart from the rebasing of relocated roots.
Path present_save_folder(const Path& chosen, const library::Entry* entry) {
    if (!entry || !entry->now.managed) return chosen;
    const Path& root = entry->now.managed->current.root;
    const Path moved = files::rebase_relocated_path(entry->relocated_roots, chosen);
    const auto inside = files::path_inside(root.parent_path(), moved);
    if (!inside || inside->empty()) return moved;
    const Path version = root.parent_path() / *inside->begin();
    if (version == root || !version.filename().native().starts_with("release-")) return moved;
    // The version folder itself is handled apart, since its relative path would be "." and leave a
    // trailing dot on the root.
    return moved == version ? root : root / moved.lexically_relative(version);
}

std::vector<Path> save_folders_for_game(std::string_view game, const Path* chosen, const library::Entry* entry) {
    if (chosen) return {*chosen};
    if (!entry) return {};
    std::vector<Path> folders;
    if (entry->now.working_directory) folders.push_back(*entry->now.working_directory);
    if (entry->now.executable.has_parent_path()) folders.push_back(entry->now.executable.parent_path());
    for (auto& [known, in, path] : known_folders)
        if (game == known) folders.push_back(platform::windows_folder(in) / path);
    // unique drops only equal neighbours, hence the sort. The working directory is often the
    // program's folder too, and would otherwise be searched twice.
    std::ranges::sort(folders);
    folders.erase(std::ranges::unique(folders).begin(), folders.end());
    return folders;
}

void find_saves(const Path& folder, const std::vector<std::string>& patterns, std::set<Path>& found) {
    // A new Search for each call means that every folder gets its own allowance of entries.
    Search(patterns, found).look_in(folder, 0);
}

}
