/*
 * Binds the updater's commands to their names and to the way each is run; the functions only pass
 * the call on.
 */
#include "self_update/restart.h"

using namespace commands;
using self_update::LauncherUpdates;

namespace {

void check(LauncherUpdates& updates) { updates.check(); }
Result<self_update::Status> tell_status(LauncherUpdates& updates) { return updates.status(); }
Result<> save_preferences(LauncherUpdates& updates, bool automatic) {
    return updates.save_update_preferences(automatic);
}
Result<> restart_to_update(self_update::Restart& restart) { return restart.to_update(); }

// Restarting is the one row that runs as a task, so it also has words for an interruption.
constexpr Command rows[] = {
    command<check>("launcher_update_check", Run::at_once).in_chat().with(Needs::nothing),
    command<save_preferences>("launcher_update_preferences", Run::at_once, "automatic").in_chat(),
    command<restart_to_update>("launcher_update_restart", Run::task)
        .in_chat().with(Needs::nothing)
        .when_interrupted("Restart to update was interrupted."),
    command<tell_status>("launcher_update_status", Run::at_once).in_chat().with(Needs::nothing),
};

}

// A constant is private to its file unless declared `extern` first.
extern const std::span<const Command> self_update_commands;
constinit const std::span<const Command> self_update_commands = rows;
