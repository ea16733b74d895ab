/*
 * Carries out the commands that import, verify, uninstall, roll back and open games and manage
 * their shortcuts. Functions that get a `Core` work on it directly, while those that get the
 * `Store` take the lock themselves. Slow work such as dialogs, hashing and deleting is done with
 * the lock released, on an entry that was shared beforehand. Whatever changes the library
 * afterwards locks again and repeats its checks, because the state may have moved on. The table at
 * the end ties each function to its command name and argument names.
 */
#include "base/clock.h"
#include "base/text.h"
#include "catalogue/games.h"
#include "downloads/user_files.h"
#include "engines/openttd/music.h"
#include "enhancer/settings.h"
#include "files/installed_files.h"
#include "files/known_paths.h"
#include "library/entry_view.h"
#include "library/installation.h"
#include "library/launch_target.h"
#include "library/shortcuts.h"
#include "manage/known_games.h"
#include "preferences/games.h"
#include "storage/busy.h"
#include "storage/go_live.h"
#include "storage/needs.h"
#include "storage/state.h"
#include "storage/unfinished.h"
#include <fmt/format.h>

namespace manage {
namespace {

using namespace library;
using std::optional, std::string;
using storage::ensure_game_not_busy;

// Starts at the clock and counts up past ids that are taken: if custom-1000 exists, custom-1001 is
// tried. The id is not reserved, so the caller must hold the lock until the game is stored under
// it.
string fresh_custom_id(const State& library) {
    for (std::uint64_t number = now_unix_ms();; ++number)
        if (string id = fmt::format("custom-{}", number); !library.find(id)) return id;
}

// The title under which a known game is imported, and where its program lies so far.
struct Known { string title; optional<Path> folder; };
// The catalogue's title wins over the one in the library. The folder is there only if the library
// has the game already, and serves as the starting place of the file dialog.
Result<Known> known_game(const Core& core, const string& id) {
    TRY(ensure_game_not_busy(core, id));
    const Entry* entry = core.library->find(id);
    const auto folder = entry ? optional(entry->now.executable.parent_path()) : std::nullopt;
    if (const auto* game = catalogue::find_game(id)) return Known{game->title, folder};
    if (entry) return Known{entry->title, folder};
    return fail("Unknown game.");
}

Result<optional<EntryView>> import_game(shell::Shell& shell, Store& store, optional<string> id,
                                        optional<string> given_title,
                                        optional<bool> with_sharper_picture) {
    // With an id, the given title is ignored. The busy check inside `known_game` comes before the
    // dialog, so the player does not choose a file in vain. The lock is not kept while the dialog
    // is open.
    const auto [title, folder] = id ? TRY(known_game(*TRY(store.lock()), *id))
                                    : Known{TRY(check_text(given_title.value_or(""), 120)), {}};
    if (title.empty()) return fail("Give your game a title.");
    const auto program = TRY(shell.pick({.title = "Choose the executable for " + title,
                                         .filters = {{"Windows executable", {"exe"}}},
                                         .folder = folder,
                                         .not_local = "Choose a local executable."}));
    // Closing the dialog is no error: the command succeeds without an entry.
    if (!program) return std::nullopt;

    auto checked = TRY(files::validate_windows_executable(*program));        // reads all of it
    auto core = TRY(store.lock());
    if (!id) id = fresh_custom_id(*core->library);
    // Asked a second time, as the game may have become busy while the dialog was open and the file
    // was being read.
    TRY(ensure_game_not_busy(*core, *id));
    TRY(import_executable(*core->library, *id, title, std::move(checked)));
    // Failing to turn this on does not undo the import, so its result is dropped.
    if (with_sharper_picture.value_or(false)) (void)enhancer::set_auto_upscale(*core, *id, true);
    return library_entry_view(*core->library->find(*id));
}

// For imported games, where one program with its recorded digest is all there is to compare. A
// program that is there but invalid or different counts as changed. If even its existence cannot
// be determined, `exists` gives false and it counts as missing.
files::IntegrityResult verify_program(const Entry& entry) {
    const auto program = files::validate_windows_executable(entry.now.executable);
    if (program && program->sha256 == entry.now.sha256) return {.checked = 1, .healthy = 1};
    files::IntegrityResult result{.checked = 1};
    files::Failure unreadable;
    const bool is_there = std::filesystem::exists(entry.now.executable, unreadable);
    (is_there ? result.changed : result.missing) = {"Selected executable"};
    return result;
}

Result<files::IntegrityResult> verify_game(Store& store, std::stop_token stop, string game) {
    auto core = TRY(store.lock());
    TRY(ensure_game_not_busy(*core, game));
    // Shared rather than found, because the entry is still read after the lock is gone.
    const auto entry = core->library->share(game);
    if (!entry) return fail("Add this game first.");
    // The comma releases the lock first; only then is the whole program read.
    if (!entry->now.managed) return core.release(), verify_program(*entry);
    const InstalledVersion& installed = entry->now.managed->current;
    // Only success matters here: an installation folder that cannot be resolved ends the command
    // before any file is compared. It needs the storage locations, so it comes before the release.
    TRY(resolve_installation_root(core->storage->locations, game, installed));
    core.release();
    return verify_owned_files(installed.root, installed.files, files::until(stop));
}

// By a repair: what was changed and is neither a save nor a setting, for those stay the player's.
Result<std::vector<string>> files_to_replace(Store& store, std::stop_token stop, string game) {
    auto changed = TRY(verify_game(store, std::move(stop), std::move(game))).changed;
    std::erase_if(changed, downloads::is_settings_file);
    return changed;
}

// Refers to a version inside an entry, so that entry must outlive it.
struct Installed { const InstalledVersion& version; Path library; };

// Every version on disk, with the library folder that holds it.
Result<std::vector<Installed>> locate_versions(const Core& core, const Entry& entry) {
    // One version that cannot be located fails the whole call, so callers never go on with just
    // some of them.
    std::vector<Installed> found;
    for (auto* version : recorded_versions(entry))
        found.push_back({*version, TRY(resolve_installation_root(core.storage->locations, entry.game_id, *version))});
    return found;
}

// Of what the packages brought, the files that stayed because the player had changed them: also when their game wrote
// them anew in another spelling.
Entry with_kept_files(Entry entry) {
    // Works on its own copy of the entry, which must be a managed one. A file leaves the list only
    // if the scan did not find it under any spelling and its recorded path is missing too. Should
    // the scan fail, the second test decides alone.
    const auto drop_removed = [](InstalledVersion& version) {
        files::KnownPaths there;
        if (const auto found = files::scan_installed_files(version.root, files::always, files::Names::any))
            for (const files::InstalledFile& file : found->files) there.add(file.path);
        std::erase_if(version.files, [&](const files::OwnedFile& file) {
            return !there.find(file.path) && files::kind_of(version.root / file.path) == files::Kind::missing;
        });
    };
    drop_removed(entry.now.managed->current);
    for (InstalledVersion& version : entry.now.managed->previous) drop_removed(version);
    return entry;
}

// The game leaves the library last: until then it can be uninstalled again, however often that is broken off.
Result<string> uninstall_game(Store& store, std::stop_token stop, string game) {
    auto core = TRY(storage::lock_after_brief_work(store, game, stop));
    TRY(ensure_game_not_busy(*core, game));
    const auto entry = core->library->share(game);
    if (!entry) return fail("Game not installed.");
    if (!entry->now.managed)
        return fail("Imported files are managed outside Tolvu. Remove the library shortcut instead.");
    // All versions are located before the first file is deleted, so a folder that is out of reach
    // stops the command while everything is still in place.
    const auto installed = TRY(locate_versions(*core, *entry));
    std::vector<Installed> leaving;
    storage::Leftovers shared;                                // with another game: they go once that needs them no more
    // A version goes to `shared` only if another game needs all of its files; any other need still
    // lets it be removed.
    for (const Installed& one : installed)
        if (storage::who_needs(*core, one.version.root, game) != storage::Need::all_files) leaving.push_back(one);
        else shared[one.version.root] = storage::given_up(one.version);
    // Made while the lock is still held, so no other command can begin with this game between the
    // release and the deletion.
    storage::BusyGame operation(store, *core, game);
    core.release();

    files::Removal total;
    // Counts add up over the versions: 40 removed and 1 kept, then 10 and 2, are reported as 50
    // and 3. A failure leaves the loop and the function with the entry still in the library.
    for (auto& [version, library] : leaving) {
        const auto own = engines::openttd::own_files(game, version);
        const auto done = TRY(remove_unchanged_owned_files(version.root, own, library, files::until(stop)));
        total.removed += done.removed;
        total.kept += done.kept;
    }
    if (!shared.empty()) (void)storage::Unfinished::list(store, shared);
    // Scans the folders, so it is done before the lock is taken again.
    Entry left = with_kept_files(*entry);
    auto again = TRY(store.lock());
    TRY(locate_versions(*again, *entry));                     // on a disk that has gone meanwhile, all seems removed
    // Remembering comes before releasing: if it fails, the library still has the game and its
    // files stay on record.
    TRY(remember_uninstalled_game(*again->library, std::move(left)));
    TRY(release_managed_installation(*again->library, game));
    drop_shortcuts(again->data_folder, game);
    return fmt::format("Removed {} unchanged engine files. Preserved saves, unknown files and {} changed engine files "
                       "in the game folders.{}",
                       total.removed, total.kept,
                       !shared.empty() ? " Files that another game uses stay too." : "");
}

// Its files stay, also those that the launcher installed: the next install needs them.
Result<> take_out(Core& core, string game) {
    // Remembered while the entry still exists, as the removal takes it away. An entry without an
    // installation is removed without being remembered.
    TRY(ensure_game_not_busy(core, game));
    if (const Entry* entry = core.library->find(game); entry && installation(*entry))
        TRY(remember_uninstalled_game(*core.library, *entry));
    TRY(remove_game(*core.library, game));
    drop_shortcuts(core.data_folder, game);
    return {};
}

Result<> roll_back(Store& store, string game) {
    auto core = TRY(storage::lock_after_brief_work(store, game));
    TRY(ensure_game_not_busy(*core, game));
    const auto entry = core->library->share(game);
    // Null when the game is absent, not managed or has no version to return to. That is not
    // reported here; the steps below look at the library anew.
    const auto* earlier = entry && entry->now.managed ? version_to_go_back_to(*entry->now.managed) : nullptr;
    core.release();
    // Nothing depends on the outcome, so it is dropped.
    if (earlier) (void)files::validate_windows_executable(earlier->executable);  // large ones take a while to read

    // Looks the entry up again instead of using the one above, which may be out of date since the
    // lock was released.
    const auto check = [&](Core& core) -> Result<> {
        TRY(ensure_game_not_busy(core, game));
        const Entry* now = core.library->find(game);
        if (now && now->now.managed) TRY(locate_versions(core, *now));           // else there is nothing to go back to
        return {};
    };
    // Both functions refer to `game` and are handed the core, so they hold no lock of their own.
    return storage::go_live(store, game, {.check = check, .record = [&](Core& core) {
        return rollback_game(*core.library, game);
    }});
}

Result<> open_folder(shell::Shell& shell, Store& store, optional<string> game) {
    auto core = TRY(store.lock());
    const Entry* entry = game ? core->library->find(*game) : nullptr;
    if (game && !entry) return fail("Add this game first.");
    // A bare "game.exe" has no parent path, and the empty path must not be taken for a folder.
    if (entry && !entry->now.executable.has_parent_path()) return fail("Invalid executable path.");
    // Without a game, the launcher's own data folder is opened.
    const Path asked = entry ? entry->now.executable.parent_path() : core->data_folder;
    const Path folder = TRY(files::validate_local_folder(asked));
    core.release();
    if (!shell.open(folder)) return fail("Could not open the folder.");
    return {};
}

// The changes that need no more than a game with which nobody works.
template <auto change, class... A> Result<> when_idle(Core& core, string game, A... how) {
    // The change is a template argument, so each use in the table is a function of its own: with
    // `select_setup_target` and `bool` it takes a game and that one flag. Check and change work on
    // the same core, with nothing in between.
    TRY(ensure_game_not_busy(core, game));
    return change(*core.library, game, std::move(how)...);
}

Result<ShortcutStatuses> library_shortcut_status(Core& core, string game) {
    // Being in the library is not required: a game known only from the catalogue passes, and
    // without records both its shortcuts are absent.
    TRY(ensure_known_game(core, game));
    return shortcut_statuses(core.data_folder, game);
}

Result<> make_shortcut(Store& store, const string& game, ShortcutLocation location) {
    // The temporary file lies in the shortcut folder itself, so it can be renamed into place
    // without crossing file systems. Being declared before `core`, it is destroyed only after the
    // lock is given back.
    const auto unfinished = storage::Scratch::reserve(store, TRY(shortcut_folder(location)), ".tmp");
    if (!unfinished) return fail("Could not write to that Windows shortcut folder.");
    auto core = TRY(store.lock());
    const Entry* entry = core->library->find(game);
    if (!entry) return fail(add_or_install_first);
    const auto artwork = game_preferences(core->preferences->document(), game).artwork;
    // A title that the player gave the game wins over that of the entry.
    return create_shortcut(core->data_folder, game, artwork && artwork->title ? *artwork->title : entry->title,
                           location, unfinished->path);
}

Result<> change_library_shortcut(Store& store, string game, ShortcutLocation location, ShortcutAction action) {
    auto core = TRY(store.lock());
    TRY(ensure_known_game(*core, game));
    // Removing and forgetting differ only in the last argument: forgetting leaves the file alone.
    // Both also work for a known game that has left the library, which creating does not.
    if (action != ShortcutAction::create)
        return remove_shortcut(core->data_folder, game, location, action == ShortcutAction::remove);
    if (!core->library->find(game)) return fail(add_or_install_first);
    // `make_shortcut` takes the lock itself, so it must be free here. It looks the game up again,
    // since that may have gone in between.
    core.release();
    return make_shortcut(store, game, location);
}

using namespace commands;
constexpr const char* manage_shortcuts = "Open the main Tolvu library to manage shortcuts.";

// The names after the kind of run belong to the function's own parameters in order, without the
// shell, store, core or stop token: "gameId", "location" and "action" fill `game`, `location` and
// `action`. Reordering either side alone would mix them up.
constexpr Command rows[] = {
    command<files_to_replace>("files_to_replace", Run::task, "gameId")
        .in_chat().when_interrupted("Verification stopped unexpectedly."),
    command<import_game>("import_executable", Run::task, "gameId", "title", "autoEnableRtx").in_chat(),
    command<open_folder>("open_folder", Run::task, "gameId").in_chat(),
    command<take_out>("remove_game", Run::at_once, "gameId").in_chat(),
    command<roll_back>("rollback_game", Run::task, "gameId").in_chat(),
    command<when_idle<save_launch_options, string, string>>("save_launch_options", Run::at_once, "gameId", "arguments",
                                                            "version").in_chat(),
    command<when_idle<select_setup_target, bool>>("select_setup_target", Run::at_once, "gameId", "wizard")
        .only("main", "Select the game or wizard in your library."),
    command<uninstall_game>("uninstall_game", Run::task, "gameId").in_chat(),
    command<verify_game>("verify_game", Run::task, "gameId")
        .in_chat().when_interrupted("Verification stopped unexpectedly."),
    command<library_shortcut_status>("library_shortcut_status", Run::task, "gameId")
        .only("main", manage_shortcuts).when_interrupted("The shortcut check was interrupted."),
    command<change_library_shortcut>("change_library_shortcut", Run::task, "gameId", "location", "action")
        .only("main", manage_shortcuts).when_interrupted("The shortcut action was interrupted."),
};

}
}

// A const object at namespace scope is otherwise visible in its own source file only; this
// declaration gives it external linkage.
extern const std::span<const commands::Command> library_commands;
constinit const std::span<const commands::Command> library_commands = manage::rows;
