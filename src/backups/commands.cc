/*
 * Offers the player's backup commands to the shell. The game commands first ask for a file, give
 * back nothing when the player cancels, and only then hand the store, the shell, the vault and the
 * stop token to the code that does the work. The table at the end binds the functions to their
 * names and says where they may be called from.
 */
#include "backups/library_backup.h"
#include "backups/portable.h"
#include "base/text.h"
#include "catalogue/games.h"

namespace backups {
namespace {

using std::string;

// Without its dot, as the dialogs want it; the restore puts the dot in front before it compares.
constexpr const char* portable_extension = "tolvu-portable";
using Told = Result<std::optional<string>>;                   // nothing when the player cancelled

// No choice passes through as an empty success, so callers must tell it apart from an error. A
// relative path is refused.
Result<std::optional<Path>> pick_backup(shell::Shell& shell, shell::FileDialog dialog) {
    const auto chosen = shell.pick(std::move(dialog));
    if (chosen && !chosen->is_absolute()) return fail("Choose a local backup file.");
    return chosen;
}

// Where the player wants the backup of his game.
Result<std::optional<Path>> pick_place(shell::Shell& shell, const string& game, string title, string kind,
                                       string extension) {
    // Checked before the dialog opens, because the id becomes part of the suggested file name: a
    // game "abc" gives "abc.tolvu-backup".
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
    return TRY(create_game_file_backup({store, shell, vault, ending}, game, *chosen));
}

Told back_up_portable_game(shell::Shell& shell, Store& store, platform::Vault& vault, net::Client& client,
                           std::stop_token ending, string game) {
    const auto chosen =
        TRY(pick_place(shell, game, "Save a portable Tolvu backup", "Portable Tolvu backup", portable_extension));
    if (!chosen) return std::nullopt;
    return TRY(create_portable_backup({store, shell, vault, ending}, client, game, *chosen));
}

// One dialog takes both kinds of backup, and the extension alone decides which restore runs.
// "Old.TOLVU-PORTABLE" is portable; any name without that extension goes to the game-file restore.
Told restore_game_files(shell::Shell& shell, Store& store, platform::Vault& vault, std::stop_token ending) {
    const auto chosen = TRY(pick_backup(
        shell, {.title = "Choose a Tolvu game-file backup",
                .filters = {{"Tolvu game backup", {"tolvu-backup", portable_extension}}}}));
    if (!chosen) return std::nullopt;
    const bool is_portable =
        same_ignoring_ascii_case(chosen->extension().native(), string(".") + portable_extension);
    // The two functions share one signature, so the choice is a plain function pointer and the
    // arguments are written once.
    return TRY((is_portable ? restore_portable_backup : restore_game_file_backup)({store, shell, vault, ending},
                                                                                 *chosen));
}

using namespace commands;
constexpr const char* elsewhere = "Open the main Tolvu library to manage storage.";

// "gameId" names the argument that arrives as the last parameter, `game`. The restore takes none.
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

// A const at namespace scope is private to its source file unless it was declared extern before,
// so this line lets other code link to the table. `constinit` has the span ready before any code
// runs at start-up.
extern const std::span<const commands::Command> backup_commands;
constinit const std::span<const commands::Command> backup_commands = backups::rows;
