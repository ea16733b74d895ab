/*
 * Puts the two commands for saves into one constant table and offers it as a span that is
 * initialised at compile time.
 */
#include "saves/archive_requests.h"
#include "saves/cloud_saves.h"

namespace saves {
namespace {

using commands::Command, commands::Needs, commands::Run;

constexpr Command rows[] = {
    commands::command<cloud_saves_request>("cloud_saves_request", Run::task, "action", "data")
        .only("main", "Open cloud saves from the main Tolvu Windows app.")
        .when_interrupted("The cloud save operation was interrupted."),
    commands::command<save_archive_request>("save_archive_request", Run::task, "action", "data").with(Needs::identity)
        .when_interrupted("The archive operation was interrupted."),
};

}
}

// Declared extern first: a const at namespace scope would otherwise be visible in its own file
// only.
extern const std::span<const commands::Command> saves_commands;
constinit const std::span<const commands::Command> saves_commands = saves::rows;
