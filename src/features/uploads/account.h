#pragma once
#include "service/requests.h"

// Uploads belong to the account under which they were begun, as `Caller::identity` tells it: a renewal of its session
// changes nothing for them. With another account, or none, they stop.
namespace uploads {

// Who may upload now: never without a token.
Result<account::Caller> current_uploader(Store& store);

// The newest token of the account, as long as it is signed in.
Result<std::string> token_of(Store& store, std::uint64_t owner);
Result<> ensure_same_account(Store& store, std::uint64_t owner);

// Does `work` with that token. Its result counts only while the account is still the same, and a refusal only while the
// token is the newest: after a renewal, also one that the refusal itself called for, all is done anew.
template <class F>
auto for_owner(Store& store, std::uint64_t owner, F&& work) -> std::invoke_result_t<F, const std::string&> {
    for (bool is_first = true;; is_first = false) {
        const std::string token = TRY(token_of(store, owner));
        auto result = work(token);
        if (!result && is_first) (void)account::is_renewed_after(result.error(), store, token);
        if (TRY(token_of(store, owner)) == token || result) return result;
    }
}

// Asks the service for project media, in the owner's name.
Result<json::Value> send_service_request(Store& store, net::Client& client, std::uint64_t owner, std::string action,
                                         json::Value data, std::stop_token stop = {});

}
