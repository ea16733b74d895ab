#pragma once
#include "account/account.h"
#include "saves/cloud_requests.h"
#include "shell/shell.h"

namespace saves {

// What the player does with save archives: puts this computer's saves into one, looks into one, and takes copies out of
// it. That works offline too. An action and its data; `gameId` is the first Freedoom's when it is missing.
Result<json::Value> save_archive_request(Store& store, account::Account& account, CloudSavesLock& lock,
                                         shell::Shell& shell, std::string action, json::Value data);

}
