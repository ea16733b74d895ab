#pragma once
#include "catalogue/releases.h"
#include "core/core.h"
#include "downloads/queue.h"
#include "net/client.h"

// Newer releases of installed games: which there are, and how the games' policies bring them into the queue.
namespace downloads {

struct Update { catalogue::KnownRelease release; std::uint64_t asset_id; };
std::vector<Update> list_pending_updates(const Core& core);   // by game

// Brings the queue in line with the policies.
void reconcile_policy_pauses(Core& core);

// Queues the game's update, or resumes it, if its policy wants that now. Whether it did.
Result<bool> apply_update_policy(Core& core, const std::string& game, Origin origin);
// Asked before the game is played: refuses while an update that its policy wants first is about to install. Looks for a
// newer release when the known one is old, for a few seconds at most.
Result<> require_reviewed_update_before_play(Store& store, net::Client& client, const std::string& game);
// The same with what is known.
Result<> refuse_play_before_update(Core& core, const std::string& game);

}
