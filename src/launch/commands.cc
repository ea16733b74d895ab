/*
 * Binds the names of the launch commands to functions that start games, let the player choose
 * folders and cartridge images, and read or change launch profiles. Arguments are matched to the
 * names in the table, and the work itself is passed on to the launch, library and storage code.
 * Functions that open a dialog and then need the store lock it only after the dialog has closed,
 * so that a player who takes long to choose doesn't hold up others.
 */
#include "community/account.h"
#include "downloads/updates.h"
#include "launch/cartridge.h"
#include "launch/play.h"
#include "launch/profiles.h"
#include "launch/tracking.h"
#include "library/document.h"
#include "library/launch_target.h"
#include "storage/busy.h"

using namespace commands;

namespace {

using files::Path;
using Text = std::string;

// The check for a reviewed update may end the launch before anything starts. The offline command
// below leaves it out.
Result<std::uint32_t> launch_game(Store& store, net::Client& client, community::Account& account, Text game) {
    TRY(downloads::require_reviewed_update_before_play(store, client, game));
    return launch::play(store, account, game, launch::Mode::online);
}

Result<std::uint32_t> launch_offline_game(Store& store, community::Account& account, Text game) {
    return launch::play(store, account, game, launch::Mode::offline);
}

// Nothing when the player cancelled.
Result<std::optional<Path>> pick_folder(shell::Shell& shell, Text title) {
    auto folder = shell.pick({.kind = shell::FileDialog::Kind::open_folder, .title = std::move(title)});
    // A cancelled dialog passes this check as an empty result, so callers must tell it from a
    // failure.
    if (folder && !folder->is_absolute()) return fail("Choose a local folder.");
    return folder;
}

// With `reset` no dialog opens and the library is given no folder at all. Without it, a missing
// folder means that the player cancelled, and the setting stays as it was.
Result<> choose_working_directory(Store& store, shell::Shell& shell, Text game, bool reset) {
    const auto folder = reset ? std::nullopt : TRY(pick_folder(shell, "Choose the game's working folder"));
    if (!folder && !reset) return {};
    auto core = TRY(store.lock());
    // Asked under the same lock as the change, so the game can't become busy in between.
    TRY(storage::ensure_game_not_busy(*core, game));
    return library::set_working_directory(*core->library, game, folder);
}

// The port is looked up first, so a game without one fails before a dialog opens; it also supplies
// the prompt and the file extensions.
Result<std::optional<std::uint32_t>> choose_game_cartridge(Store& store, shell::Shell& shell, Text game) {
    const auto port = TRY(catalogue::cartridge_port(game));
    const auto rom = shell.pick({.title = std::string(port.prompt),
                                 .filters = {{"Cartridge image", {port.extensions.begin(), port.extensions.end()}}}});
    // Cancelling is a success without a number, which the caller can tell from both a started game
    // and an error.
    if (!rom) return std::nullopt;
    if (!rom->is_absolute()) return fail("Choose a local ROM file.");
    auto core = TRY(store.lock());
    return launch::play_cartridge(*core, game, *rom);
}

// The game is fixed here, so this command takes no argument.
Result<std::optional<std::uint32_t>> choose_lamborghini_rom(Store& store, shell::Shell& shell) {
    return choose_game_cartridge(store, shell, "pc-tesmarik-automobililamborghini-raradu");
}

// ---- launch profiles

Result<library::Entry> entry_of(const Core& core, std::string_view game) {
    const auto* entry = core.library->find(game);
    if (!entry) return fail("Add or install this game first.");
    // A copy, which stays valid whatever happens to the library's own entry afterwards.
    return *entry;
}

Result<launch::ProfilesView> game_launch_profiles(Core& core, Text game) {
    const auto entry = TRY(entry_of(core, game));
    return view_launch_profiles(TRY(launch::read_launch_profiles(core.data_folder)), entry);
}

// `expected` is handed on with the change, together with the entry as the library holds it now. A
// busy game is refused before the profiles are touched.
Result<launch::ProfilesView> change_game_launch_profile(Core& core, Text game, launch::ExecutableBinding expected,
                                                        launch::Change change) {
    TRY(storage::ensure_game_not_busy(core, game));
    return change_launch_profiles(core.data_folder, TRY(entry_of(core, game)), expected, change);
}

Result<std::optional<Path>> choose_launch_profile_folder(shell::Shell& shell) {
    const auto folder = TRY(pick_folder(shell, "Choose a launch profile working folder"));
    // The folder is only checked and returned; nothing is stored until a profile change is sent
    // with it.
    return folder ? std::optional(TRY(files::validate_local_folder(*folder))) : std::nullopt;
}

constexpr std::string_view launch_interrupted = "Game launch was interrupted. Please try again.",
                           choose_rom = "Choose your ROM from the main library.",
                           rom_interrupted = "ROM selection was interrupted.",
                           manage_profiles = "Open the main Tolvu library to manage launch profiles.";

// The names behind Run stand in the order of the function's own arguments, without the store,
// shell and other services. Two neighbours of the same type could be swapped without an error from
// the compiler.
constexpr Command rows[] = {
    command<launch_game>("launch_game", Run::task, "gameId").when_interrupted(launch_interrupted),
    command<launch_offline_game>("launch_offline_game", Run::task, "gameId")
        .only("main", "Open the main Tolvu window to play offline.").when_interrupted(launch_interrupted),
    command<launch::stop_game>("stop_game", Run::at_once, "gameId"),
    command<choose_working_directory>("choose_working_directory", Run::task, "gameId", "reset"),
    command<choose_game_cartridge>("choose_game_cartridge", Run::task, "gameId")
        .only("main", choose_rom).when_interrupted(rom_interrupted),
    command<choose_lamborghini_rom>("choose_lamborghini_rom", Run::task)
        .only("main", choose_rom).when_interrupted(rom_interrupted),
    command<game_launch_profiles>("game_launch_profiles", Run::task, "gameId")
        .only("main", manage_profiles).when_interrupted("The launch profile check was interrupted."),
    command<change_game_launch_profile>("change_game_launch_profile", Run::task, "gameId", "expected", "change")
        .only("main", manage_profiles).when_interrupted("The launch profile change was interrupted."),
    command<choose_launch_profile_folder>("choose_launch_profile_folder", Run::task).only("main", manage_profiles),
};

}

// A const at namespace scope is private to its file unless it was declared extern before, so this
// line is what lets other files link to it.
extern const std::span<const Command> launch_commands;
// Set at compile time, so code that runs during start-up in another file can't find it empty.
constinit const std::span<const Command> launch_commands = rows;
