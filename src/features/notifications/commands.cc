/*
 * Makes the notification actions callable as one command. An action that was not recognised is
 * answered with an error; otherwise the answer is whatever `apply_notification_action` returns,
 * with the same id and switch value passed on.
 */
#include "core/core.h"
#include "json/named.h"
#include "notifications/history.h"

using namespace commands;

namespace notifications {
namespace {

Result<> notification_action(Core& core, json::Named<Action> action, std::string id, std::optional<bool> enabled) {
    if (!action) return fail("Unknown notification action.");
    return apply_notification_action(*core.notifications, *action, id, enabled);
}

constexpr Command rows[] = {
    command<notification_action>("notification_action", Run::at_once, "action", "id", "enabled").in_chat(),
};

}
}

extern const std::span<const Command> notification_commands;
constinit const std::span<const Command> notification_commands = notifications::rows;
