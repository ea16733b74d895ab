#pragma once
#include "core/core.h"
#include "net/client.h"

namespace engines::openttd {

// Downloads the reviewed testing build with its graphics and puts it beside the settled one. It is not yet chosen. The
// library stays usable meanwhile, and the game can be played. `go_on` hears of each byte that arrives, and refuses once
// `stop` is requested. One at a time. Answers a sentence for the player.
Result<std::string> install_testing(Store& store, net::Client& client, std::stop_token stop, const files::GoOn& go_on);

}
