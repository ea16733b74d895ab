/*
 * Replaces files in a game's folder and can put the earlier ones back, by means of backups and a
 * list of them in a separate folder. Lists for upgrades and for packs share the code and differ by
 * their Rules. The list is written ahead of a backup, and the backups ahead of the new files, so
 * after a broken run digests and pending marks tell how far it came. open finds a game's list even
 * after a move, put_in and give_back work on it, and forget may follow only a give_back that
 * succeeded.
 */
#include "enhancer/originals.h"
#include "base/clock.h"
#include "base/text.h"
#include "enhancer/module.h"
#include "files/guards.h"
#include "library/game_folder.h"
#include "platform/processes.h"
#include "store/state_files.h"
#include <algorithm>
#include <fmt/format.h>

namespace enhancer {

using json::defaulted, json::required;

namespace {

constexpr std::string_view pending = ".pending", upgrade_suffix = ".tolvu-dlss.pending";

// Finds how a name is spelled on the disk. An exact match wins; where just “bin” exists, “Bin”
// gives “bin”; with neither there the name comes back as asked.
std::string name_in(const Path& folder, const std::string& name) {
    if (files::kind_of(folder / name) != files::Kind::missing) return name;
    std::error_code failure;
    for (std::filesystem::directory_iterator entry(folder, failure), end; !failure && entry != end;
         entry.increment(failure))
        if (std::string found = entry->path().filename(); same_ignoring_ascii_case(found, name)) return found;
    return name;
}

// Backups lie side by side, whatever a list says.
bool is_backup_name(const std::optional<std::string>& name) {
    return name && !name->empty() && name->find_first_of("/\\") == name->npos && !name->contains("..");
}

// Those of one file differ in a number at their end.
std::string_view without_number(std::string_view backup_name) {
    // “orig_000_a.dll.2” becomes “orig_000_a.dll”. Without a dot before the digits nothing is cut,
    // so “orig_000_a2” stays whole.
    const auto end = backup_name.find_last_not_of("0123456789");
    return end != backup_name.npos && backup_name[end] == '.' ? backup_name.substr(0, end) : backup_name;
}

bool is_same_folder(const Path& a, const Path& b) {           // be it by a link
    std::error_code missing;
    return std::filesystem::equivalent(a, b, missing);
}

// The folder of a game that is the player's own: what the launcher installs stays as it was published.
std::optional<Path> folder_of(const Subject& asking, std::string_view game) {
    const auto entry = asking.library->entries.find(game);
    if (entry == asking.library->entries.end() || entry->second->now.managed) return std::nullopt;
    auto folder = library::executable_scan_root(entry->second->now.executable);
    return folder ? std::optional(std::move(*folder)) : std::nullopt;
}

// What the player reads when a file does not get to its place.
struct CopyWording { const char *link, *source, *create, *write, *changed, *rename; };
struct Copy {
    Path from, to;
    std::string_view suffix;                                  // of the new file until it is whole
};

// What lies there stands until a whole copy with that digest takes its place.
Result<> copy_to_place(const Copy& copy, std::string_view sha256, const CopyWording& wording, const GoOn& go_on) {
    // The copy grows beside its target, so the last step is a rename within one folder and the old
    // file is not written over piece by piece.
    const Path staged = Path(copy.to) += copy.suffix;
    if (files::is_link(staged)) return fail(wording.link);
    (void)files::remove(staged);
    const auto stage = [&]() -> Result<> {
        if (const auto copied = files::copy(copy.from, staged, go_on); !copied)
            return std::unexpected(
                copied.error().worded({wording.source, wording.create, wording.source, wording.write}));
        // Flushed before the rename, or a power cut could leave the final name on contents that
        // did not reach the disk.
        if (auto file = files::open(staged); !file || file->flush()) return fail(wording.write);
        // Read back from the copy, so damage in the source and on the way both show. The stop is
        // asked about first: a digest that was broken off would otherwise be told as a changed
        // file.
        const auto staged_sha256 = files::sha256_file(staged, go_on);
        TRY(go_on(0));
        if (staged_sha256 != sha256) return fail(wording.changed);
        if (files::rename(staged, copy.to)) return fail(wording.rename);
        return {};
    };
    // On failure the unfinished copy goes and the old file still stands, as the rename was the
    // last step. On success the folder is flushed too, which makes the new name last.
    const auto placed = stage();
    if (!placed) (void)files::remove(staged);
    else (void)files::flush_folder(copy.to.parent_path());
    return placed;
}

// What a list says of an original that was always there.
struct BackupItem : ReplacedFile { static const json::Record table; };

// The two kinds differ on disk and not in memory: a list is read and written as a Manifest of its
// own item type and handled as a List in between.
template <class Item> struct Manifest {
    std::string game_id, scan_root, source;
    std::uint64_t created_at = 0;
    std::vector<Item> items;
    static const json::Record table;
};

}

constinit const json::Record ReplacedFile::table = {"ExperimentalDeployItem", json::lenient, {
    required("relativePath", &ReplacedFile::relative_path),
    required("existedBefore", &ReplacedFile::existed_before),
    required("backupFile", &ReplacedFile::backup_file),
    required("originalSha256", &ReplacedFile::original_sha256),
    required("originalBytes", &ReplacedFile::original_bytes),
    required("installedSha256", &ReplacedFile::installed_sha256),
    defaulted("earlierSha256", &ReplacedFile::earlier_sha256).unless_empty(),
    defaulted("pending", &ReplacedFile::is_pending).unless_empty()}};

namespace {

// There is no key for existed_before here: what is read keeps the member's default, and what an
// item says of it is not written.
constinit const json::Record BackupItem::table = {"BackupItem", json::lenient, {
    required("relativePath", &BackupItem::relative_path),
    required("backupFile", &BackupItem::backup_file),
    required("originalSha256", &BackupItem::original_sha256),
    required("originalBytes", &BackupItem::original_bytes),
    required("installedSha256", &BackupItem::installed_sha256),
    defaulted("earlierSha256", &BackupItem::earlier_sha256).unless_empty(),
    defaulted("pending", &BackupItem::is_pending).unless_empty()}};

template <> constinit const json::Record Manifest<BackupItem>::table = {"BackupManifest", json::lenient, {
    required("gameId", &Manifest::game_id),
    required("scanRoot", &Manifest::scan_root),
    required("sdkVersion", &Manifest::source),
    required("createdAt", &Manifest::created_at),
    required("items", &Manifest::items)}};

template <>
constinit const json::Record Manifest<ReplacedFile>::table = {"ExperimentalDeployManifest", json::lenient, {
    required("gameId", &Manifest::game_id),
    required("scanRoot", &Manifest::scan_root),
    required("sourceName", &Manifest::source),
    required("createdAt", &Manifest::created_at),
    required("items", &Manifest::items)}};

using List = Manifest<ReplacedFile>;

template <class Item> Result<List> read_list(const Path& path, std::uint64_t limit) {
    auto read = TRY(store::read_state_file<Manifest<Item>>(path, limit));
    return List{std::move(read.game_id), std::move(read.scan_root), std::move(read.source), read.created_at,
                {read.items.begin(), read.items.end()}};
}

template <class Item> Result<> write_list(const Path& path, std::uint64_t limit, const List& list) {
    Manifest<Item> written{list.game_id, list.scan_root, list.source, list.created_at, {}};
    for (auto& item : list.items) written.items.push_back({item});
    return store::write_state_file(path, written, limit);
}

}

// What sets an upgrade apart from a pack: the list's name and format, the names of backups and
// unfinished copies, what counts as the game's own file, and the words for the player. One folder
// can hold the backups of both, so names and prefixes must differ.
struct Originals::Rules {
    const store::FileRule& file;
    std::string_view prefix;                                  // of backups
    bool are_libraries;                                       // the game's updates bring those, and they never change
    Result<List> (*read)(const Path&, std::uint64_t);
    Result<> (*write)(const Path&, std::uint64_t, const List&);
    std::string_view suffix, return_suffix;                   // of what is put in and given back, until it is whole
    const char *no_folder, *unreadable_list, *backup_missing, *backup_changed;                // when more is put in
    const char *bad_path, *bad_backup, *missing_original, *changed_original, *no_place, *linked;               // back
    CopyWording keeping, placing, returning;                  // a game that runs is refused as a failed renaming
};

constinit const Originals::Rules Originals::of_upgrade = {
    .file = store::dlss_backups, .prefix = "orig_", .are_libraries = true,
    .read = read_list<BackupItem>, .write = write_list<BackupItem>,
    .suffix = upgrade_suffix, .return_suffix = ".tolvu-restore.pending",
    .no_folder = "Could not create local DLSS factory backup folder.",
    .unreadable_list = "Existing factory backup file is missing or unreadable; upgrade aborted to protect game files.",
    .backup_missing = "Existing factory backup file is missing or unreadable; upgrade aborted to protect game files.",
    .backup_changed = "Existing factory backup checksum did not match; upgrade aborted.",
    .bad_path = "Backup manifest contained an invalid relative path.",
    .bad_backup = "Backup manifest contained an invalid backup filename.",
    .missing_original = "Could not open DLL file for verification.",
    .changed_original = "Factory backup file failed SHA-256 verification; original files were not modified.",
    .no_place = "Game DLL folder is missing or is an unsafe symbolic link.",
    .linked = "Target game DLL is an unsafe symbolic link.",
    .keeping = {.link = "Backup target is an unsafe symbolic link.",
                .source = "Could not back up original game DLL before upgrading.",
                .create = "Could not back up original game DLL before upgrading.",
                .write = "Could not back up original game DLL before upgrading.",
                .changed = "Original game DLL backup checksum verification failed.",
                .rename = "Could not finalize original game DLL backup."},
    .placing = {.link = "Staging DLL path is an unsafe symbolic link.",
                .source = "Could not open verified Streamline SDK binary.",
                .create = "Could not write to game folder. Check folder permissions or close any launcher locking the "
                          "game.",
                .write = "Could not stage upgraded NVIDIA DLL into game folder.",
                .changed = "Staged NVIDIA DLL failed SHA-256 verification.",
                .rename = "Game DLL is currently locked by another process. Close the game before upgrading DLSS."},
    .returning = {.link = "Restore staging path is an unsafe symbolic link.",
                  .source = "Could not stage restored factory DLL.",
                  .create = "Could not stage restored factory DLL.",
                  .write = "Could not stage restored factory DLL.",
                  .changed = "Restored factory DLL checksum verification failed.",
                  .rename = "Could not replace game DLL. Close the game first and try restoring again."}};

// A pack may bring files the game did not have, so its list uses the format that records
// existed_before. A file that differs later is not taken for an update unless its entry is
// pending.
constinit const Originals::Rules Originals::of_pack = {
    .file = store::experimental_manifest, .prefix = "exp_orig_", .are_libraries = false,
    .read = read_list<ReplacedFile>, .write = write_list<ReplacedFile>,
    .suffix = pack_suffix, .return_suffix = ".tolvu-exp-restore.pending",
    .no_folder = "Could not create local experimental backup folder.",
    .unreadable_list =
        "The list of original files that a pack replaced in this game cannot be read. Nothing was changed.",
    .backup_missing = "Could not read factory backup file.",
    .backup_changed = "Factory backup checksum mismatch; files were left untouched for safety.",
    .bad_path = "Experimental rollback manifest contained an invalid path.",
    .bad_backup = "Invalid backup filename in rollback manifest.",
    .missing_original = "Could not read factory backup file.",
    .changed_original = "Factory backup checksum mismatch; files were left untouched for safety.",
    .no_place = "Could not stage restored factory file.",
    .linked = "Target file in game folder is an unsafe symbolic link.",
    .keeping = {.link = "Backup target is an unsafe symbolic link.",
                .source = "Could not read existing game file for backup.",
                .create = "Could not back up existing game file before applying pack.",
                .write = "Could not back up existing game file before applying pack.",
                .changed = "Could not back up existing game file before applying pack.",
                .rename = "Could not back up existing game file before applying pack."},
    .placing = {.link = "Staging path in game folder is an unsafe symbolic link.",
                .source = "Could not read cached experimental pack file.",
                .create = "Could not write to game folder. Close the game or check folder permissions.",
                .write = "Could not stage experimental pack file in game folder.",
                .changed = "Cached experimental pack checksum changed; re-import your pack.",
                .rename = "A game DLL is locked by another process. Close the game before applying the experimental "
                          "pack."},
    .returning = {.link = "Target file in game folder is an unsafe symbolic link.",
                  .source = "Could not read factory backup file.",
                  .create = "Could not stage restored factory file.",
                  .write = "Could not stage restored factory file.",
                  .changed = "Factory backup checksum mismatch; files were left untouched for safety.",
                  .rename = "Game file is locked. Close the game first and click Remove Experimental Pack again."}};

// Refuses paths that would lead out of the game's folder, such as “../a.dll”, “/a.dll” and
// “C:/a.dll”, and anything with a backslash. Empty and “.” parts further on are dropped:
// “bin//x64/./a.dll” becomes “bin/x64/a.dll”.
std::optional<Path> safe_relative_path(std::string_view text) {
    if (text.empty() || text.size() > 360 || text.find_first_of("\\:") != text.npos || !is_valid_utf8(text))
        return std::nullopt;
    if (text.starts_with('/') || text == "." || text.starts_with("./")) return std::nullopt;
    Path path;
    for (auto part : split(text, '/')) {
        if (part == ".." || (part.size() >= pending.size() && part.starts_with('.') && part.ends_with(pending)))
            return std::nullopt;
        if (!part.empty() && part != ".") path /= part;
    }
    return path;
}

// Walks down part by part with the spelling on the disk, so “Bin/A.dll” may lead to “bin/a.dll”.
// The folders must exist or the answer is empty. The file need not: the check comes before a part
// is added, so the last one is not tested.
std::optional<Path> find_place(const Path& root, const Path& relative) {
    Path place = root;
    for (auto& part : relative) {
        if (files::kind_of(place) != files::Kind::folder) return std::nullopt;
        place /= name_in(place, part);
    }
    return place;
}

// Without a list the result has has_list false, which is no error. A list that cannot be read is
// one, so that nobody takes it for none and writes over it.
Result<Originals> Originals::read(const Subject& asking, const Path& folder, const Rules& rules) {
    Originals originals(asking, folder, rules);
    const Path path = folder / rules.file.name;
    if (files::kind_of(path) == files::Kind::missing) return originals;
    if (files::is_link(folder) || files::kind_of(path) != files::Kind::file) return fail(rules.unreadable_list);
    auto list = rules.read(path, rules.file.limit);
    if (!list) return fail(rules.unreadable_list);
    originals.has_list = true;
    originals.game = std::move(list->game_id);
    originals.root = std::move(list->scan_root);
    originals.source = std::move(list->source);
    originals.created_at = list->created_at;
    originals.items = std::move(list->items);
    return originals;
}

// Of all games, as far as they can be read, each with the folder where its game lies now.
std::vector<Originals> Originals::read_all(const Subject& asking, const Rules& rules) {
    std::vector<Originals> lists;
    std::error_code failure;
    for (std::filesystem::directory_iterator entry(asking.backups(), failure), end; !failure && entry != end;
         entry.increment(failure))
        if (auto list = read(asking, entry->path(), rules); list && list->has_list) lists.push_back(std::move(*list));
    std::ranges::sort(lists, std::greater(), &Originals::created_at);          // of two that are gone, the last one moved
    // Settled in order, latest first: once a list has claimed a game's folder, its `root` shows
    // that to has_moved_to when the next ones ask, so a second list does not follow the game
    // there.
    for (Originals& list : lists) {
        const auto present = folder_of(asking, list.game);
        list.is_in_use = present && (is_same_folder(list.root, *present) || list.has_moved_to(*present, lists));
        if (list.is_in_use) list.root = *present;
    }
    return lists;
}

// Gives the list of this folder, be it under this id, left by an entry that no longer uses it, or
// of a game that came back under a new id. Such a list keeps its old backup folder. Without one
// the result is empty and remembers a free folder; nothing is written until save.
Result<Originals> Originals::open(const Subject& game, const Path& root, const Rules& rules) {
    auto lists = read_all(game, rules);
    for (Originals& list : lists) {
        // Who removed the game, moved it and added it again has another one for the library, in a folder of that name.
        const bool has_come_back = !list.is_in_use && !game.is_managed && list.root.filename() == root.filename() &&
                                   list.has_moved_to(root, lists);
        if (!list.belong_to(game.id, root) && !has_come_back) continue;
        list.game = game.id;
        list.root = root;
        return std::move(list);
    }
    Path folder = game.backups() / game.id;                   // unless it has those of another folder
    // Tries “id”, “id.2”, “id.3” until one has no list. One that cannot be read ends the search
    // with an error, although read_all passed over it, so its folder is not taken for a free one.
    for (int number = 2; TRY(read(game, folder, rules)).has_list; ++number)
        folder.replace_filename(fmt::format("{}.{}", game.id, number));
    Originals none(game, std::move(folder), rules);
    none.game = game.id;
    none.root = root;
    return none;
}

// Some libraries are the newest already, and stay as they are.
static bool is_replaced(const ReplacedFile& item) { return item.installed_sha256 != item.original_sha256; }

// By the digest of the game's file, which is empty when there is none.
static bool is_put_in(const ReplacedFile& item, const std::string& now) {
    // The earlier digest counts as well: when a second version was on its way and the run broke
    // off, the file may still be the first one.
    return !now.empty() && (now == item.installed_sha256 || now == item.earlier_sha256);
}

// How many files there are what was put in.
std::size_t Originals::count_in(const Path& folder) const {
    return std::ranges::count_if(items, [&](const ReplacedFile& item) {
        const auto relative = safe_relative_path(item.relative_path);
        const auto place = relative ? find_place(folder, *relative) : std::nullopt;
        return place && is_replaced(item) && is_put_in(item, files::sha256_of_program(*place).value_or(""));
    });
}

// A game that was moved has taken along what was put in, but for what it has changed since: a single one may also lie in
// a folder below. Two versions may have got the same: a folder with originals of its own needs no others.
bool Originals::has_moved_to(const Path& present, const std::vector<Originals>& lists) const {
    const auto are_there = [&](const Originals& other) { return is_same_folder(other.root, present); };
    // Files still found in the old folder mean that the game was copied and not moved, so the list
    // stays with the old folder.
    if (std::ranges::any_of(lists, are_there) || count_in(root) > 0) return false;
    const std::size_t there = count_in(present), all = std::ranges::count_if(items, is_replaced);
    // Half is enough, rounded down: of 5 replaced files 2 must be there. For a single one the half
    // is 0, hence the first test.
    return there > 0 && there >= all / 2;
}

bool Originals::belong_to(std::string_view id, const Path& folder) const {
    // The id alone is not enough, as the game may point to another folder by now. A list no longer
    // in use goes to whoever has that folder.
    return (game == id || !is_in_use) && is_same_folder(root, folder);
}

// One that is missing does not get the place of another one, whose name may differ in case only.
std::optional<Path> Originals::place_of(const ReplacedFile& item) const {
    const auto relative = safe_relative_path(item.relative_path);
    auto place = relative ? find_place(root, *relative) : std::nullopt;
    // With “A.dll” and “a.dll” both listed and the second gone, the search lands on “A.dll”, which
    // is the other entry's file. The own spelling is then put back, or the wrong file would be
    // removed or replaced. `item` must be an element of `items`, as its address tells it from the
    // others.
    if (place && std::ranges::any_of(items, [&](const ReplacedFile& other) {
            return &other != &item && root / other.relative_path == *place;
        }))
        place->replace_filename(relative->filename());
    return place;
}

// Compares the file's name as spelled and its folder by identity, so a path through a link still
// matches. The pointer leads into `items` and is good until entries are added or erased.
ReplacedFile* Originals::find(const Path& place) {
    const auto found = std::ranges::find_if(items, [&](const ReplacedFile& item) {
        const auto its = place_of(item);
        return its && its->filename() == place.filename() && is_same_folder(its->parent_path(), place.parent_path());
    });
    return found == items.end() ? nullptr : &*found;
}

bool Originals::has_any_of(const Originals& other) {
    return std::ranges::any_of(other.items, [&](const ReplacedFile& item) {
        const auto place = other.place_of(item);
        return place && find(*place);
    });
}

// What another game's list names is its own to give back, and so is what this one left in another folder. Of earlier
// launchers there may be two lists with the same file: the later one goes first.
Result<> Originals::ensure_nobody_else(const std::vector<Path>& places, std::uint64_t since) const {
    // Both kinds are searched, since an upgrade and a pack may want the same file. This game's own
    // lists for this folder are passed over. Lists older than `since` do not count: of two made at
    // 100 and 200, the one of 200 can be given back, and the one of 100 has to wait for it.
    for (const Rules* kind : {&of_upgrade, &of_pack}) {
        for (Originals& other : read_all(*asking, *kind)) {
            if (other.created_at < since || other.belong_to(game, root)) continue;
            if (std::ranges::none_of(places, [&](const Path& place) { return other.find(place); })) continue;
            if (other.game == game)
                return fail(fmt::format("Files that were put into “{}” are still there. Choose its program for this "
                                        "game again, and put its own files back first.", valid_utf8(other.root.native())));
            const auto entry = asking->library->entries.find(other.game);
            return fail(fmt::format("“{}” has other files in this folder already. Put its own back first.",
                                    entry == asking->library->entries.end() ? valid_utf8(other.root.filename().native())
                                                                            : entry->second->title));
        }
    }
    return {};
}

Result<> Originals::save() {
    // Set once, at the first write: lists are ordered by this time, and a later save must not make
    // an old one look new.
    if (!created_at) created_at = now_unix_ms();
    has_list = true;
    return rules->write(folder / rules->file.name, rules->file.limit,
                        {game, valid_utf8(root.native()), source, created_at, items});
}

// Whether the game needs no original any more: its file was not replaced yet, a way back that was broken off had
// removed the backup already, or an update has brought another one.
bool Originals::is_back(const ReplacedFile& item, const std::string& now) const {
    // `now` must be the digest at place_of(item), or empty when nothing can be read there. A
    // pending entry whose place does not hold our file comes from a run that stopped before it got
    // there.
    const bool is_there = is_put_in(item, now), was_never_there = item.is_pending && !is_there;
    if (!item.existed_before) return was_never_there;
    // Another library is the game's own, unless it is damaged. What a pack put in may have changed by itself.
    const bool has_another = !now.empty() && !is_there;
    // In an upgrade with A replaced by B, a whole library C found now is the game's own, and
    // bringing back A would undo its update. In a pack, C keeps its entry unless that is pending.
    // The place exists, as `now` is not empty.
    if (has_another && (rules->are_libraries ? is_whole_x64_module(*place_of(item)) : item.is_pending)) return true;
    if (files::kind_of(backup(item)) != files::Kind::missing) return false;
    // The backup is missing here, which does no harm if the file was not replaced or is the
    // original again. Otherwise the entry stays, and the checks of the backups report it.
    return was_never_there || now == item.original_sha256 || !is_replaced(item);
}

// What a kill left beside it.
void Originals::remove_staged(const Path& place) const {
    // The endings of both kinds are cleared, as the broken run may have been of the other one.
    // Folders and links of such a name are left alone.
    for (auto suffix : {upgrade_suffix, pack_suffix, rules->return_suffix}) {
        const Path staged = Path(place) += suffix;
        if (files::kind_of(staged) == files::Kind::file) (void)files::remove(staged);
    }
}

// Years of updates would pile them up. Of each file only the last one stays, which the game had before what it has now.
void Originals::remove_earlier(const std::string& last, const std::vector<ReplacedFile>& listed) const {
    std::error_code failure;
    for (std::filesystem::directory_iterator entry(folder, failure), end; !failure && entry != end;
         entry.increment(failure)) {
        const std::string name = entry->path().filename();
        // With “orig_000_a.dll.3” as the last, “orig_000_a.dll” and “orig_000_a.dll.2” go, unless
        // they are listed.
        const bool is_earlier = without_number(name) == without_number(last) &&
                                std::ranges::find(listed, name, &ReplacedFile::backup_file) == listed.end();
        if (is_earlier && files::kind_of(entry->path()) == files::Kind::file) (void)files::remove(entry->path());
    }
}

// Changes the list in memory and does not save it. put_in writes it later; if give_back fails, the
// entries are still on the disk and are sorted out again next time.
Result<> Originals::drop_returned(const GoOn& go_on) {
    // Copied before anything is erased, so that remove_earlier still finds the backup of the entry
    // being dropped and spares it.
    const std::vector<ReplacedFile> listed = items;
    for (auto item = items.begin(); item != items.end();) {
        const auto place = place_of(*item);
        const auto now = place ? files::sha256_file(*place, go_on).value_or("") : "";
        const bool drops = is_back(*item, now);
        // Must come before anything is removed: a stop in the middle of hashing gives an empty
        // digest, which would look like a missing file.
        TRY(go_on(0));
        if (drops && place) remove_staged(*place);
        // The player may have put another one there by hand, and want the original yet.
        const bool may_be_wanted = !item->is_pending && now != item->original_sha256;
        if (drops && is_backup_name(item->backup_file) && files::kind_of(backup(*item)) == files::Kind::file) {
            // This backup stays on the disk although no entry will name it, and the older ones of
            // the same file go. In the other case the game has its original already, or the file
            // was not replaced.
            if (may_be_wanted) remove_earlier(*item->backup_file, listed);
            else (void)files::remove(backup(*item));
        }
        item = drops ? items.erase(item) : std::next(item);
    }
    return {};
}

// Runs before new files go in, so a lost or damaged backup is noticed while the game's files are
// untouched. Entries that need no backup any more are dropped first, or they would stop an upgrade
// for nothing.
Result<> Originals::check_backups(const GoOn& go_on) {
    TRY(drop_returned(go_on));
    for (const ReplacedFile& item : items) {
        if (!item.existed_before) continue;
        if (files::kind_of(backup(item)) != files::Kind::file) return fail(rules->backup_missing);
        const auto sha256 = files::sha256_file(backup(item), go_on);
        TRY(go_on(0));
        if (!sha256) return fail(rules->backup_missing);
        if (*sha256 != item.original_sha256) return fail(rules->backup_changed);
    }
    return {};
}

// After an update of the game another file may come at this position: no backup takes the place of an earlier one.
std::string Originals::free_name(const Next& next) const {
    // In an upgrade, position 7 and “Ab.dll” give “orig_007_ab.dll”, and “orig_007_ab.dll.2” when
    // that is taken.
    const std::string slot = next.position == of_tuning ? "tuning" : fmt::format("{:03}", next.position);
    const std::string first = fmt::format("{}{}_{}", rules->prefix, slot, ascii_lower(next.place.filename().native()));
    std::string name = first;
    for (int number = 2; files::kind_of(folder / name) != files::Kind::missing; ++number)
        name = fmt::format("{}.{}", first, number);
    return name;
}

// The list comes first, or a kill would leave backups that nobody knows of.
Result<> Originals::back_up(const Next& next, const GoOn& go_on) {
    // A listed file keeps its first original. With A replaced by B and C to come, the entry keeps
    // A, notes B as earlier and C as installed, and B gets no backup.
    if (ReplacedFile* known = find(next.place)) {
        if (known->installed_sha256 == next.sha256) return {};
        known->earlier_sha256 = files::sha256_file(next.place, go_on).value_or("");
        known->installed_sha256 = next.sha256;
        return TRY(go_on(0)), save();
    }
    ReplacedFile item{.relative_path = next.relative_path, .existed_before = false, .installed_sha256 = next.sha256,
                      .is_pending = true};
    if (files::kind_of(next.place) != files::Kind::file) return items.push_back(std::move(item)), save();

    const auto sha256 = files::sha256_file(next.place, go_on);
    TRY(go_on(0));
    std::error_code failure;
    item.original_bytes = std::filesystem::file_size(next.place, failure);
    if (!sha256 || failure) return fail(rules->keeping.source);
    item.existed_before = true;
    item.original_sha256 = *sha256;
    item.backup_file = free_name(next);
    const Path backup = folder / *item.backup_file;
    items.push_back(std::move(item));
    TRY(save());
    auto kept = copy_to_place({next.place, backup, pending}, *sha256, rules->keeping, go_on);
    // The entry just added is the last one and is taken off again. The player should hear why the
    // copy failed, so the result of saving is dropped.
    if (!kept) items.pop_back(), (void)save();
    return kept;
}

// Backs up and lists a file without putting the new one in place, which is left to the caller.
// That is why the entry is not pending afterwards. A file already listed keeps the original it
// has.
Result<> Originals::keep(const Next& next, const GoOn& go_on) {
    if (find(next.place)) return {};
    TRY(ensure_nobody_else({next.place}));
    TRY(back_up(next, go_on));
    items.back().is_pending = false;
    return save();
}

// Checks come first, then the backups of all the files, then the new files. A run that breaks off
// among the copies leaves a list that names every file, and the next one can sort them by their
// digests.
Result<> Originals::put_in(const std::vector<Next>& files, const GoOn& go_on) {
    std::vector<Path> places;
    for (const Next& next : files) places.push_back(next.place);
    TRY(ensure_nobody_else(places));
    TRY(check_backups(go_on));
    if (platform::find_program_in({root})) return fail(rules->placing.rename);
    if (files::is_link(folder.parent_path()) || files::is_link(folder))
        return fail("Backup directory contains an unsafe symbolic link.");
    if (files::make_folders(folder)) return fail(rules->no_folder);
    for (const Next& next : files) TRY(back_up(next, go_on));
    for (const Next& next : files) {
        if (next.present_sha256 != next.sha256)
            TRY(copy_to_place({next.from, next.place, rules->suffix}, next.sha256, rules->placing, go_on));
    }
    // Reached once the files are in place. From now on a differing file is a later change and no
    // longer the sign of a broken run.
    for (ReplacedFile& item : items) {
        item.is_pending = false;
        item.earlier_sha256.reset();
    }
    return save();
}

// Where it goes, when nothing speaks against it. An empty path when its folder is gone.
Result<Path> Originals::find_return(const ReplacedFile& item, const GoOn& go_on) const {
    const auto relative = safe_relative_path(item.relative_path);
    if (!relative || relative->empty()) return fail(rules->bad_path);
    const auto place = place_of(item);
    if (place && files::is_link(*place)) return fail(rules->linked);
    if (!item.existed_before) return place.value_or(Path());
    if (!item.backup_file) return fail("Missing backup file reference in rollback manifest.");
    if (!is_backup_name(item.backup_file)) return fail(rules->bad_backup);
    const Path kept = backup(item);
    if (files::kind_of(kept) != files::Kind::file) return fail(rules->missing_original);
    const auto sha256 = files::sha256_file(kept, go_on);
    TRY(go_on(0));
    std::error_code failure;
    if (!sha256 || *sha256 != item.original_sha256 || std::filesystem::file_size(kept, failure) != item.original_bytes)
        return fail(rules->changed_original);
    return place.value_or(Path());
}

// Finds the places and checks the backups of the whole list before the first game file is changed,
// so a damaged backup leaves the game as it is. `places` runs parallel to `items`: nothing may be
// added or erased between the two loops.
Result<> Originals::give_back(const GoOn& go_on) {
    TRY(drop_returned(go_on));
    std::vector<Path> places;
    for (const ReplacedFile& item : items) places.push_back(TRY(find_return(item, go_on)));
    TRY(ensure_nobody_else(places, created_at));
    if (platform::find_program_in({root})) return fail(rules->returning.rename);
    bool all_have_places = true;
    for (std::size_t i = 0; i < items.size(); ++i) {
        const auto& [item, place] = std::tie(items[i], places[i]);
        if (place.empty()) {                                  // an update may have taken it away: the others go back
            // A file that was not there before is gone with its folder, and nothing is missing. An
            // original that has no folder to go to is remembered for the end.
            all_have_places = all_have_places && !item.existed_before;
            continue;
        }
        remove_staged(place);
        if (!item.existed_before) {
            if (files::kind_of(place) == files::Kind::file && files::remove(place))
                return fail("Injected proxy DLL is still locked by the game. Close the game first and retry.");
        } else if (files::sha256_file(place, go_on) != *item.original_sha256) {
            TRY(copy_to_place({backup(item), place, rules->return_suffix}, *item.original_sha256, rules->returning,
                              go_on));
        }                                                     // else nobody needs to write in its folder
    }
    // The others are back by now, but the answer is a failure, so the caller does not go on to
    // forget, and the original without a place keeps its backup.
    return all_have_places ? Result<>() : fail(rules->no_place);
}

// Deletes the backups and the list, without which no way back can be repeated.
// rollback_experimental_pack therefore saves the settings first.
void Originals::forget() {
    for (const ReplacedFile& item : items)
        if (item.existed_before && files::kind_of(backup(item)) == files::Kind::file) (void)files::remove(backup(item));
    std::error_code failure;
    for (std::filesystem::directory_iterator entry(folder, failure), end; !failure && entry != end;
         entry.increment(failure)) {
        const std::string name = entry->path().filename();    // the list, or a copy that was broken off
        // Matches the list's name with or without an ending, and backups that were left
        // unfinished. A whole backup that drop_returned kept for the player matches neither and
        // stays, and the folder with it.
        const bool is_ours =
            name.starts_with(rules->file.name) || (name.starts_with(rules->prefix) && name.ends_with(pending));
        if (is_ours && files::kind_of(entry->path()) == files::Kind::file) (void)files::remove(entry->path());
    }
    (void)files::remove(folder);                              // unless the other list is there
}

}
