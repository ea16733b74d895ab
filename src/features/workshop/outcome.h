#pragma once
#include "core/core.h"
#include "net/client.h"
#include "workshop/subscriptions.h"

// How work on a subscription that failed is remembered, which decides when it is tried again.
namespace workshop {

// What is in the way now counts first, then what the service said.
Status classify_workshop_failure(Store& store, const Error& error);

// What only the launcher's end broke off is not recorded: it is still due at the next start.
Result<> record_install_failure(LockedSubscriptions& state, Store& store, const net::Client& client,
                                std::string_view listing_id, const Error& error);
// Whether the removal is held: then it is not tried again by itself.
Result<bool> record_removal_failure(LockedSubscriptions& state, Store& store, std::string_view listing_id,
                                    const Error& error);

}
