/*
 * Connects the launcher's interface with the work on single games: working folders, original game
 * data, shareware episodes and launch profiles. Each function here takes what it needs of the
 * store, the shell or the network client, followed by the values that the caller sends, and the
 * table at the end binds it to a name. Functions that ask the player something do so without
 * holding the store's lock. Those that change a game's folder or profiles check under the lock
 * that the game isn't busy, and change it under the same lock.
 */
#include "catalogue/documents.h"
#include "launch/original_data.h"
#include "launch/programs/shareware.h"
#include "launch/start.h"
#include "library/document.h"
#include "library/launch_profiles.h"
#include "library/launch_target.h"
#include "storage/game_work.h"

using namespace commands;

namespace {

using files::Path;
using Text = std::string;

// Nothing when the player cancelled.
Result<std::optional<Path>> pick_folder(shell::Shell& shell, Text title) {
    return shell.pick({.kind = shell::FileDialog::Kind::open_folder,
                       .title = std::move(title),
                       .not_local = "Choose a local folder."});
}

// An empty folder has two meanings here: with reset it clears the custom folder, without reset it
// means that the player cancelled and nothing changes.
Result<> choose_working_directory(Store& store, shell::Shell& shell, Text game, bool reset) {
    const auto folder = reset ? std::nullopt : TRY(pick_folder(shell, "Choose the game's working folder"));
    if (!folder && !reset) return {};
    // Locked only after the dialog has closed, so other work on the store needn't wait for the
    // player. The check and the change share this lock, so the game can't become busy between
    // them.
    auto core = TRY(store.lock());
    TRY(storage::ensure_game_not_busy(*core, game));
    return library::set_working_directory(*core->library, game, folder);
}

// ---- games that come without their data

// Nothing when the player cancelled.
Result<std::optional<std::uint32_t>> prepare_original_data(Store& store, shell::Shell& shell, Background& background,
                                                           Text game) {
    auto core = TRY(store.lock());
    TRY(launch::check_preparable(*core, game));
    // The first check spares the player a dialog that would lead nowhere. The lock is then given
    // up while the dialog is open, so what was checked may have changed by the time an image is
    // chosen.
    core.release();
    const auto image = TRY(shell.pick({.title = "Choose your original PS2 ISO for OpenGOAL",
                                       .filters = {{"PS2 disc image", {"iso"}}},
                                       .not_local = "Choose a local ISO file."}));
    if (!image) return std::nullopt;
    return launch::start_preparation(store, shell, background, game, *image);
}

// Both installers read the recipe through this function and take their own part of it. A document
// that can't be had becomes an ordinary error before any download begins.
Result<launch::Shareware> shareware() {
    auto pinned = catalogue::try_document<launch::Shareware>("shareware.json");
    if (!pinned) return fail("Invalid shareware recipe.");
    return pinned;
}

Result<Text> install_diablo_shareware(Store& store, net::Client& client, std::stop_token stop) {
    return install_diablo_episode(store, client, TRY(shareware()).devilutionx, stop);
}

Result<Text> install_rigel_shareware(Store& store, net::Client& client, std::stop_token stop) {
    return install_duke_episode(store, client, TRY(shareware()).rigelengine, stop);
}

// ---- launch profiles

Result<library::Entry> entry_of(const Core& core, std::string_view game) {
    const auto* entry = core.library->find(game);
    if (!entry) return fail(library::add_or_install_first);
    return *entry;
}

Result<library::ProfilesView> game_launch_profiles(Core& core, Text game) {
    const auto entry = TRY(entry_of(core, game));
    return view_launch_profiles(TRY(library::read_launch_profiles(core.data_folder)), entry);
}

Result<library::ProfilesView> change_game_launch_profile(Store& store, Text game, library::ExecutableBinding expected,
                                                        library::ProfileChange change) {
    // Only saving a profile calls for this, and it happens before the lock is taken, so that the
    // store isn't held during the reading.
    if (std::holds_alternative<library::SaveProfile>(change)) launch::read_program_ahead(store, game);
    auto core = TRY(store.lock());
    TRY(storage::ensure_game_not_busy(*core, game));
    // The caller's expected binding is passed on along with the entry as it is now, read under
    // this lock and not when the player opened the profiles.
    return change_launch_profiles(core->data_folder, TRY(entry_of(*core, game)), expected, change);
}

Result<std::optional<Path>> choose_launch_profile_folder(shell::Shell& shell) {
    const auto folder = TRY(pick_folder(shell, "Choose a launch profile working folder"));
    // A cancelled dialog gives an empty result, while a folder that fails the validation gives an
    // error, so the caller can tell the two apart.
    return folder ? std::optional(TRY(files::validate_local_folder(*folder))) : std::nullopt;
}

constexpr std::string_view shareware_interrupted = "Shareware installation interrupted.",
                           manage_profiles = "Open the main Tolvu library to manage launch profiles.";

// The names after the Run value belong to the parameters that follow the services, in the same
// order: for choose_working_directory "gameId" is game and "reset" is reset. Changing a function's
// parameters means changing its row as well. The installers take services only and so have no
// names.
constexpr Command rows[] = {
    command<choose_working_directory>("choose_working_directory", Run::task, "gameId", "reset").in_chat(),
    command<prepare_original_data>("prepare_original_data", Run::task, "gameId").in_chat(),
    command<launch::cancel_preparation>("cancel_preparation", Run::at_once, "gameId").in_chat(),
    command<install_diablo_shareware>("install_diablo_shareware", Run::task)
        .only("main", "Open the DevilutionX game page in the main library.").when_interrupted(shareware_interrupted),
    command<install_rigel_shareware>("install_rigel_shareware", Run::task)
        .only("main", "Open RigelEngine in the main library.").when_interrupted(shareware_interrupted),
    command<launch::lacks_free_episode>("lacks_free_episode", Run::at_once, "gameId"),
    command<game_launch_profiles>("game_launch_profiles", Run::task, "gameId")
        .only("main", manage_profiles).when_interrupted("The launch profile check was interrupted."),
    command<change_game_launch_profile>("change_game_launch_profile", Run::task, "gameId", "expected", "change")
        .only("main", manage_profiles).when_interrupted("The launch profile change was interrupted."),
    command<choose_launch_profile_folder>("choose_launch_profile_folder", Run::task).only("main", manage_profiles),
};

}

// A const object at namespace scope is private to its source file by default. This declaration
// gives it external linkage, without which other files couldn't link to the table.
extern const std::span<const Command> launch_commands;
constinit const std::span<const Command> launch_commands = rows;
