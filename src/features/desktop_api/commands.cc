/*
 * Passes the connecting and disconnecting of other programs on to the service, as two commands
 * limited to "main".
 */
#include "desktop_api/service.h"

using namespace commands;

namespace {

using desktop_api::Service;

// Taking `Core&` keeps the library lock held, under which the service changes its list of lines.
Result<desktop_api::Access> desktop_api_connect(Core& core, Service& service, std::optional<std::string> game) {
    return service.connect(core, game);
}
// Needs no library lock; without an id it ends all integrations.
Result<> desktop_api_disconnect(Service& service, std::optional<std::string> id) { return service.disconnect(id); }

constexpr const char* elsewhere = "Open desktop integrations in the main library.";
constexpr Command rows[] = {
    command<desktop_api_connect>("desktop_api_connect", Run::at_once, "gameId").only("main", elsewhere),
    command<desktop_api_disconnect>("desktop_api_disconnect", Run::at_once, "id")
        .only("main", elsewhere)
        .when_interrupted("Integrations busy."),
};

}

extern const std::span<const Command> desktop_api_commands;
constinit const std::span<const Command> desktop_api_commands = rows;
