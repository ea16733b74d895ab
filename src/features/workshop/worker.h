#pragma once
#include "core/core.h"
#include "workshop/download.h"
#include <map>

// Keeps the packs that the player follows current, and finishes removals that could not be done at once.
namespace workshop {

// Looks after them, one at a time, until it is asked to stop.
void keep_packs_current(Store& store, net::Client& client, Reports& reports, std::stop_token stop);

// When a subscription is due whose last failure could not be written down, as on a full disk. Counts as long as the
// file says the same as then.
struct Rest { std::uint64_t written = 0, until = 0; };
using Rests = std::map<std::string, Rest>;

// One look: brings the subscription that is due up to date, if any. Without one, nobody is asked anything.
Result<> workshop_worker_pass(Store& store, net::Client& client, Reports& reports, Rests& rests, std::stop_token stop);

}
