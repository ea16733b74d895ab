/*
 * Connects the main window's storage commands to the code that carries them out: library
 * locations, moves, measurements, backups and restores. The table at the end gives each function
 * its command name, its arguments and its way to run. Those run at once get the Core or the Mover
 * directly, while tasks get the Store and take the lock themselves or through what they call, so
 * dialogs and long disk work do not hold it. A cancelled dialog is a success without a result.
 */
#include "base/text.h"
#include "core/core.h"
#include "library/installation.h"
#include "storage/backup.h"
#include "storage/footprint.h"
#include "storage/mover.h"
#include "storage/overview.h"
#include "storage/portable.h"
#include "storage/portable_archive.h"
#include "storage/state.h"

namespace storage {
namespace {

using std::string;

struct GameStorage {
    string location;                                          // the library that has the game
    std::vector<LibraryView> locations;
    std::optional<MoveProgress> movement;
    bool portable_backup = false;
    std::optional<string> earlier_files;                      // of the player's, which the next install takes over
    static const json::Record table;
};

constinit const json::Record GameStorage::table = {"GameStorage", json::strict, {
    json::required("location", &GameStorage::location),
    json::required("locations", &GameStorage::locations),
    json::required("movement", &GameStorage::movement),
    json::required("portableBackup", &GameStorage::portable_backup),
    json::defaulted("earlierFiles", &GameStorage::earlier_files).unless_empty()}};

Result<Overview> library_storage(Core& core) { return storage_overview(core); }
Result<> set_default_library_storage(Core& core, string id) {
    return set_default_location(core.storage->locations, id);
}

Result<> choose_library_storage(shell::Shell& shell, Store& store) {
    // The dialog comes before the lock, so the library stays usable while the player is still
    // choosing.
    const auto chosen = shell.pick(
        {.kind = shell::FileDialog::Kind::open_folder, .title = "Choose a location for a Tolvu Library folder"});
    if (!chosen) return {};
    auto core = TRY(store.lock());
    return add_location(core->storage->locations, *chosen);
}

Result<> move_library_game(Mover& mover, string game, string location) { return mover.start(game, location); }
Result<> cancel_library_move(Core& core, string game) { return cancel_move(core, game); }

// A running move takes precedence over the record of an ended one, so a second move of the same
// game does not show the first one's outcome. Cancelling is offered only until the move is
// finishing.
std::optional<MoveProgress> movement(const State& state, std::string_view game) {
    if (auto running = state.moves.find(game); running != state.moves.end()) {
        const Move& move = *running->second;
        return MoveProgress{.copied = move.copied, .total = move.total, .can_cancel = !move.finishing};
    }
    const auto ended = state.ended_moves.find(game);
    return ended == state.ended_moves.end() ? std::nullopt : std::optional(ended->second);
}

// A game that was installed again while the disk with its old folder was away.
std::optional<string> earlier_files(const Core& core, const string& game) {
    const auto left = library::uninstalled_game(*core.library, game);
    if (!left) return std::nullopt;
    const auto& last = *library::version_to_replace(*left);
    // Failure to resolve the old folder is an answer here, not an error: it means the disk is
    // away. The path is then reported unseen. If the disk is there, the path is reported only
    // while the folder still exists, because otherwise nothing is left to take over.
    const bool is_away = !resolve_installation_root(core.storage->locations, game, last);
    if (!is_away && files::kind_of(last.root) != files::Kind::folder) return std::nullopt;
    return last.root.native();
}

// Needs an installation that the launcher has on record, managed or in testing. A location that
// cannot be determined fails the whole answer, while a missing move or missing earlier files
// merely leave their fields empty.
Result<GameStorage> game_library_storage(Core& core, string game) {
    const auto* entry = core.library->find(game);
    if (!entry) return fail("Install this game first.");
    const auto* installed = library::installation(*entry);
    if (!installed) return fail("This game is managed outside Tolvu.");
    GameStorage storage{.location = TRY(location_of_installation(core.storage->locations, game, installed->current))};
    storage.locations = TRY(library_views(core));
    storage.movement = movement(*core.storage, game);
    storage.portable_backup = portable_reference_job(game, installed->current).has_value();
    storage.earlier_files = earlier_files(core, game);
    return storage;
}

Result<std::vector<Footprint>> measure_game_storage(Store& store, string game, std::stop_token stop) {
    auto core = TRY(store.lock());
    // The shared entry keeps the version pointers below valid after the lock is released, even if
    // the library changes meanwhile.
    const auto entry = core->library->share(game);
    if (!entry) return fail("Install this game first.");
    if (!library::installation(*entry)) return fail("This installation is managed outside Tolvu.");
    const auto versions = library::recorded_versions(*entry);
    // All versions are checked under the lock before the first is measured, so a folder that does
    // not resolve ends the command before any long disk work.
    for (auto* version : versions) TRY(resolve_installation_root(core->storage->locations, game, *version));
    core.release();

    std::vector<Footprint> footprints;
    for (auto* version : versions) {
        // Comparing addresses is enough, as both pointers lead into the same shared entry.
        const bool is_testing = entry->testing && version == &entry->testing->version;
        // Apart from the tested version, the first one measured is "Installed" and later ones are
        // "Previous". Current, previous and tested, in this order, give "Installed", "Previous",
        // "Testing". This relies on recorded_versions() putting the current version first; if the
        // tested one led, the current would be called "Previous".
        const char* role = is_testing ? "Testing" : footprints.empty() ? "Installed" : "Previous";
        footprints.push_back(TRY(measure_version(*version, role, files::until(stop))));
    }
    return footprints;
}

// ---- backups

constexpr const char* portable_extension = "tolvu-portable";
using Told = Result<std::optional<string>>;                   // nothing when the player cancelled

Result<std::optional<Path>> pick_backup(shell::Shell& shell, shell::FileDialog dialog) {
    const auto chosen = shell.pick(std::move(dialog));
    // No choice passes through as empty, which callers take as cancelled; only a chosen path that
    // is not absolute is an error.
    if (chosen && !chosen->is_absolute()) return fail("Choose a local backup file.");
    return chosen;
}

// Where the player wants the backup of his game.
Result<std::optional<Path>> pick_place(shell::Shell& shell, const string& game, string title, string kind,
                                       string extension) {
    // The id becomes part of the proposed file name, so it is checked before the dialog opens: a
    // game "doom" is offered as "doom.tolvu-backup".
    if (!is_game_id(game)) return fail("Choose a known game to back up.");
    return pick_backup(shell, {.kind = shell::FileDialog::Kind::save_file,
                               .title = std::move(title),
                               .filters = {{std::move(kind), {extension}}},
                               .file_name = game + "." + extension});
}

Told back_up_game_files(shell::Shell& shell, Store& store, platform::Vault& vault, std::stop_token ending,
                        string game) {
    const auto chosen =
        TRY(pick_place(shell, game, "Save a local game-file backup", "Tolvu game backup", "tolvu-backup"));
    if (!chosen) return std::nullopt;
    // The braces fill a BackupWork in the order of its fields: store, shell, vault, ending. TRY
    // passes an error on and unwraps the sentence for the player, which then becomes the
    // optional's value.
    return TRY(create_game_file_backup({store, shell, vault, ending}, game, *chosen));
}

Told back_up_portable_game(shell::Shell& shell, Store& store, platform::Vault& vault, net::Client& client,
                           std::stop_token ending, string game) {
    const auto chosen =
        TRY(pick_place(shell, game, "Save a portable Tolvu backup", "Portable Tolvu backup", portable_extension));
    if (!chosen) return std::nullopt;
    return TRY(create_portable_backup({store, shell, vault, ending}, client, game, *chosen));
}

Told restore_game_files(shell::Shell& shell, Store& store, platform::Vault& vault, std::stop_token ending) {
    const auto chosen = TRY(pick_backup(
        shell, {.title = "Choose a Tolvu game-file backup",
                .filters = {{"Tolvu game backup", {"tolvu-backup", portable_extension}}}}));
    if (!chosen) return std::nullopt;
    const bool is_portable =
        same_ignoring_ascii_case(chosen->extension().native(), string(".") + portable_extension);
    // Both functions need the same signature for this choice between them to compile.
    return TRY((is_portable ? restore_portable_backup : restore_game_file_backup)({store, shell, vault, ending},
                                                                                 *chosen));
}

using commands::Command, commands::Run;
constexpr const char* elsewhere = "Open the main Tolvu library to manage storage.";

// The strings after the way to run name the arguments from the page, in the order of the
// function's last parameters: "gameId" and "location" become `game` and `location` of
// move_library_game(). Changing that order in a function means changing it here too. Commands that
// open a dialog or read whole folders are tasks.
constexpr Command rows[] = {
    commands::command<back_up_game_files>("back_up_game_files", Run::task, "gameId")
        .only("main", elsewhere)
        .when_interrupted("The game backup was interrupted."),
    commands::command<back_up_portable_game>("back_up_portable_game", Run::task, "gameId")
        .only("main", elsewhere)
        .when_interrupted("The portable backup was interrupted."),
    commands::command<restore_game_files>("restore_game_files", Run::task)
        .only("main", elsewhere)
        .when_interrupted("The game restore was interrupted."),
    commands::command<cancel_library_move>("cancel_library_move", Run::at_once, "gameId").only("main", elsewhere),
    commands::command<choose_library_storage>("choose_library_storage", Run::task).only("main", elsewhere),
    commands::command<game_library_storage>("game_library_storage", Run::at_once, "gameId").only("main", elsewhere),
    commands::command<library_storage>("library_storage", Run::at_once).only("main", elsewhere),
    commands::command<measure_game_storage>("measure_game_storage", Run::task, "gameId")
        .only("main", elsewhere)
        .when_interrupted("The storage check was interrupted."),
    commands::command<move_library_game>("move_library_game", Run::at_once, "gameId", "location")
        .only("main", elsewhere),
    commands::command<set_default_library_storage>("set_default_library_storage", Run::at_once, "id")
        .only("main", elsewhere),
};
}
}

// A const object at namespace scope is visible only in its own source file by default. This
// declaration gives it external linkage, so other sources can refer to the table.
extern const std::span<const commands::Command> storage_commands;
constinit const std::span<const commands::Command> storage_commands = storage::rows;
