#pragma once
#include "service/requests.h"

namespace account { class Account; }

namespace community {

// The player's cards: what pages ask of the collection service, with what only the launcher knows added to it.
Result<json::Value> collectible_request(Store& store, net::Client& client, account::Account& account,
                                        std::string action, json::Value data);

}
