#pragma once
#include "core/core.h"
#include "net/client.h"
#include "workshop/pack_removal.h"

// Keeps the packs that the player follows current, and finishes removals that could not be done at once.
namespace workshop {

// Looks after them, one at a time, until it is asked to stop.
void keep_packs_current(Store& store, net::Client& client, std::stop_token stop);

// One look: brings the subscription that is due up to date, if any. Without one, nobody is asked anything.
Result<> workshop_worker_pass(Store& store, net::Client& client, std::stop_token stop);

// Takes the pack of a listing that nobody follows any more out of the folder for which it was installed, and out of the
// game's present one, where an update or a move has brought it.
Result<PackRemoval> remove_unsubscribed_pack(Store& store, std::string_view listing_id, const Path& mods);

}
