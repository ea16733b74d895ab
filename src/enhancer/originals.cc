/*
 * Swaps files inside a game's folder for others and brings the originals back, with a JSON list
 * and backup copies in a separate folder. begin() or read() loads the list; put_in() lists and
 * backs up through keep() before it copies new files in; give_back() returns the originals, and
 * forget() deletes list and backups, so it must come last. Copies go through copy_to_place(),
 * which writes beside the target, compares the digest and renames. Two Rules tables choose list
 * format, file names and messages, while the steps are shared. After a break-off, drop_returned()
 * takes out entries whose original already lies in the game.
 */
#include "enhancer/originals.h"
#include "base/clock.h"
#include "base/text.h"
#include "files/guards.h"
#include "platform/processes.h"
#include "store/state_files.h"
#include <algorithm>
#include <fmt/format.h>

namespace enhancer {

using json::required;

namespace {

// The first ends the name of a backup that is still being copied, and forget() recognises such
// leftovers by it. The second is shared by put_in() and give_back(), which clears it away
// whichever list it works on.
constexpr std::string_view pending = ".pending", upgrade_suffix = ".tolvu-dlss.pending";

// The exact spelling wins; otherwise the folder is searched without regard to case, so "dxgi.dll"
// finds an existing "DXGI.dll". When nothing matches or the folder cannot be listed, the wanted
// name comes back unchanged, which is the name a new file gets.
std::string name_in(const Path& folder, const std::string& name) {
    if (files::kind_of(folder / name) != files::Kind::missing) return name;
    std::error_code failure;
    for (std::filesystem::directory_iterator entry(folder, failure), end; !failure && entry != end;
         entry.increment(failure))
        if (std::string found = entry->path().filename(); same_ignoring_ascii_case(found, name)) return found;
    return name;
}

// What the player reads when a file does not get to its place.
struct CopyWording { const char *link, *source, *create, *write, *changed, *rename; };
struct Copy {
    Path from, to;
    std::string_view suffix;                                  // of the new file until it is whole
};

// What lies there stands until a whole copy with that digest takes its place.
Result<> copy_to_place(const Copy& copy, std::string_view sha256, const CopyWording& wording, const GoOn& go_on) {
    // The suffix is appended to the file name, so the staged file lies in the target's own folder
    // and the final renaming stays within one file system.
    const Path staged = Path(copy.to) += copy.suffix;
    // Checked before the removal and the copy, so that nothing is written through a link. A plain
    // file left under this name by an earlier run is simply removed.
    if (files::is_link(staged)) return fail(wording.link);
    (void)files::remove(staged);
    // The steps sit in a lambda so that a failure in any of them comes out at one place, where the
    // staged file is removed.
    const auto stage = [&]() -> Result<> {
        if (const auto copied = files::copy(copy.from, staged, go_on); !copied)
            return std::unexpected(
                copied.error().worded({wording.source, wording.create, wording.source, wording.write}));
        // The contents must reach the disk before the renaming does; otherwise a power cut could
        // leave the target's name on an incomplete file.
        if (auto file = files::open(staged); !file || file->flush()) return fail(wording.write);
        // The digest is taken from the staged copy and not from the source, so it catches a source
        // that changed as well as a copy that went wrong.
        const auto staged_sha256 = files::sha256_file(staged, go_on);
        // Asked before the digest is judged, so that a stop is answered as a stop and not as a
        // changed file.
        TRY(go_on(0));
        if (staged_sha256 != sha256) return fail(wording.changed);
        // The one step that touches the target. Until it succeeds, the earlier file is still
        // there.
        if (files::rename(staged, copy.to)) return fail(wording.rename);
        return {};
    };
    const auto placed = stage();
    if (!placed) (void)files::remove(staged);
    else (void)files::flush_folder(copy.to.parent_path());
    return placed;
}

// What a list says of an original that was always there.
struct BackupItem : ReplacedFile { static const json::Record table; };

// Both list formats have these members in common; the item type selects the table and with it the
// JSON keys. `source` is stored as "sdkVersion" in one and "sourceName" in the other.
template <class Item> struct Manifest {
    std::string game_id, scan_root, source;
    std::uint64_t created_at = 0;
    std::vector<Item> items;
    static const json::Record table;
};

}

// These keys are the format of lists that already lie on disk: members can be renamed freely, the
// strings cannot without losing touch with existing lists.
constinit const json::Record ReplacedFile::table = {"ExperimentalDeployItem", json::lenient, {
    required("relativePath", &ReplacedFile::relative_path),
    required("existedBefore", &ReplacedFile::existed_before),
    required("backupFile", &ReplacedFile::backup_file),
    required("originalSha256", &ReplacedFile::original_sha256),
    required("originalBytes", &ReplacedFile::original_bytes),
    required("installedSha256", &ReplacedFile::installed_sha256)}};

namespace {

// There is no key for existed_before, so an item read through this table keeps the member's
// default, true.
constinit const json::Record BackupItem::table = {"BackupItem", json::lenient, {
    required("relativePath", &BackupItem::relative_path),
    required("backupFile", &BackupItem::backup_file),
    required("originalSha256", &BackupItem::original_sha256),
    required("originalBytes", &BackupItem::original_bytes),
    required("installedSha256", &BackupItem::installed_sha256)}};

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

// Whatever the format on disk, the rest of the code works with ReplacedFile. Cutting a BackupItem
// down to its base loses nothing, as it adds no data members.
template <class Item> Result<List> read_list(const Path& path, std::uint64_t limit) {
    auto read = TRY(store::read_state_file<Manifest<Item>>(path, limit));
    return List{std::move(read.game_id), std::move(read.scan_root), std::move(read.source), read.created_at,
                {read.items.begin(), read.items.end()}};
}

// Copies the list into the type whose table has the wanted keys; the caller's list stays as it is.
template <class Item> Result<> write_list(const Path& path, std::uint64_t limit, const List& list) {
    Manifest<Item> written{list.game_id, list.scan_root, list.source, list.created_at, {}};
    for (auto& item : list.items) written.items.push_back({item});
    return store::write_state_file(path, written, limit);
}

}

// What differs between the two kinds of list. The function pointers bind the item format, so
// Originals itself needs no template.
struct Originals::Rules {
    const store::FileRule& file;
    std::string_view prefix;                                  // of backups
    Result<List> (*read)(const Path&, std::uint64_t);
    Result<> (*write)(const Path&, std::uint64_t, const List&);
    std::string_view suffix, return_suffix;                   // of what is put in and given back, until it is whole
    const char *no_folder, *unreadable_list, *backup_missing, *backup_changed;                // when more is put in
    const char *bad_path, *bad_backup, *missing_original, *changed_original, *no_place, *linked;               // back
    CopyWording keeping, placing, returning;                  // a game that runs is refused as a failed renaming
};

// Its prefix "orig_" does not match names that begin with "exp_orig_", so forget() for this list
// leaves the other's unfinished backups alone although both share a folder.
constinit const Originals::Rules Originals::of_upgrade = {
    .file = store::dlss_backups, .prefix = "orig_",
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

// Uses the full item format, because a pack can bring files that the game did not have, and that
// must survive in the list for give_back() to remove them.
constinit const Originals::Rules Originals::of_pack = {
    .file = store::experimental_manifest, .prefix = "exp_orig_",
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

// Turns list text into a path that stays below the root: "bin/x64/a.dll" passes, while "../a.dll",
// "/a.dll" and "C:a.dll" give nothing. Links are not looked at here; find_place() does that
// against the real folders.
std::optional<Path> safe_relative_path(std::string_view text) {
    // Backslash and colon are refused because Windows reads them as a separator and a drive, while
    // here they would count as part of a name.
    if (text.empty() || text.size() > 360 || text.find_first_of("\\:") != text.npos || !is_valid_utf8(text))
        return std::nullopt;
    if (text.starts_with('/') || text == "." || text.starts_with("./")) return std::nullopt;
    Path path;
    for (auto part : split(text, '/')) {
        // Compares whole parts: "a/../b" is refused, "a..b" is not. A part such as ".x.pending" is
        // refused too.
        if (part == ".." || (part.size() >= pending.size() && part.starts_with('.') && part.ends_with(pending)))
            return std::nullopt;
        // Empty parts and later dots vanish, so "bin//./a.dll" becomes "bin/a.dll".
        if (!part.empty() && part != ".") path /= part;
    }
    return path;
}

// Walks down one part at a time and requires a real folder before each step. The last part is not
// checked: it may be missing or be a link, and find_return() tests for the link itself.
std::optional<Path> find_place(const Path& root, const Path& relative) {
    Path place = root;
    for (auto& part : relative) {
        if (files::kind_of(place) != files::Kind::folder) return std::nullopt;
        place /= name_in(place, part);
    }
    return place;
}

// A missing list is a normal start with no items. Anything else that cannot be read as a list is
// an error, since treating it as empty would lose track of originals already replaced.
Result<Originals> Originals::read(const Path& folder, const Rules& rules) {
    Originals originals(folder, rules);
    const Path path = folder / rules.file.name;
    if (files::kind_of(path) == files::Kind::missing) return originals;
    if (files::is_link(folder) || files::kind_of(path) != files::Kind::file) return fail(rules.unreadable_list);
    auto list = rules.read(path, rules.file.limit);
    if (!list) return fail(rules.unreadable_list);
    // Tells what was found on disk; save() does not set it, so is_there() stays false for a list
    // first written through this object.
    originals.has_list = true;
    originals.game = std::move(list->game_id);
    originals.scan_root = std::move(list->scan_root);
    originals.source = std::move(list->source);
    originals.created_at = list->created_at;
    originals.items = std::move(list->items);
    return originals;
}

// Links are refused at both levels before any folder is made, so that backups are not created
// through one.
Result<Originals> Originals::begin(const Path& folder, const Rules& rules) {
    if (files::is_link(folder.parent_path()) || files::is_link(folder))
        return fail("Backup directory contains an unsafe symbolic link.");
    if (files::make_folders(folder)) return fail(rules.no_folder);
    return read(folder, rules);
}

// The pointer leads into `items` and holds until an item is added or erased. Changes made through
// it reach the disk with the next save().
ReplacedFile* Originals::find(std::string_view path) {
    const auto found = std::ranges::find_if(items, [&](const ReplacedFile& item) {
        return same_ignoring_ascii_case(item.relative_path, path);
    });
    return found == items.end() ? nullptr : &*found;
}

bool Originals::has_any_of(const Originals& other) {
    return std::ranges::any_of(other.items, [&](const ReplacedFile& item) { return find(item.relative_path); });
}

// The time is set at the first save and kept by later ones, so it tells when the list began.
Result<> Originals::save() {
    if (!created_at) created_at = now_unix_ms();
    return rules->write(folder / rules->file.name, rules->file.limit, {game, scan_root, source, created_at, items});
}

// What is in the game and has no backup: one was not made yet, or a way back that was broken off had removed it.
Result<> Originals::drop_returned(const Path& root, const GoOn& go_on) {
    // Shrinks the list in memory only. put_in() writes the result with its save(); give_back()
    // leaves the file as it was.
    for (auto item = items.begin(); item != items.end();) {
        bool is_back = false;
        if (item->existed_before && item->backup_file && files::kind_of(backup(*item)) == files::Kind::missing) {
            const auto relative = safe_relative_path(item->relative_path);
            const auto place = relative ? find_place(root, *relative) : std::nullopt;
            // A missing backup alone does not drop the entry: the file in the game must have the
            // original's digest. If it differs, the entry stays, and the checks that follow refuse
            // because of the missing backup.
            is_back = place && item->original_sha256 && files::sha256_file(*place, go_on) == *item->original_sha256;
            TRY(go_on(0));
        }
        item = is_back ? items.erase(item) : std::next(item);
    }
    return {};
}

// Runs before put_in() changes anything, so a damaged backup is noticed while the game is still as
// it was.
Result<> Originals::check_backups(const Path& root, const GoOn& go_on) {
    TRY(drop_returned(root, go_on));
    for (const ReplacedFile& item : items) {
        if (!item.existed_before) continue;
        // An entry without a backup name makes backup() answer the folder itself, which is no file
        // and is refused here.
        if (files::kind_of(backup(item)) != files::Kind::file) return fail(rules->backup_missing);
        const auto sha256 = files::sha256_file(backup(item), go_on);
        TRY(go_on(0));
        if (!sha256) return fail(rules->backup_missing);
        // A missing recorded digest compares as unequal, so such an entry is refused as well.
        if (*sha256 != item.original_sha256) return fail(rules->backup_changed);
    }
    return {};
}

// After an update of the game another file may come at this position: no backup takes the place of an earlier one.
std::string Originals::free_name(const Next& next) const {
    // Counts up from the position until a name is unused: position 3 and "NVNGX.dll" give
    // "orig_003_nvngx.dll", or "orig_004_nvngx.dll" if that exists. of_tuning is the largest
    // size_t, so after "tuning" the count wraps round to "000".
    for (std::size_t number = next.position;; ++number) {
        const std::string slot = number == of_tuning ? "tuning" : fmt::format("{:03}", number);
        std::string name = fmt::format("{}{}_{}", rules->prefix, slot, ascii_lower(next.place.filename().native()));
        if (files::kind_of(folder / name) == files::Kind::missing) return name;
    }
}

// The list comes first. What is listed without a backup is untouched in the game.
Result<> Originals::keep(const Next& next, const GoOn& go_on) {
    // An entry from an earlier round stands for the true original. Backing up again would store a
    // file of ours as if it were the game's.
    if (find(next.relative_path)) return {};
    // Until put_in() has copied the new file, this is the digest of what lies there, if the caller
    // knows it, and otherwise of what is to come.
    ReplacedFile item{.relative_path = next.relative_path, .existed_before = false,
                      .installed_sha256 = next.present_sha256.value_or(next.sha256)};
    // Without a plain file there is nothing to back up; the entry makes give_back() remove what is
    // put here.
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
    // Saved before the copy starts. If work breaks off between the two, the entry has no backup
    // but the game still has its original, which drop_returned() recognises.
    items.push_back(std::move(item));
    TRY(save());
    // Must match the digest taken above, so a file that changes between reading and copying is not
    // accepted as the backup.
    auto kept = copy_to_place({next.place, backup, pending}, *sha256, rules->keeping, go_on);
    // The result of this save is ignored: an entry that stays in the file is the case of a listing
    // without a backup.
    if (!kept) items.pop_back(), (void)save();
    return kept;
}

// Two passes over the files: the first fails, if it fails, with the game untouched; from the
// second on there is a backup for each file that existed.
Result<> Originals::put_in(const Path& root, const std::vector<Next>& files, const GoOn& go_on) {
    TRY(check_backups(root, go_on));
    if (platform::find_program_in({root})) return fail(rules->placing.rename);
    for (const Next& next : files) TRY(keep(next, go_on));
    for (const Next& next : files) {
        // An unknown present digest counts as different, so the file is copied.
        if (next.present_sha256 != next.sha256)
            TRY(copy_to_place({next.from, next.place, rules->suffix}, next.sha256, rules->placing, go_on));
        // Not null, since keep() has listed each of these paths or found it listed.
        find(next.relative_path)->installed_sha256 = next.sha256;
    }
    // Records the new digests. If copying broke off before this, the saved list still names the
    // originals and their backups, which is what give_back() needs.
    return save();
}

// Where it goes, when nothing speaks against it.
Result<Path> Originals::find_return(const ReplacedFile& item, const Path& root, const GoOn& go_on) const {
    const auto relative = safe_relative_path(item.relative_path);
    if (!relative || relative->empty()) return fail(rules->bad_path);
    const auto place = find_place(root, *relative);
    if (place && files::is_link(*place)) return fail(rules->linked);
    // For a file that the game lacked, a vanished folder is no obstacle. The empty path tells
    // give_back() to skip it.
    if (!item.existed_before) return place.value_or(Path());
    if (!item.backup_file) return fail("Missing backup file reference in rollback manifest.");
    // The name comes from the list and is joined to the backup folder, so it must be a bare file
    // name: "orig_000_a.dll" passes, "../a.dll" does not.
    if (item.backup_file->find_first_of("/\\") != std::string::npos || item.backup_file->contains(".."))
        return fail(rules->bad_backup);
    const Path kept = backup(item);
    if (files::kind_of(kept) != files::Kind::file) return fail(rules->missing_original);
    const auto sha256 = files::sha256_file(kept, go_on);
    TRY(go_on(0));
    std::error_code failure;
    // If the size cannot be read, file_size() answers the largest value, which does not match the
    // recorded size and so refuses too.
    if (!sha256 || *sha256 != item.original_sha256 || std::filesystem::file_size(kept, failure) != item.original_bytes)
        return fail(rules->changed_original);
    if (!place) return fail(rules->no_place);
    return *place;
}

Result<> Originals::give_back(const Path& root, const GoOn& go_on) {
    TRY(drop_returned(root, go_on));
    std::vector<Path> places;
    // Gathers a place for each item before anything changes; one refusal ends the whole return.
    // `places` runs parallel to `items`, so neither may change its order below.
    for (const ReplacedFile& item : items) places.push_back(TRY(find_return(item, root, go_on)));
    if (platform::find_program_in({root})) return fail(rules->returning.rename);
    for (std::size_t i = 0; i < items.size(); ++i) {
        const auto& [item, place] = std::tie(items[i], places[i]);
        if (place.empty()) continue;                          // its folder is gone, and with it what we put there
        for (auto suffix : {upgrade_suffix, pack_suffix, rules->return_suffix}) {              // what a kill left
            const Path staged = Path(place) += suffix;
            if (files::kind_of(staged) == files::Kind::file) (void)files::remove(staged);
        }
        if (!item.existed_before) {
            // A file that is already gone is fine, which lets a second run pass over what the
            // first one removed.
            if (files::kind_of(place) == files::Kind::file && files::remove(place))
                return fail("Injected proxy DLL is still locked by the game. Close the game first and retry.");
        } else if (files::sha256_file(place, go_on) != *item.original_sha256) {
            // Reached only when the digest differs, so a repeated run copies just the originals
            // that are not back yet.
            TRY(copy_to_place({backup(item), place, rules->return_suffix}, *item.original_sha256, rules->returning,
                              go_on));
        }                                                     // else nobody needs to write in its folder
    }
    // List and backups are still there, so this can be repeated until forget() is called.
    return {};
}

void Originals::forget() {
    // Backups go before the list. If that is broken off, the remaining list has entries without
    // backups whose originals are in the game, and drop_returned() clears those.
    for (const ReplacedFile& item : items)
        if (item.existed_before && files::kind_of(backup(item)) == files::Kind::file) (void)files::remove(backup(item));
    std::error_code failure;
    for (std::filesystem::directory_iterator entry(folder, failure), end; !failure && entry != end;
         entry.increment(failure)) {
        const std::string name = entry->path().filename();    // the list, or a copy that was broken off
        // Matches the list's name with anything behind it, and names such as
        // "orig_000_a.dll.pending".
        const bool is_ours =
            name.starts_with(rules->file.name) || (name.starts_with(rules->prefix) && name.ends_with(pending));
        if (is_ours && files::kind_of(entry->path()) == files::Kind::file) (void)files::remove(entry->path());
    }
    (void)files::remove(folder);                              // unless the other list is there
}

}
