/*
 * Binds the launcher's update commands to LauncherUpdates through thin functions that only
 * forward, and publishes them as one span.
 */
#include "updates/updates.h"

using namespace commands;
using updates::LauncherUpdates;

namespace {

void check(LauncherUpdates& updates) { updates.check(); }
Result<updates::Status> tell_status(LauncherUpdates& updates) { return updates.status(); }
Result<> save_preferences(LauncherUpdates& updates, bool automatic) {
    return updates.save_update_preferences(automatic);
}

constexpr Command rows[] = {
    command<check>("launcher_update_check", Run::at_once).in_chat().with(Needs::nothing),
    command<save_preferences>("launcher_update_preferences", Run::at_once, "automatic").in_chat(),
    command<tell_status>("launcher_update_status", Run::at_once).in_chat().with(Needs::nothing),
};

}

// A const object at namespace scope is private to its source file unless declared extern, hence
// this line before the definition.
extern const std::span<const Command> updates_commands;
constinit const std::span<const Command> updates_commands = rows;
