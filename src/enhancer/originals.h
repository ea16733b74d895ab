#pragma once
#include "files/files.h"
#include "json/table.h"
#include <vector>

// Puts other files in the place of a game's own, and gives those back. Wherever that is broken off, each original lies
// in the game or in its backup, and the same can be done again.
namespace enhancer {

using files::GoOn, files::Path;

// The path below a game's folder that a list names, or nothing when it could lead elsewhere.
std::optional<Path> safe_relative_path(std::string_view text);

// Where a game has that file, or would have it: Windows programs find their files in any case. Nothing when a folder
// above it is missing or a link.
std::optional<Path> find_place(const Path& root, const Path& relative);

struct ReplacedFile {
    std::string relative_path;                                // below the game's folder, "/" between folders
    bool existed_before = true;
    std::optional<std::string> backup_file, original_sha256;  // of one that existed
    std::uint64_t original_bytes = 0;
    std::string installed_sha256;
    static const json::Record table;
};

// What one feature put into one game, with a backup of each original. Newer libraries and packs have a list each, side
// by side in the game's folder of backups.
class Originals {
public:
    struct Rules;                                             // how a list is kept, and what the player reads
    static const Rules of_upgrade, of_pack;

    // Empty when there is no list; refuses one that cannot be read.
    static Result<Originals> read(const Path& folder, const Rules& rules);
    // The same for somebody who is about to add to it.
    static Result<Originals> begin(const Path& folder, const Rules& rules);

    bool is_there() const { return has_list; }                // be it empty
    std::size_t size() const { return items.size(); }
    ReplacedFile* find(std::string_view relative_path);       // in any case
    bool has_any_of(const Originals& other);                  // whether both replaced the same file

    // A file that comes into the game.
    struct Next {
        std::string relative_path;
        Path place;
        std::size_t position;                                 // among all that come
        std::string sha256;
        Path from = {};
        std::optional<std::string> present_sha256 = {};       // of what lies there: no file replaces its equal
    };
    static constexpr std::size_t of_tuning = -1;              // its position, before all others
    // Checks all earlier backups, then backs up every original, and only then changes the first file.
    Result<> put_in(const Path& root, const std::vector<Next>& files, const GoOn& go_on);
    // Before `place` gets another file: backs up what lies there and lists it, unless that was done for an earlier one.
    Result<> keep(const Next& next, const GoOn& go_on);

    // Looks at every backup and every place before the first file changes. What a game did not have is removed.
    Result<> give_back(const Path& root, const GoOn& go_on);
    void forget();                                            // the list and its backups, after that

    std::string game, scan_root, source;                      // `source`: the version, or whose pack

private:
    Originals(Path folder, const Rules& rules) : folder(std::move(folder)), rules(&rules) {}
    Path backup(const ReplacedFile& item) const { return folder / item.backup_file.value_or(""); }
    Result<> save();
    Result<> check_backups(const Path& root, const GoOn& go_on);
    Result<> drop_returned(const Path& root, const GoOn& go_on);
    Result<Path> find_return(const ReplacedFile& item, const Path& root, const GoOn& go_on) const;
    std::string free_name(const Next& next) const;

    Path folder;
    const Rules* rules;
    bool has_list = false;
    std::uint64_t created_at = 0;
    std::vector<ReplacedFile> items;
};

// What a pack's unfinished files in a game's folder have behind their names.
inline constexpr std::string_view pack_suffix = ".tolvu-exp.pending";

}
