/*
 * Runs each library move on a worker thread and lets it be cancelled from outside. A move is
 * planned and entered in `moves` under the library lock, then carried out by the worker; at its
 * end the entry gives way to one in `ended_moves`. The list here, the library's state and the
 * worker share one `Move`, so a request to cancel reaches the work under way.
 */
#include "storage/mover.h"
#include "storage/state.h"

namespace storage {

Mover::~Mover() {
    // Every move is asked to stop before the list, and with it the first worker, is destroyed.
    for (auto& [move, worker] : running) move->cancel.request_stop();
}

Result<> Mover::start(const std::string& game, const std::string& location) {
    running.remove_if([](const Running& one) { return !one.worker.running(); });
    const auto move = std::make_shared<Move>();
    auto core = TRY(store.lock());
    auto plan = TRY(plan_move(*core, game, location));
    core->storage->moves[game] = move;
    core->storage->ended_moves.erase(game);
    // Released before the thread starts: `carry_out` takes this lock at its end, and so does the
    // way out below.
    core.release();

    Running& started = running.emplace_back(move);
    if (started.worker.start("tolvu-library-move",
                             [this, plan = std::move(plan), move](std::stop_token) { carry_out(plan, *move); }))
        return {};
    TRY(store.lock())->storage->moves.erase(game);
    return fail("Could not start the library move.");
}

void Mover::carry_out(const MovePlan& plan, Move& move) {
    // Stands as the answer when `move_game` throws; the entry must leave `moves` then too.
    Result<std::string> outcome = fail("The library move was interrupted.");
    try {
        outcome = move_game(store, plan, move);
    } catch (const std::exception&) {
        // The game must not stay busy.
    }
    auto core = store.lock();
    if (!core) return;
    State& state = *(*core)->storage;
    state.moves.erase(plan.entry->game_id);
    state.ended_moves[plan.entry->game_id] = {
        .state = outcome ? "complete" : outcome.error().text == move_cancelled ? "cancelled" : "failed",
        .copied = move.copied, .total = move.total, .message = outcome ? *outcome : outcome.error().text};
}

Result<> cancel_move(const Core& core, std::string_view game) {
    auto& operations = core.storage->operations;
    if (auto operation = operations.find(game); operation != operations.end()) {
        operation->second.stop.request_stop();
        return {};
    }
    const auto found = core.storage->moves.find(game);
    if (found == core.storage->moves.end()) return fail("This move has already finished.");
    if (found->second->finishing) return fail("Tolvu is finishing the move.");
    found->second->cancel.request_stop();
    return {};
}

}
