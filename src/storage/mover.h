#pragma once
#include "base/workers.h"
#include "core/core.h"
#include "storage/move.h"
#include <list>

namespace storage {

// Moves games, each on a thread of its own. What still runs when the program ends is cancelled.
class Mover {
public:
    explicit Mover(Store& store) : store(store) {}
    ~Mover();
    Result<> start(const std::string& game, const std::string& location);

private:
    struct Running { std::shared_ptr<Move> move; Worker worker; };
    void carry_out(const MovePlan& plan, Move& move);
    Store& store;
    // And ended ones, until the next start. They need no lock: only the command thread starts one.
    std::list<Running> running;
};

// Also a backup or a restore of the game.
Result<> cancel_move(const Core& core, std::string_view game);

}
