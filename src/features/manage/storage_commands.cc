/*
 * Answers the pages' requests about where games are stored: which libraries exist, what one game
 * left on the disks, how large its versions are, and moves between libraries. The table `rows`
 * ties each command name to a handler. `game_library_storage` builds its answer in steps under one
 * `Core`, and later steps read what earlier ones put into the same `GameStorage`, so their order
 * matters. Work that waits for the player or reads many files takes the `Store` instead, and holds
 * its lock only while it uses the library's records.
 */
#include "achievements/save_search.h"
#include "catalogue/recipes.h"
#include "core/core.h"
#include "downloads/checks.h"
#include "downloads/user_files.h"
#include "files/guards.h"
#include "launch/application_profile.h"
#include "library/installation.h"
#include "manage/storage_overview.h"
#include "storage/footprint.h"
#include "storage/game_work.h"
#include "storage/move.h"
#include "storage/moved_data.h"
#include "storage/needs.h"
#include "storage/state.h"

namespace manage {
namespace {

using namespace storage;
using std::string;

// A game's last move, until the launcher ends.
struct Movement {
    // Holds "moving" while the move runs, and after that the name of the `WorkState` it ended in.
    string state;
    std::uint64_t copied = 0, total = 0;                      // bytes
    string message;                                           // how it ended
    // True only while the move runs and has not begun to finish.
    bool can_cancel = false;
    static const json::Record table;
};

constinit const json::Record Movement::table = {"MoveProgress", json::strict, {
    json::required("state", &Movement::state),
    json::required("bytesCopied", &Movement::copied),
    json::required("totalBytes", &Movement::total),
    json::required("message", &Movement::message),
    json::required("canCancel", &Movement::can_cancel)}};

struct GameStorage {
    string location;                                          // the library that has the game
    std::vector<LibraryView> locations;
    std::optional<Movement> movement;
    bool portable_backup = false;
    std::optional<string> earlier_files;                      // of the player's, which the next install takes over
    bool are_earlier_files_away = false;                      // their disk is
    bool are_earlier_files_settled = false;                   // all came back that can
    std::optional<Path> replaced_files;                       // what repairs put aside
    std::vector<Path> left_by_repairs;                        // versions that still have it, as there was no room
    std::vector<Path> left_by_moves;                          // folders with copies of the player's files
    std::vector<Path> saves_elsewhere;                        // outside the game's files, and so in no backup
    static const json::Record table;
};

constinit const json::Record GameStorage::table = {"GameStorage", json::strict, {
    json::required("location", &GameStorage::location),
    json::required("locations", &GameStorage::locations),
    json::required("movement", &GameStorage::movement),
    json::required("portableBackup", &GameStorage::portable_backup),
    json::defaulted("earlierFiles", &GameStorage::earlier_files).unless_empty(),
    json::defaulted("areEarlierFilesAway", &GameStorage::are_earlier_files_away).unless_empty(),
    json::defaulted("areEarlierFilesSettled", &GameStorage::are_earlier_files_settled).unless_empty(),
    json::defaulted("replacedFiles", &GameStorage::replaced_files).unless_empty(),
    json::defaulted("leftByRepairs", &GameStorage::left_by_repairs).unless_empty(),
    json::defaulted("leftByMoves", &GameStorage::left_by_moves).unless_empty(),
    json::defaulted("savesElsewhere", &GameStorage::saves_elsewhere).unless_empty()}};

Result<Overview> library_storage(Core& core) { return storage_overview(core); }
Result<> set_default_library_storage(Core& core, string id) {
    return set_default_location(core.storage->locations, id);
}

// The dialog comes before the lock, so the library is not held while the player looks for a
// folder. Closing the dialog without a choice counts as success and changes nothing.
Result<> choose_library_storage(shell::Shell& shell, Store& store) {
    const auto chosen = TRY(shell.pick({.kind = shell::FileDialog::Kind::open_folder,
                                        .title = "Choose a location for a Tolvu Library folder",
                                        .not_local = "Choose a local folder."}));
    if (!chosen) return {};
    auto core = TRY(store.lock());
    TRY(add_location(core->storage->locations, *chosen, &*core->library));
    // Runs only when the location was added, as a failure above returns first.
    follow_moved_libraries(*core);
    return {};
}

Result<std::vector<WorkStatus>> game_work(Core& core) { return list_game_work(core); }

// Gives nothing when no move of this game is on record, which pages must tell apart from a move
// that ended. A running move with `finishing` set gives state "moving" and `can_cancel` false.
std::optional<Movement> last_move(const Core& core, std::string_view game) {
    const WorkProgress* move = find_work(core, WorkKind::move, game);
    if (!move) return std::nullopt;
    const bool is_moving = move->state == WorkState::running;
    // The state's number is the index into the names, so the names must stay in the order of the
    // enum's values. This is looked up for a running move too, but not used then.
    const auto ended = json::names<WorkState>[std::size_t(move->state)].text;
    return Movement{is_moving ? "moving" : string(ended), move->done, move->total, move->message,
                    is_moving && !move->finishing};
}

// What did not come along when the game was installed again: its disk was away, or it could not be copied.
void add_earlier_files(const Core& core, const string& game, GameStorage& storage) {
    // A game with no record of an uninstall has nothing to add, and the fields keep their
    // defaults.
    const auto left = library::uninstalled_game(*core.library, game);
    if (!left) return;
    // Only the first version that still matters is told of, as the loop returns there. Versions
    // whose disk is present but whose folder is gone are passed over.
    for (auto* version : library::left_by_uninstalls(*left)) {
        // Set anew for each version. If the loop ends without a match, the last value was false,
        // so `are_earlier_files_away` is never true without `earlier_files`.
        storage.are_earlier_files_away = !resolve_installation_root(core.storage->locations, game, *version);
        // A folder on an absent disk cannot be looked at, so its kind is asked only when the root
        // resolves. An absent one is still reported, with its recorded path.
        if (!storage.are_earlier_files_away && files::kind_of(version->root) != files::Kind::folder) continue;
        storage.earlier_files = version->root.native();
        storage.are_earlier_files_settled = left->settled.contains(version->root);
        return;
    }
}

// A later install may have had room for it.
std::vector<Path> left_by_repairs(const library::Entry& entry, const Path& replaced, const GameStorage& storage) {
    std::vector<Path> left;
    // Leaves out the folder that `earlier_files` already names, so the player is not told of it
    // twice. That field must therefore be filled before this runs.
    for (const Path& root : entry.left_by_repairs) {
        const bool is_told = storage.earlier_files == root.native();
        // A root counts while its folder exists and nothing of the same last name lies in
        // `replaced`. For a root ending in `v2`, a `replaced/v2` of whatever kind takes it off the
        // list.
        if (!is_told && files::kind_of(root) == files::Kind::folder &&
            files::kind_of(replaced / root.filename()) == files::Kind::missing)
            left.push_back(root);
    }
    return left;
}

// Nobody reads these any more, and only the player can say whether they may go.
std::vector<Path> left_by_moves(const Core& core, const string& game, const std::vector<LibraryView>& libraries) {
    std::vector<Path> folders;
    for (auto& library : libraries) {
        // This is where the library would hold the game, whether or not it was ever there. The
        // installation in use must be kept out by `who_needs`, as nothing else here compares the
        // folder with it.
        const Path folder = library.path / game;
        if (library.available && files::kind_of(folder) == files::Kind::folder &&
            who_needs(core, folder) == Need::none && !has_leftovers(core, folder))
            folders.push_back(folder);
    }
    return folders;
}

// Where the game may have saves outside its installation.
std::vector<Path> saves_elsewhere(const Core& core, const library::Entry& entry, const Path& root) {
    // Starts with the save folders known for the game, then adds the launcher's own profile folder
    // if the game uses it.
    auto folders = achievements::save_folders_for_game(entry.game_id, nullptr, &entry);
    const auto* recipe = catalogue::installer_recipe(entry.game_id);
    // The managed profile counts only if the recipe has one and the arguments now in use do not
    // choose a profile themselves. With such arguments the folder under `application_profiles` is
    // not added.
    if (recipe && recipe->managed_profile && !launch::chooses_profile(*recipe->managed_profile, entry.now.arguments))
        folders.push_back(core.data_folder / application_profiles / entry.game_id);
    // Folders inside the installation belong to the game's files, so they are not "elsewhere".
    // This comes last so that it also covers the profile folder added above.
    std::erase_if(folders, [&](auto& folder) { return files::path_inside(root, folder).has_value(); });
    return folders;
}

// Needs a recorded game with an installation of its own. The location and the list of libraries
// must be found or the whole request fails, while the other parts just stay empty when there is
// nothing to tell.
Result<GameStorage> game_library_storage(Core& core, string game) {
    const auto* entry = core.library->find(game);
    if (!entry) return fail("Install this game first.");
    const auto* installed = library::installation(*entry);
    if (!installed) return fail("This game is managed outside Tolvu.");
    GameStorage storage{.location = TRY(location_of_installation(core.storage->locations, game, installed->current))};
    storage.locations = TRY(library_views(core));
    storage.movement = last_move(core, game);
    storage.portable_backup = downloads::portable_reference_job(game, installed->current).has_value();
    // Must come before `left_by_repairs`, which reads `earlier_files`.
    add_earlier_files(core, game, storage);
    // Lies beside the program, not always at the root: with the program at `root/bin/game.exe`
    // this is a folder in `root/bin`.
    const Path replaced = installed->current.executable.parent_path() / downloads::replaced_files;
    if (files::kind_of(replaced) == files::Kind::folder) storage.replaced_files = replaced;
    storage.left_by_repairs = left_by_repairs(*entry, replaced, storage);
    // Needs `storage.locations`, filled above, as the list of libraries to search.
    storage.left_by_moves = left_by_moves(core, game, storage.locations);
    storage.saves_elsewhere = saves_elsewhere(core, *entry, installed->current.root);
    return storage;
}

Result<std::vector<Footprint>> measure_game_storage(Store& store, string game, std::stop_token stop) {
    auto core = TRY(store.lock());
    // A shared entry stays alive after the lock is released, and `versions` points into it. A
    // plain pointer from `find` would not give that.
    const auto entry = core->library->share(game);
    if (!entry) return fail("Install this game first.");
    if (!library::installation(*entry)) return fail("This installation is managed outside Tolvu.");
    const auto versions = library::recorded_versions(*entry);
    // Checks all versions while the locations are still locked. One that cannot be resolved fails
    // the request before any measuring starts.
    for (auto* version : versions) TRY(resolve_installation_root(core->storage->locations, game, *version));
    // Measuring reads the disk and may take long, so others get the library meanwhile. `core` must
    // not be used below this line.
    core.release();

    std::vector<Footprint> footprints;
    for (auto* version : versions) {
        // Compares addresses, not contents, so it works only because `versions` holds pointers
        // into this same `entry`.
        const bool is_testing = entry->testing && version == &entry->testing->version;
        // Relies on the installed version coming first. For the order current, older, testing, the
        // roles are "Installed", "Previous" and "Testing". If the testing version came first, the
        // current one would be called "Previous".
        const char* role = is_testing ? "Testing" : footprints.empty() ? "Installed" : "Previous";
        footprints.push_back(TRY(measure_version(*version, role, files::until(stop))));
    }
    return footprints;
}

using commands::Command, commands::Run;
constexpr const char* elsewhere = "Open the main Tolvu library to manage storage.";

// The strings after `Run` name the arguments in the order of the handler's parameters, leaving out
// `Core`, `Store` and the like, so both must change together. `game_work` is the one command here
// that is not limited to the main window. The two tasks take the `Store` and lock it themselves.
constexpr Command rows[] = {
    commands::command<cancel_move>("cancel_library_move", Run::at_once, "gameId").only("main", elsewhere),
    commands::command<end_operation>("end_operation", Run::at_once, "name").only("main", elsewhere),
    commands::command<choose_library_storage>("choose_library_storage", Run::task).only("main", elsewhere),
    commands::command<game_library_storage>("game_library_storage", Run::at_once, "gameId").only("main", elsewhere),
    commands::command<library_storage>("library_storage", Run::at_once).only("main", elsewhere),
    commands::command<game_work>("game_work", Run::at_once).with(commands::Needs::nothing),
    commands::command<measure_game_storage>("measure_game_storage", Run::task, "gameId")
        .only("main", elsewhere)
        .when_interrupted("The storage check was interrupted."),
    commands::command<start_move>("move_library_game", Run::at_once, "gameId", "location")
        .only("main", elsewhere),
    commands::command<set_default_library_storage>("set_default_library_storage", Run::at_once, "id")
        .only("main", elsewhere),
};
}
}

// A `const` variable at namespace scope is private to its source file unless it was first declared
// `extern`. Without this line other sources could not link to the table.
extern const std::span<const commands::Command> storage_commands;
constinit const std::span<const commands::Command> storage_commands = manage::rows;
