/*
 * Two commands for a game's progress, both run as tasks. One starts a look at the saves of every
 * game; the other first binds one game to a folder, or unbinds it, and then starts the same look.
 * The results do not come back through the commands, which return only success or an error.
 */
#include "achievements/check.h"
#include "catalogue/achievements.h"

using namespace commands;

namespace achievements {

using catalogue::achievement_registry, catalogue::Series;

namespace {

Result<> choose_progress_source(shell::Shell& shell, Store& store, std::stop_token stop, std::string game, bool reset) {
    const Series* series = achievement_registry().find(game);
    if (!series || !series->has_reader())
        return fail("This game does not yet have a reviewed automatic progress reader.");
    std::optional<files::Path> folder;
    if (!reset) {
        folder = TRY(shell.pick({.kind = shell::FileDialog::Kind::open_folder,
                                 .title = "Choose this game's save folder (read only)",
                                 .not_local = "Choose a local save folder."}));
        // Closing the dialog without a choice is no error: the earlier source stays and no look
        // starts.
        if (!folder) return {};
    }
    // With reset, the folder is still empty here, which unbinds the game. The binding comes before
    // the look, so that the look can use it.
    TRY(set_progress_source(store, game, folder));
    run_progress_check(store, stop);
    return {};
}

Result<> check_game_progress(Store& store, std::stop_token stop) {
    run_progress_check(store, stop);
    return {};
}

constexpr const char* interrupted = "Progress check was interrupted.";
constexpr Command rows[] = {
    command<check_game_progress>("check_game_progress", Run::task).in_chat().when_interrupted(interrupted),
    command<choose_progress_source>("choose_progress_source", Run::task, "gameId", "reset").in_chat()
        .when_interrupted(interrupted),
};

}
}

extern const std::span<const Command> achievement_commands;
constinit const std::span<const Command> achievement_commands = achievements::rows;
