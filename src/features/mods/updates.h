#pragma once
#include "mods/reviewed.h"
#include "net/client.h"

namespace mods {

// The mods that can be installed now: those of `reviewed_source_mods` for which the update service offers the reviewed
// release or another one that is just like it. That may be an older one: it is for the caller to keep a newer copy. The
// service can never add another mod.
Result<std::vector<Mod>> fetch_mod_updates(net::Client& client, const Reviewed& reviewed, std::stop_token stop);

}
