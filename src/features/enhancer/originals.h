#pragma once
#include "enhancer/records.h"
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
    std::optional<std::string> earlier_sha256;                // of what was put in before, and may lie there still
    bool is_pending = false;                                  // only the game's file tells whether it was replaced yet
    static const json::Record table;
};

// What one feature put into one folder, with a backup of each original. A folder is one game's at a time. Newer libraries
// and packs have a list each, in a folder of backups named after the game; the list names the folder that it is of.
class Originals {
public:
    struct Rules;                                             // how a list is kept, and what the player reads
    static const Rules of_upgrade, of_pack;

    // Those of the folder in which the game lies now: also when it was moved since, or was a game's that has left it.
    // Empty when nothing was replaced there; refuses a list that cannot be read.
    static Result<Originals> open(const Subject& game, const Path& root, const Rules& rules);

    bool is_there() const { return has_list; }                // be it empty
    std::size_t size() const { return items.size(); }
    ReplacedFile* find(const Path& place);                    // what lies there, or is missing there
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
    Result<> put_in(const std::vector<Next>& files, const GoOn& go_on);
    // Before `place` gets another file: backs up what lies there and lists it, unless that was done for an earlier one.
    Result<> keep(const Next& next, const GoOn& go_on);

    // Looks at every backup and every place before the first file changes. What a game did not have is removed.
    Result<> give_back(const GoOn& go_on);
    void forget();                                            // the list and its backups, after that

    std::string source;                                       // the version, or whose pack

private:
    Originals(const Subject& asking, Path folder, const Rules& rules)
        : asking(&asking), folder(std::move(folder)), rules(&rules) {}
    static Result<Originals> read(const Subject& asking, const Path& folder, const Rules& rules);
    static std::vector<Originals> read_all(const Subject& asking, const Rules& rules);
    std::size_t count_in(const Path& folder) const;
    bool has_moved_to(const Path& present, const std::vector<Originals>& lists) const;
    bool belong_to(std::string_view id, const Path& folder) const;
    Result<> ensure_nobody_else(const std::vector<Path>& places, std::uint64_t since = 0) const;

    std::optional<Path> place_of(const ReplacedFile& item) const;
    Path backup(const ReplacedFile& item) const { return folder / item.backup_file.value_or(""); }
    std::string free_name(const Next& next) const;
    Result<> save();
    bool is_back(const ReplacedFile& item, const std::string& now) const;
    void remove_staged(const Path& place) const;
    void remove_earlier(const std::string& last, const std::vector<ReplacedFile>& listed) const;
    Result<> drop_returned(const GoOn& go_on);
    Result<> check_backups(const GoOn& go_on);
    Result<> back_up(const Next& next, const GoOn& go_on);
    Result<Path> find_return(const ReplacedFile& item, const GoOn& go_on) const;

    const Subject* asking;
    Path folder;                                              // of the backups
    const Rules* rules;
    std::string game;                                         // whose they are
    Path root;                                                // the folder that they are of
    bool is_in_use = false;                                   // by that game, which lies there now
    bool has_list = false;
    std::uint64_t created_at = 0;
    std::vector<ReplacedFile> items;
};

// What a pack's unfinished files in a game's folder have behind their names.
inline constexpr std::string_view pack_suffix = ".tolvu-exp.pending";

}
