#include "storage/files_in_use.h"
#include "base/text.h"
#include "files/guards.h"
#include "files/installed_files.h"
#include "files/known_paths.h"
#include "files/version_folders.h"
#include "platform/runner.h"
#include "storage/locations.h"
#include <algorithm>
#include <cstring>
#include <map>

namespace storage {
namespace {

// ---- which files are settings

struct SettingsFolder {
    Path path;
    std::ptrdiff_t deepest = 1'000;                           // how many folders further down they may lie
    std::uint64_t largest = 524'288;
};

std::vector<SettingsFolder> settings_folders(const std::string& game, const Path& data_folder,
                                             std::span<const library::InstalledVersion* const> present) {
    using enum platform::WindowsFolder;
    std::vector<SettingsFolder> folders = {
        {data_folder / application_profiles / game, 3, 16'777'216},              // playlists; some have games below
        {platform::windows_folder(roaming_data)}, {platform::windows_folder(local_data)},
        {platform::windows_folder(local_data) / "../LocalLow"},
        {platform::windows_folder(profile) / "Documents/My Games"}};
    for (auto* version : present) folders.push_back({version->root});
    return folders;
}

// A log tells where the game has been, and names each version in turn. So does the launcher's own note in a profile.
bool is_log(const Path& file) {
    const std::string name = ascii_lower(file.filename().native());
    if (name.ends_with(".txt") && name.contains("log")) return true;
    return name.ends_with(".log") ||
           is_one_of(name, {"debug.txt", "stdout.txt", "stderr.txt", "tolvu-managed-engine.json"});
}

// Texture packs have gigabytes of them.
bool is_picture(const Path& file) {
    return is_one_of(ascii_lower(file.extension().native()), {".png", ".dds", ".jpg"});
}

// ---- what they name

// Some programs write as Windows spells its own texts, with two bytes for each letter.
std::string with_two_bytes(std::string_view name) {
    std::string wide;
    for (const char letter : name) wide.append({letter, '\0'});
    return wide;
}

std::string from_two_bytes(std::string_view text) {
    std::u16string letters(text.size() / 2, u'\0');
    std::memcpy(letters.data(), text.data(), letters.size() * 2);
    return from_utf16(letters);
}

// In small letters, with one "/" between folders.
std::string simplified(std::string_view text) {
    std::string simple = ascii_lower(text);
    std::ranges::replace(simple, '\\', '/');
    const auto more = std::ranges::unique(simple, [](char one, char next) { return one == '/' && next == '/'; });
    simple.erase(more.begin(), more.end());
    return simple;
}

// A path into a version of the game. More text may follow it.
struct Named { std::string version, path; };

constexpr std::size_t longest_path = 500;

// No name on Windows has such a character.
bool ends_path(char letter) { return std::uint8_t(letter) < ' ' || std::string_view("\"<>|*?").contains(letter); }

// All that a simplified text names, in its order. Other games' versions have such names, too, but never the same one as
// the earlier version.
std::vector<Named> paths_in(std::string_view text, std::string_view game, std::string_view earlier) {
    const std::string_view start = earlier.substr(0, earlier.find('-') + 1);     // "release-"
    const std::string game_folder = '/' + std::string(game) + '/', next_path = '/' + std::string(start);
    std::vector<Named> named;
    for (auto at = text.find(start); at != text.npos; at = text.find(start, at + 1)) {
        const std::string_view before = text.substr(0, at), found = text.substr(at, longest_path);
        const auto end = found.find_first_not_of("-0123456789abcdef", start.size());
        const std::string_view version = found.starts_with(earlier) ? earlier : found.substr(0, end);
        if (version != earlier && !before.ends_with(game_folder) && !before.ends_with("../")) continue;

        std::string_view path(found.begin() + version.size(), std::ranges::find_if(found, ends_path));
        if (const auto next = path.find(next_path); next != path.npos) {         // a list in one line
            path = path.substr(0, next);
            path = path.substr(0, path.find_last_of(";,"));
        }
        if (path.starts_with('/')) path.remove_prefix(1);
        named.push_back({std::string(version), Path(path).lexically_normal()});
    }
    return named;
}

// ---- what that means for one earlier version

class Search {
public:
    Search(const EarlierVersion& earlier, const Path& next_program, const files::InstalledListing& listing)
        : name(ascii_lower(earlier.root.filename().native())), wide_name(with_two_bytes(name)),
          game(earlier.root.parent_path().filename()),
          program_folder(ascii_lower(earlier.program.parent_path().native())),
          package(ascii_lower(files::version_folders(earlier.program, next_program).old.native())) {
        for (auto& folder : listing.folders) if (!folder.empty()) folders.add(folder);
        all = folders;
        for (auto& file : listing.files) all.add(file.path);
    }

    // A settings file, and the same in small letters.
    void read(const std::string& text, const std::string& small) {
        if (small.contains(name)) take(paths_in(simplified(text), game, name));
        if (!small.contains(wide_name)) return;
        for (const std::size_t first : {0, 1})                // in a binary file they may begin anywhere
            take(paths_in(simplified(from_two_bytes(std::string_view(text).substr(first))), game, name));
    }

