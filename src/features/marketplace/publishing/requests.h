#pragma once
#include "marketplace/publishing/changes.h"

namespace publishing {

// What the Workshop tells everybody is asked in offline mode too, and without the player's session. What changes the
// marketplace goes through the journal of changes, which keeps `hash` and `draft`.
Result<json::Value> marketplace_request(net::Client& client, Store& store, Changes& changes,
                                        std::string action, json::Value data, std::optional<std::string> hash,
                                        std::optional<json::Value> draft);

}
