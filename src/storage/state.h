#pragma once
#include "storage/locations.h"
#include "storage/move.h"
#include "storage/unfinished.h"
#include <set>

namespace storage {

// Work on a game's files, as `storage::Operation` keeps it.
struct Ongoing {
    std::stop_source stop;
    bool is_brief = false;
};

// What the library lock guards of the library's folders and of the work on them.
struct State {
    Locations locations;
    std::map<std::string, Ongoing, std::less<>> operations;                      // by game, or an id of its own
    std::map<std::string, std::shared_ptr<Move>, std::less<>> moves;             // by game
    std::map<std::string, MoveProgress, std::less<>> ended_moves;                // the last one of each game
    std::shared_ptr<Guarded<LeftoverList>> leftovers;         // has a lock of its own; none when it cannot be read
};

}
