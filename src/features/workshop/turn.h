#pragma once
#include "storage/busy.h"
#include "workshop/subscriptions.h"

// The subscriptions serve one at a time, downloads included. What the launcher does by itself makes way for the player,
// and goes on later where it was; two changes of the player's do not wait for each other.
namespace workshop {

Result<LockedSubscriptions> open_for_player(Store& store);
Result<std::optional<LockedSubscriptions>> open_existing_for_player(Store& store);

// Held by the launcher before it opens the subscriptions, as long as it has them. Its `stop` is asked for by a player.
Result<std::unique_ptr<storage::BusyGame>> begin_upkeep(Store& store, std::stop_token ending);

}
