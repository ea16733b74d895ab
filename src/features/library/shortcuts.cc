/*
 * Makes, checks and deletes the desktop entries that start a game, and keeps a record of each in
 * an index in the data folder. Public functions read the whole index, change it in memory and
 * write it back whole; nothing is cached between calls. A file counts as ours only while its
 * digest equals the recorded one, and every file name read from the index is checked again before
 * a path is built from it. When the launcher is started by such an entry, the token on its command
 * line leads back through the index to the game.
 */
#include "library/shortcuts.h"
#include "base/digest.h"
#include "base/text.h"
#include "platform/desktop_entry.h"
#include "platform/folders.h"
#include "platform/processes.h"
#include "shell/configuration.h"
#include "store/state_files.h"
#include <algorithm>
#include <cstring>
#include <fmt/format.h>

namespace library {
namespace {

// What is known of one file that was made. The folder is not stored: it follows from the location
// under which the record stands in the index.
struct Record {
    Uuid token;
    std::string name;                                         // of the file
    std::string sha256;                                       // as it was made
    static const json::Record table;
};
constinit const json::Record Record::table = {"ShortcutRecord", json::strict, {
    json::required("token", &Record::token),
    json::required("name", &Record::name),
    json::required("sha256", &Record::sha256)}};
using Index = std::map<std::string, std::map<ShortcutLocation, Record>, std::less<>>;         // by game

// The first limit counts the records of all games and both locations together. The other two are
// bytes: of a shortcut that is read back, and of a file name with its extension.
constexpr std::size_t most_records = 1000, largest_file = 65'536, longest_name = 255;
constexpr std::string_view index_name = "local shortcut index", extension = ".desktop";

Result<Index> read_index(const Path& data_folder) {
    const auto& [name, limit] = store::game_shortcuts_file;
    return store::load_unlinked_file<Index>(data_folder / name, limit, index_name);
}

Result<> write_index(const Path& data_folder, const Index& index) {
    const auto& [name, limit] = store::game_shortcuts_file;
    return store::write_unlinked_file(data_folder / name, index, limit, index_name);
}

// The pointer leads into the given index, so it is good only while that index lives and the record
// is not erased. Null means that nothing was made there for this game.
const Record* find(const Index& index, const std::string& game, ShortcutLocation location) {
    const auto records = index.find(game);
    if (records == index.end()) return nullptr;
    const auto record = records->second.find(location);
    return record == records->second.end() ? nullptr : &record->second;
}

// The title as a name that every file system takes.
std::string file_stem(std::string_view title) {
    // Cutting comes first, so the trimming below also handles a space or dot that the cut left at
    // the end. A stem that came out of here passes through again unchanged, and `path_of` relies
    // on that.
    std::string stem(first_characters(title, 100));
    for (std::size_t i = 0; i < stem.size(); ++i) {
        const unsigned char c = stem[i], next = i + 1 < stem.size() ? stem[i + 1] : 0;
        // These characters take two bytes in UTF-8 and become one space: U+0085 is c2 85 and goes,
        // while c2 a0, the first one past the range, stays. A lone c2 at the end sees 0 as its
        // next byte and is replaced too.
        if (c == 0xc2 && next < 0xa0) stem.replace(i, 2, " ");                // control characters beyond ASCII
        else if (c < ' ' || c == 0x7f || std::string_view("\"*/:<>?\\|").contains(char(c))) stem[i] = ' ';
    }
    std::string_view rest = trim(stem);
    // Trims again after each dot, since a space may have been behind it: ". .Name." becomes
    // ".Name.", then "Name.", then "Name". A title of dots and spaces alone ends up empty and gets
    // the fallback name.
    while (rest.starts_with('.') || rest.ends_with('.')) {
        if (rest.starts_with('.')) rest.remove_prefix(1);
        else rest.remove_suffix(1);
        rest = trim(rest);
    }
    return rest.empty() ? "Game" : std::string(rest);
}

// The file of a name, which may come from an index that somebody edited.
Result<Path> path_of(const Path& folder, std::string_view name) {
    // All repeated extensions are taken off but only one is put back, so "A.desktop.desktop" is
    // refused. A name with a slash is refused too, because `file_stem` turns the slash into a
    // space and the comparison fails. Hence the result lies directly in the folder.
    std::string_view stem = name;
    while (stem.ends_with(extension)) stem.remove_suffix(extension.size());
    if (name.size() > longest_name || fmt::format("{}{}", file_stem(stem), extension) != name)
        return fail("A saved shortcut filename is invalid.");
    return folder / name;
}

// The order matters: a file that is gone is told apart before reading is tried. After that, one
// that cannot be read or is larger than the limit counts as changed, just like one with another
// digest. A recorded name that `path_of` refuses is an error, not a status.
Result<ShortcutStatus> status_of(const Record* record, ShortcutLocation location) {
    if (!record) return ShortcutStatus::absent;
    const Path path = TRY(path_of(TRY(shortcut_folder(location)), record->name));
    if (files::kind_of(path) == files::Kind::missing) return ShortcutStatus::missing;
    const auto content = files::read_whole(path, largest_file);
    return content && sha256_hex(*content) == record->sha256 ? ShortcutStatus::ready : ShortcutStatus::changed;
}

// A name that is free, with a part of the token when the plain one is taken.
Result<Path> free_path(const Path& folder, std::string_view title, const Uuid& token) {
    const auto& product = shell::identity.name;
    std::string stem(first_characters(file_stem(title), 70));
    // The limit is in bytes while the cut is in characters: 70 characters of four bytes are
    // already 280 bytes, over 255. One character goes at a time until the longer of the two names
    // below would fit, with its eight characters of the token.
    for (std::size_t most = 70; stem.size() + product.size() + std::strlen(" ( 12345678).desktop") > longest_name;)
        stem = first_characters(stem, --most);
    const Path path = TRY(path_of(folder, fmt::format("{} ({}){}", stem, product, extension)));
    if (files::kind_of(path) == files::Kind::missing) return path;
    // This name is not tested for being free. If it is taken as well, placing the file in
    // `create_shortcut` has to report that.
    return path_of(folder, fmt::format("{} ({} {}){}", stem, product, token.text().substr(0, 8), extension));
}

}

Result<Path> shortcut_folder(ShortcutLocation location) {
    using enum platform::Folder;
    const bool is_menu = location == ShortcutLocation::start_menu;
    const Path folder = is_menu ? platform::folder(data) / "applications" : platform::folder(desktop);
    if (is_menu) (void)files::make_folders(folder);           // new players have none
    files::Failure failure;
    // Links are resolved here, so callers get the real folder. A menu folder that could not be
    // made above shows up as a failure at this point.
    Path real = std::filesystem::canonical(folder, failure);
    if (failure || !std::filesystem::is_directory(real, failure))
        return fail("The Windows shortcut folder is unavailable.", is_menu ? "" : "no_desktop");
    return real;
}

Result<ShortcutStatuses> shortcut_statuses(const Path& data_folder, const std::string& game) {
    const Index index = TRY(read_index(data_folder));
    ShortcutStatuses statuses;
    for (auto location : {ShortcutLocation::desktop, ShortcutLocation::start_menu})
        statuses[location] = TRY(status_of(find(index, game, location), location));
    return statuses;
}

// A record whose file is missing or changed is replaced by a new one with a new token. The changed
// file itself stays, and as its token is no longer in the index it starts nothing.
Result<> create_shortcut(const Path& data_folder, const std::string& game, std::string_view title,
                         ShortcutLocation location, const Path& temporary) {
    Index index = TRY(read_index(data_folder));
    const Record* old = find(index, game, location);
    if (TRY(status_of(old, location)) == ShortcutStatus::ready) return {};
    std::size_t records = 0;
    for (auto& [id, of_game] : index) records += of_game.size();
    // Replacing a record does not raise the count, so it is still allowed when the index is full.
    if (!old && records >= most_records) return fail("Remove an existing Windows shortcut before creating another.");

    const Path folder = TRY(shortcut_folder(location));
    Record record{.token = Uuid::random(), .name = {}, .sha256 = {}};
    const Path path = TRY(free_path(folder, title, record.token));
    const Path& program = platform::own_program();
    if (program.empty()) return fail("Could not find the current Tolvu executable.");
    const std::string link = platform::write_desktop_entry(
        {std::string(title), program, {"--play-library-shortcut", record.token.text()},
         std::string(shell::identity.program)});
    if (const auto failed = files::place(path, link, temporary, 0755)) {
        if (failed == files::Step::create) return fail("Could not write to that Windows shortcut folder.");
        if (failed == files::Step::rename) return fail("The shortcut destination is already occupied or unavailable.");
        return fail("Windows could not create that Tolvu shortcut.");
    }

    record.name = path.filename();
    record.sha256 = sha256_hex(link);
    // The file exists before its record does. If the index cannot be written, the file is taken
    // back, but only while its content is still what was just written.
    index[game][location] = record;
    auto written = write_index(data_folder, index);
    if (!written && files::read_whole(path, largest_file) == link) (void)files::remove(path);
    return written;
}

Result<> remove_shortcut(const Path& data_folder, const std::string& game, ShortcutLocation location, bool file) {
    // Without a record there is nothing to do, and that counts as success, so a removal can be
    // repeated.
    Index index = TRY(read_index(data_folder));
    const Record* record = find(index, game, location);
    if (!record) return {};
    if (file) {
        const auto status = TRY(status_of(record, location));
        if (status == ShortcutStatus::changed)
            return fail("That shortcut could not be verified. Reopen Windows shortcuts to review it.");
        if (files::remove(TRY(shortcut_folder(location)) / record->name))
            return fail("Could not remove that Windows shortcut.");
    }
    index[game].erase(location);
    // A game without shortcuts leaves no empty entry behind in the index.
    if (index[game].empty()) index.erase(game);
    return write_index(data_folder, index);
}

void drop_shortcuts(const Path& data_folder, const std::string& game) {
    // The second attempt, without the file, drops the record when the first refuses or fails.
    // Errors of both are ignored, so the caller's own work goes on.
    for (auto location : {ShortcutLocation::desktop, ShortcutLocation::start_menu})
        if (!remove_shortcut(data_folder, game, location, true))
            (void)remove_shortcut(data_folder, game, location, false);
}

Result<std::string> game_of_shortcut(const Path& data_folder, const Uuid& token) {
    // The game id comes from the index file, so it is returned only if it has the form of one.
    for (auto& [game, records] : TRY(read_index(data_folder)))
        for (auto& [location, record] : records) if (record.token == token && is_game_id(game)) return game;
    return fail("This Tolvu shortcut has expired. Create a new one from your library.");
}

}
