/*
 * Lists the commands for backups and restores, and asks the player for a place where one is
 * needed. The three for single games open a file dialog, answer nothing when it is cancelled, and
 * otherwise hand the chosen path on together with a BackupWork. Export and import of the library
 * stand in the table directly, as they open their own dialogs.
 */
#include "backups/library_backup.h"
#include "backups/portable.h"
#include "base/text.h"

namespace backups {
namespace {

using std::string;

constexpr const char *portable_extension = "tolvu-portable", *not_local = "Choose a local backup file.";
using Told = Result<std::optional<string>>;                   // nothing when the player cancelled

// Where the player wants the backup of his game.
Result<std::optional<Path>> pick_place(shell::Shell& shell, const string& game, string title, string kind,
                                       string extension) {
    // Checked before the id becomes part of the suggested file name: a game `abc` is offered as
    // `abc.tolvu-backup`.
    if (!is_game_id(game)) return fail("Choose a known game to back up.");
    return shell.pick({.kind = shell::FileDialog::Kind::save_file,
                       .title = std::move(title),
                       .filters = {{std::move(kind), {extension}}},
                       .file_name = game + "." + extension,
                       .not_local = not_local,
                       .may_replace = false});
}

Told back_up_game_files(shell::Shell& shell, Store& store, platform::Vault& vault, std::stop_token ending,
                        string game) {
    const auto chosen =
        TRY(pick_place(shell, game, "Save a local game-file backup", "Tolvu game backup", "tolvu-backup"));
    if (!chosen) return std::nullopt;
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
    const auto chosen = TRY(shell.pick({.title = "Choose a Tolvu game-file backup",
                                        .filters = {{"Tolvu game backup", {"tolvu-backup", portable_extension}}},
                                        .not_local = not_local}));
    if (!chosen) return std::nullopt;
    // The extension alone chooses the reader, whatever its case: `abc.TOLVU-PORTABLE` is read as
    // portable, and any other name as a game-file backup.
    const bool is_portable =
        same_ignoring_ascii_case(chosen->extension().native(), string(".") + portable_extension);
    // Both functions must keep the same parameters, because the condition picks one of them and
    // the braces build its BackupWork.
    return TRY((is_portable ? restore_portable_backup : restore_game_file_backup)({store, shell, vault, ending},
                                                                                 *chosen));
}

using namespace commands;
constexpr const char* elsewhere = "Open the main Tolvu library to manage storage.";

// The backups of one game take its id as `gameId`. The restore takes no argument, since the
// archive itself says which game it holds.
constexpr Command rows[] = {
    command<back_up_game_files>("back_up_game_files", Run::task, "gameId")
        .only("main", elsewhere)
        .when_interrupted("The game backup was interrupted."),
    command<back_up_portable_game>("back_up_portable_game", Run::task, "gameId")
        .only("main", elsewhere)
        .when_interrupted("The portable backup was interrupted."),
    command<restore_game_files>("restore_game_files", Run::task)
        .only("main", elsewhere)
        .when_interrupted("The game restore was interrupted."),
    command<export_backup>("export_backup", Run::task).in_chat(),
    command<import_backup>("import_backup", Run::task).in_chat(),
};
}
}

// A const variable at namespace scope is visible only in its own file unless it was declared
// extern before, so this declaration must stay above the definition.
extern const std::span<const commands::Command> backup_commands;
constinit const std::span<const commands::Command> backup_commands = backups::rows;
