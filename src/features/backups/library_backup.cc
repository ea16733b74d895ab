/*
 * Writes the library and the preferences into one JSON file, and merges such a file into what this
 * computer has. Export gathers everything under the store's lock and lets go of it before writing.
 * Import validates the file, looks at the programs without the lock, then locks again and adds
 * what is new. The library's entries must be added before the preferences are merged, because the
 * merge asks the library which games exist here.
 */
#include "backups/library_backup.h"
#include "account/session.h"
#include "base/text.h"
#include "catalogue/games.h"
#include "downloads/queue.h"
#include "launch/state.h"
#include "library/document.h"
#include "platform/runner.h"
#include "preferences/collections.h"
#include "preferences/discovery.h"
#include "preferences/document.h"
#include "preferences/validation.h"
#include "store/state_files.h"
#include <algorithm>
#include <fmt/format.h>

namespace backups {

constinit const json::Record LibraryBackup::table = {"Backup", json::lenient, {
    json::required("version", &LibraryBackup::version),
    json::required("entries", &LibraryBackup::entries),
    json::required("preferences", &LibraryBackup::preferences)}};

namespace {

using library::Document, library::Entry;
using preferences::GamePreferences, preferences::PreferencesDocument;

// Pictures lie in files of this computer; the title that the player gave travels.
void strip_local_artwork(GamePreferences& game) {
    game.cover.reset();
    if (!game.artwork) return;
    // The title is moved out of the old record before the new one replaces it, and the other
    // fields fall back to their defaults. If there was no title, nothing worth keeping is left and
    // the whole record goes.
    game.artwork = preferences::GameArtwork{.title = std::move(game.artwork->title)};
    if (!game.artwork->title) game.artwork.reset();
}

// import_backup asks this under both of its locks, since a game or a download may start while the
// programs are examined in between.
Result<> ensure_nothing_runs(const Core& core) {
    if (!core.launch->games.empty() ||
        std::ranges::any_of(core.downloads->jobs(), downloads::goes_on, &downloads::Job::status))
        return fail("Close tracked games and pause downloads before merging a backup.");
    return {};
}

// All that travels: the program, and how it is started. What an entry has besides means something on its computer only.
Entry portable(const Entry& stored) {
    // Fields that aren't named here get their defaults, so a new field of an entry travels only
    // once it is added to this list.
    return {.game_id = stored.game_id,
            .title = stored.title,
            .added_at = stored.added_at,
            .custom = stored.custom,
            .now = {.executable = stored.now.executable,
                    .sha256 = stored.now.sha256,
                    .arguments = stored.now.arguments,
                    .working_directory = stored.now.working_directory,
                    .version_label = stored.now.version_label},
            .relocated_roots = stored.relocated_roots};
}

using Entries = std::vector<std::shared_ptr<const Entry>>;

// Takes the entries whose programs are here as they were, up to the first that no backup has.
Result<> verify_entries(const Entries& stored, const Document& library, std::stop_token stop, Entries& verified) {
    // A malformed entry ends the loop with an error, while one whose program is absent or
    // different is just passed over. What was verified before the error stays in `verified`: if
    // the third of five is malformed, the first two may still join and the last two are never
    // looked at.
    for (auto& entry : stored) {
        if (stop.stop_requested()) return fail("The action was interrupted. Please try again.");
        // A game that the library already has is skipped before its entry is examined, so even a
        // malformed entry for it causes no error.
        if (entry && library.entries.contains(entry->game_id)) continue;
        if (!entry || !is_game_id(entry->game_id) || !library::are_launch_arguments(entry->now.arguments) ||
            TRY(check_text(entry->title, 120)).empty())
            return fail("Invalid backup entry.");
        const auto program = files::validate_windows_executable(entry->now.executable);
        // The digest must be that of the file which lies at this path now; another version of the
        // program doesn't count as the same.
        if (!program || program->sha256 != entry->now.sha256) continue;
        // The backup may be somebody else's, and its arguments come along.
        if (platform::belongs_to_system(program->path)) continue;
        // Unlike an absent program, an unusable working folder ends the loop.
        if (entry->now.working_directory) TRY(files::validate_local_folder(*entry->now.working_directory));
        // Import takes over the portable fields alone, even when the file holds the entries in
        // full.
        Entry joining = portable(*entry);
        // These two marks record that the arguments and folders came out of a backup rather than
        // from the player here.
        joining.now.merged_arguments = !joining.now.arguments.empty();
        joining.now.merged_folders = joining.now.working_directory || !joining.relocated_roots.empty();
        // Worked out from this computer's catalogue; what the backup says about it is ignored.
        joining.custom = !catalogue::find_game(joining.game_id);
        verified.push_back(std::make_shared<const Entry>(std::move(joining)));
    }
    return {};
}

void merge(PreferencesDocument& document, const PreferencesDocument& backup, const Document& library) {
    // Records are taken only for games that the catalogue or the library knows, and only where
    // none is there yet, so existing notes and settings are never overwritten.
    const auto is_new = [&](const std::string& game, auto& records) {
        return (catalogue::find_game(game) || library.entries.contains(game)) && !records.contains(game);
    };
    // A collection counts as present when either its id or its name matches, so `Racing` doesn't
    // join beside `racing`. Beyond 40 the rest is left out without an error: with 39 here and
    // three new ones, only the first joins.
    for (auto& collection : backup.collections) {
        const bool is_there = std::ranges::any_of(document.collections, [&](auto& other) {
            return other.id == collection.id || lower_case(other.name) == lower_case(collection.name);
        });
        if (!is_there && document.collections.size() < 40) document.collections.push_back(collection);
    }
    // The order here is kept and new games go to the end: `a, b` merged with `b, c` gives `a, b,
    // c`.
    for (auto& game : backup.wishlist_order)
        if (std::ranges::find(document.wishlist_order, game) == document.wishlist_order.end())
            document.wishlist_order.push_back(game);
    for (auto& [id, stored] : backup.games) {
        if (!is_new(id, document.games)) continue;
        GamePreferences& game = document.games[id] = stored;
        // Done on import too, because the file may still name pictures of another computer.
        strip_local_artwork(game);
        // Needs the collections to be merged already. A game loses its place in those that were
        // left out above, so that it never refers to a collection that isn't in the document.
        std::erase_if(game.collections, [&](auto& collection) { return !find_collection(document, collection); });
    }
    for (auto& [id, activity] : backup.activity)
        if (is_new(id, document.activity)) document.activity[id] = activity;
}

const std::vector<shell::Filter> filters = {{"Library backup", {"json"}}};

}

Result<bool> export_backup(shell::Shell& shell, Store& store) {
    const auto& [name, limit] = store::library_backup;
    const auto path = TRY(shell.pick({.kind = shell::FileDialog::Kind::save_file,
                                      .title = "Export local library backup",
                                      .filters = filters,
                                      .file_name = std::string(name)}));
    if (!path) return false;

    // Taken only after the dialog has closed, so that the store isn't blocked while the player
    // chooses.
    auto core = TRY(store.lock());
    LibraryBackup backup{.preferences = preferences_for_account(*core->preferences->stored,
                                                         TRY(account::discovery_account_key(*core)))};
    // Only the pointers are copied. The entries are shared and const, so they can still be read
    // after the lock is released, but must be replaced rather than changed.
    for (auto& [id, entry] : core->library->stored->entries) backup.entries.push_back(entry);
    core.release();

    // Changes the backup's own copy; the pictures in the stored preferences stay.
    for (auto& [id, game] : backup.preferences.games) strip_local_artwork(game);
    // The lists of installed files may fill it, and nobody reads them there.
    if (const auto text = json::write(backup, json::Layout::indented); text && text->size() > limit)
        for (auto& entry : backup.entries) entry = std::make_shared<const Entry>(portable(*entry));
    TRY(store::write_state_file(*path, backup, limit));
    return true;
}

Result<std::string> import_backup(shell::Shell& shell, Store& store, std::stop_token stop) {
    const auto path = TRY(shell.pick({.title = "Merge a local library backup", .filters = filters}));
    if (!path) return "Backup import cancelled.";
    auto read = store::read_state_file<LibraryBackup>(*path, store::library_backup.limit);
    if (!read) return fail(std::move(read.error().text), "no_backup");
    LibraryBackup& backup = *read;
    if (backup.version != 1 || backup.entries.size() > 500) return fail("Unsupported library backup.");
    // Cleared before the validation, so nothing in it can make the import fail.
    backup.preferences.discovery = {};                        // stays behind
    TRY(validate_preferences(backup.preferences));

    auto core = TRY(store.lock());
    TRY(ensure_nothing_runs(*core));
    // Keeps this state of the library alive for reading after the lock is released.
    const auto library = core->library->stored.share();
    core.release();                                           // looking at the programs takes its time
    Entries verified;
    // Held back instead of returned at once, so that the entries verified before the problem can
    // still be added.
    const auto problem = verify_entries(backup.entries, *library, stop, verified);

    // The library may have changed in the meantime, so the entries are added to the current one
    // and not to the shared state from before.
    auto again = TRY(store.lock());
    TRY(ensure_nothing_runs(*again));
    const std::size_t merged = TRY(add_library_entries(*again->library, verified));
    // From here a problem stops the import: the verified entries stay added, but no preferences
    // are merged.
    TRY(problem);
    // Reads the library after the entries have joined, so a custom game that came just now brings
    // its preferences along.
    TRY(again->preferences->change(
        [&](PreferencesDocument& next) { merge(next, backup.preferences, *again->library->stored); }));
    // Only entries are counted: of 12 in the file with 9 added, 3 are reported as skipped,
    // whatever the reason.
    return fmt::format(
        "Merged {} verified executable shortcuts; skipped {} existing or unavailable copies. Existing settings and "
        "notes were kept. Custom artwork is not included in backups.",
        merged, backup.entries.size() - merged);
}

}
