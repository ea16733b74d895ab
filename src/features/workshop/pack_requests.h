#pragma once
#include "core/core.h"
#include "net/client.h"
#include "workshop/download.h"
#include "workshop/pack_removal.h"
#include "workshop/subscriptions.h"

// What the player does with a pack of the Workshop. Each change has the subscriptions to itself until it is done, a
// download included: another one is refused meanwhile.
namespace workshop {

Result<std::vector<SubscriptionView>> workshop_subscriptions(Store& store);

// Installs that very publication and follows the listing from then on. With `restore_from`, which names the installed
// version, it is an earlier one, and the player stays with it. He ends it as he ends a move, by the listing's id.
Result<mod_folder::Pack> install_workshop_pack(Store& store, net::Client& client, Reports& reports,
                                               std::stop_token stop, std::string listing_id,
                                               std::string publication_id, std::optional<std::string> title,
                                               std::optional<std::string> accepted_overlap,
                                               std::optional<bool> collection_pin, std::optional<bool> repair,
                                               std::optional<std::string> restore_from);

Result<PackRemoval> unsubscribe_workshop_pack(Store& store, std::string listing_id);
Result<> keep_workshop_subscription(Store& store, std::string listing_id);    // after all, when its removal is held
Result<> set_workshop_version_hold(Store& store, std::string listing_id, std::string installed, bool held);
// Stays with the installed version when the one that was to replace it did not get there.
Result<> cancel_workshop_pending_install(Store& store, std::string listing_id, std::string installed,
                                         std::string pending);

// Proves to the service that the player has the pack, who may then review it.
Result<json::Value> confirm_workshop_feedback_access(Store& store, net::Client& client, std::string listing_id,
                                                     std::string publication_id, std::string account_key);

}
