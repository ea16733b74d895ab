#pragma once
#include "core/core.h"
#include "net/client.h"

namespace achievements {

// One look at the saves of every game that the player has or chose a folder for. New achievements go into the journal.
// Returns at once while another look goes on.
void run_progress_check(Store& store, std::stop_token stop);

// Does so again and again until the program ends, and tells the player's account of what there is in the journal. No look
// waits for the account's answer.
void watch_progress(Store& store, net::Client& client, std::stop_token stop);

// Binds a game to the folder with its saves, or without one to none, and looks there from then on.
Result<> set_progress_source(Store& store, const std::string& game, const std::optional<files::Path>& folder);

}
