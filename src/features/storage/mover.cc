/*
 * Moves a game to another library in the background and lets the player cancel that. `start_move`
 * plans and registers the work under the library lock, releases the lock and hands plan and work
 * to a thread, where `carry_out` moves the game and ends the work with the outcome.
 */
#include "storage/mover.h"
#include "storage/move.h"

namespace storage {
namespace {

void carry_out(Store& store, const MovePlan& plan, GameWork& work, std::stop_token ending) {
    // Stays the outcome when `move_game` throws, so `end` has a failure to tell.
    Result<std::string> outcome = fail("The library move was interrupted.");
    try {
        outcome = move_game(store, plan, work.progress());
    } catch (const std::exception&) {
        // The player hears of it all the same.
    }
    // What earlier moves left goes when this returns. The game is free again by then.
    const auto earlier = outcome ? list_earlier_copies(store, plan, std::move(ending)) : std::unexpected(outcome.error());
    (void)work.end(std::move(outcome));
}

}

Result<> start_move(Store& store, shell::Shell& shell, Background& background, const std::string& game,
                    const std::string& location) {
    auto core = TRY(store.lock());
    auto plan = TRY(plan_move(*core, game, location));
    auto operation = std::make_unique<Operation>(store, *core, game, background.ending());
    auto work = std::make_shared<GameWork>(store, *core, shell, WorkKind::move, game, std::move(operation));
    core.release();
    // The body owns the plan and a share of the work but refers to `store`, which must outlive it.
    const auto body = [&store, plan = std::move(plan), work = std::move(work), ending = background.ending()] {
        carry_out(store, plan, *work, ending);
    };
    if (!background.start("tolvu-library-move", body)) return fail("Could not start the library move.");
    return {};
}

Result<> cancel_move(Core& core, std::string game) {
    const Work* move = find_work(core, WorkKind::move, game);
    if (!move || move->state != WorkState::running) return fail("This move has already finished.");
    return end_operation(core, move->operation);
}

}
