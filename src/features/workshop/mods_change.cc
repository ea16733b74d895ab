/*
 * Claims what a change of one pack needs, the folder's lock before the hold on the game, and keeps
 * both for as long as the returned value lives.
 */
#include "workshop/mods_change.h"

namespace workshop {

Result<std::unique_ptr<storage::BusyGame>> hold_game(Store& store, std::string_view game, const GameCheck& check) {
    const auto core = TRY(storage::lock_after_brief_work(store, game));
    TRY(check ? check(*core) : storage::ensure_game_not_busy(*core, game));
    // Made while `core` is still in scope, so the check and the hold fall under the same lock.
    return std::make_unique<storage::BusyGame>(store, *core, std::string(game), std::stop_token(),
                                               storage::BusyGame::Takes::a_moment);
}

Result<ModsChange> ModsChange::begin(Store& store, std::string_view game, mod_folder::PackSlot slot,
                                      const GameCheck& check) {
    auto folder = TRY(slot.lock_activation());
    auto held = TRY(hold_game(store, game, check));
    return ModsChange{std::move(slot), std::move(folder), std::move(held)};
}

}
