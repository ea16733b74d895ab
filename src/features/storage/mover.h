#pragma once
#include "base/workers.h"
#include "storage/game_work.h"
#include "storage/move.h"
#include <list>

namespace storage {

// Moves games, each on a thread of its own. What still runs when the program ends is cancelled.
class Mover {
public:
    Mover(Store& store, shell::Shell& shell) : store(store), shell(shell) {}
    ~Mover() { ending.request_stop(); }
    Result<> start(const std::string& game, const std::string& location);

private:
    Store& store;
    shell::Shell& shell;
    std::stop_source ending;
    // And ended ones, until the next start. They need no lock: only the command thread starts one.
    std::list<Worker> running;
};

// Also any other operation, by its name.
Result<> cancel_move(const Core& core, std::string_view game);

}