    FilesInUse in_use;

private:
    struct Place {
        std::string written;                                  // as it is told from other places
        std::string here;
    };
    void take(const std::vector<Named>& named);
    std::vector<Place> places_on(const std::string& path) const;
    std::string path_here(const std::string& path) const;

    std::string name, wide_name, game;
    Path program_folder, package;                             // the latter bears the version; empty where none does
    files::KnownPaths all, folders;
};

void Search::take(const std::vector<Named>& named) {
    struct Versions { std::string here, first, last; };
    std::map<std::string, Versions> places;
    std::set<std::string> versions;
    for (auto& [version, path] : named) {
        versions.insert(version);
        for (auto& [written, here] : places_on(path_here(path)))
            places.try_emplace(written, Versions{here, version, version}).first->second.last = version;
    }
    if (!versions.contains(name)) return;
    if (versions.size() <= 2) return in_use.add({});
    for (auto& [written, place] : places) {
        if (place.first != name && place.last != name) continue;
        // From its own folder, a program finds all others.
        const bool has_program = files::path_inside(place.here, program_folder).has_value();
        in_use.add(has_program ? "" : all.spelled(place.here));
    }
}

// What the path leads to, and for a file its folder. A folder that is named itself is another place than that: a list
// of files must not hide that the game saves there. Where the path leads to nothing, as more text follows it or letters
// are spelled otherwise, it is the nearest folder above.
std::vector<Search::Place> Search::places_on(const std::string& path) const {
    constexpr std::string_view may_follow = " ;,:'&)]}/";
    const auto is_here = [&](const std::string& part) {       // "saves 2" does not lead to "saves"
        return folders.find(part) ? path[part.size()] != ' ' : all.find(part) != nullptr;
    };
    std::string known = path;
    while (!known.empty() && !is_here(known)) {
        const auto end = known.find_last_of(may_follow);
        known.resize(end == known.npos ? 0 : end);
    }
    if (!known.empty() && !folders.find(known)) {
        const std::string folder = Path(known).parent_path();
        return {{known, known}, {folder + "/*", folder}};
    }
    const std::size_t end = known.size() + (path[known.size()] == '/');
    const std::string_view rest = std::string_view(path).substr(end);
    const bool is_letter = rest.starts_with("&#");            // as XML may spell it
    if (rest.empty() || (may_follow.contains(rest[0]) && !is_letter)) return {{path.substr(0, end), known}};
    return {{path, known}, {known + "/*", known}};
}

// The same place in this version, where the package's folder has another name in each.
std::string Search::path_here(const std::string& path) const {
    const Path above = package.parent_path();
    const auto inside = files::path_inside(above, path);
    if (package.empty() || !inside || inside->empty()) return path;
    const std::string folder = above / *inside->begin();
    return all.find(folder) ? path : package.native() + path.substr(folder.size());
}

// "a" for "a.state.auto".
Path without_endings(const Path& path) {
    const std::string name = path.filename();
    return path.parent_path() / name.substr(0, name.find('.', 1));
}

}

void FilesInUse::add(const Path& place) { places.insert(ascii_lower(without_endings(place).native())); }

bool FilesInUse::have(const Path& place) const {
    std::string start = ascii_lower(place.native());
    for (char next = '/'; !start.empty(); next = start.back(), start.pop_back())
        if (!is_letter(next) && places.contains(start)) return true;
    return places.contains("");
}

Result<std::vector<FilesInUse>> find_files_in_use(std::span<const EarlierVersion> earlier,
                                                  std::span<const library::InstalledVersion* const> present,
                                                  const Path& data_folder, const files::GoOn& go_on) {
    if (earlier.empty() || present.empty()) return std::vector<FilesInUse>(earlier.size());
    std::vector<Search> searches;
    for (auto& version : earlier) {
        const auto listing = TRY(files::scan_installed_files(version.root, go_on, files::Names::any));
        searches.emplace_back(version, program_in(*present.front()), listing);
    }
    const std::string game = earlier.front().root.parent_path().filename();
    for (auto& [folder, deepest, largest] : settings_folders(game, data_folder, present)) {
        files::Failure missing;
        const Path root = std::filesystem::canonical(folder, missing);           // a prefix may be a link
        if (missing) continue;
        for (auto& file : TRY(files::scan_installed_files(root, go_on, files::Names::any)).files) {
            TRY(go_on(0));
            const bool may_be = file.bytes <= largest && !is_log(file.path) && !is_picture(file.path);
            if (!may_be || std::ranges::count(file.path, '/') > deepest) continue;
            const auto text = files::read_whole(root / file.path, largest);
            if (!text) continue;
            if (text->size() != file.bytes) return fail("The game's settings are being written.");
            const std::string small = ascii_lower(*text);
            for (Search& search : searches) search.read(*text, small);
        }
    }
    std::vector<FilesInUse> in_use;
    for (Search& search : searches) in_use.push_back(std::move(search.in_use));
    return in_use;
}

}
