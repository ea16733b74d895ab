#include "storage/mover.h"

namespace storage {
namespace {

void carry_out(Store& store, const MovePlan& plan, GameWork& work, std::stop_token ending) {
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

Result<> Mover::start(const std::string& game, const std::string& location) {
    running.remove_if([](const Worker& one) { return !one.running(); });
    auto core = TRY(store.lock());
    auto plan = TRY(plan_move(*core, game, location));
    auto work = std::make_shared<GameWork>(store, *core, shell, WorkKind::move, game, ending.get_token());
    core.release();
    const auto body = [&store = store, plan = std::move(plan), work = std::move(work)](std::stop_token stop) {
        carry_out(store, plan, *work, std::move(stop));
    };
    if (!running.emplace_back().start("tolvu-library-move", body)) return fail("Could not start the library move.");
    return {};
}

Result<> cancel_move(const Core& core, std::string_view game) {
    const auto operation = core.storage->operations.find(game);
    if (operation == core.storage->operations.end()) return fail("This move has already finished.");
    const Work* move = find_work(core, WorkKind::move, game);
    if (move && move->state == WorkState::running && move->finishing) return fail("Tolvu is finishing the move.");
    operation->second.stop.request_stop();
    return {};
}

}
