#pragma once
#include "files/guards.h"
#include <optional>

struct Core;

namespace storage {

// A game's download, as long as it is not over.
struct Download {
    bool is_being_installed = false;                          // a version is unpacked now, or gets the player's files
    std::optional<files::Path> takes_over;                    // a folder with the game
};

// What only features that stand above know of a game. They answer while the library lock is held; `app/load.cc` says
// who does.
struct Neighbours {
    bool (*is_running)(const Core& core, std::string_view game);                 // and the launcher started it
    std::optional<Download> (*download_of)(const Core& core, std::string_view game);
    void (*follow_moved_folders)(Core& core, const files::RelocatedRoots& moved);
};

}
