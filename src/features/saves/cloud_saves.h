#pragma once
#include "saves/cloud_requests.h"
#include "shell/shell.h"

namespace saves {

// What the player does with saves in the cloud and with those that are kept on this computer: an action and its data.
// Pages send back the digests and revisions that they show, so that nothing happens to a save that nobody saw.
Result<json::Value> cloud_saves_request(Store& store, net::Client& client, CloudSavesLock& lock, shell::Shell& shell,
                                        std::string action, json::Value data);

}
