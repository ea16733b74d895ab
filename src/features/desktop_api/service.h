#pragma once
#include "base/workers.h"
#include "core/core.h"
#include "desktop_api/records.h"
#include "files/files.h"
#include <functional>
#include <list>

// The line for other programs of the player's: tools read the library, games put a panel into their overlay. Each has a
// port of its own on this computer and a token, until the player takes them back or somebody else signs in.
namespace desktop_api {

// What such a program needs. It is told once and kept nowhere.
struct Access {
    std::string id;
    std::uint16_t port = 0;
    std::string token;
    static const json::Record table;
};

class Service {
public:
    // The game over which the player looks at the overlay, if any. Asked without a lock.
    using GameInView = std::function<std::optional<std::string>()>;
    Service(Store& store, GameInView game_in_view);

    Result<Access> connect(const Core& core, const std::optional<std::string>& game);
    Result<> disconnect(const std::optional<std::string>& id);           // all of them without one
    std::vector<Panel> integration_panels_for_game(const Core& core, std::string_view game);

private:
    using Integrations = std::map<std::string, Integration, std::less<>>;            // by id

    void serve_integration(const Access& access, const files::File& port, std::stop_token stop);
    void watch_player(std::stop_token stop);
    std::optional<std::string> answer_line(const Access& access, std::string_view line);

    Store& store;
    const GameInView game_in_view;
    Guarded<Integrations> integrations{Rank::service, "Integrations busy."};
    std::list<Worker> lines;                                  // one for each; changed under the library lock
    Worker watcher;                                           // for all of them, so that those at rest cost nothing
};

}
