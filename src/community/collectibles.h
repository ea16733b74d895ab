#pragma once
#include "community/requests.h"

namespace community {

class Account;

// The player's cards: what pages ask of the collection service, with what only the launcher knows added to it.
Result<json::Value> collectible_request(Store& store, net::Client& client, Account& account, std::string action,
                                        json::Value data);

}
