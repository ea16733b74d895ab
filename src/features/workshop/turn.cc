/*
 * Opens the subscriptions for the player by ending the launcher's own upkeep first. `begin_upkeep`
 * enters that work under one fixed name, `end_upkeep` looks the name up under the store's lock and
 * asks it to stop, and `open_in_turn` tries again while the subscriptions are busy.
 */
#include "workshop/turn.h"
#include "base/clock.h"
#include "base/workers.h"
#include "storage/state.h"
#include "workshop/game.h"

namespace workshop {
namespace {

constexpr char upkeep[] = "workshop-upkeep";

// Whether the launcher is at the subscriptions: then it ends that.
bool end_upkeep(Store& store) {
    const auto core = store.lock();
    if (!core) return false;
    const auto& operations = (*core)->storage->operations;
    const auto found = operations.find(upkeep);
    if (found == operations.end()) return false;
    std::stop_source(found->second.stop).request_stop();
    return true;
}

template <class Open> auto open_in_turn(Store& store, Open open) -> decltype(open(Folders())) {
    const auto latest = steady_now() + std::chrono::seconds(10);
    const Folders folders = TRY(folders_of(store));
    for (Bell nobody;; nobody.wait({}, std::chrono::milliseconds(10))) {
        const bool makes_way = end_upkeep(store);
        auto state = open(folders);
        if (state || state.error().code != subscriptions_busy || steady_now() > latest) return state;
        // Upkeep may have begun after the first look, so a busy answer gets a second one. When
        // both find none, somebody else is at work, and the busy answer goes back at once.
        if (!makes_way && !end_upkeep(store)) return state;
    }
}

}

Result<LockedSubscriptions> open_for_player(Store& store) { return open_in_turn(store, open_subscriptions); }

Result<std::optional<LockedSubscriptions>> open_existing_for_player(Store& store) {
    return open_in_turn(store, open_existing_subscriptions);
}

Result<std::unique_ptr<storage::BusyGame>> begin_upkeep(Store& store, std::stop_token ending) {
    return storage::BusyGame::begin(store, upkeep, std::move(ending), storage::BusyGame::Takes::a_moment);
}

}
