#pragma once
#include "platform/processes.h"
#include <memory>

namespace saves { struct SyncSession; }
namespace workshop { struct PlaytimeSession; }

namespace launch {

// One start of a game. Each step of Play adds to it, and the game keeps it while it runs, for what follows at its end.
struct Launch {
    platform::Command command;
    std::vector<std::string> engine_arguments;                // behind all others
    std::shared_ptr<saves::SyncSession> saves;                // what the cloud is known to have of them
    std::shared_ptr<workshop::PlaytimeSession> workshop;      // the packs that it is played with
    bool is_browser_game = false;
    bool counts_time = true;                                  // towards the player's history
};

}
