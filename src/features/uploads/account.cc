/*
 * Keeps an upload tied to the account that began it. token_of hands out the present token if the
 * identity still matches, and send_service_request goes through for_owner, which may run the
 * request more than once.
 */
#include "uploads/account.h"
#include "base/text.h"

namespace uploads {

Result<account::Caller> current_uploader(Store& store) {
    auto caller = TRY(account::community_caller(store));
    if (!caller.token) return fail("Connect an account with Project media access before choosing or uploading media.");
    if (!is_sha256_text(*caller.token)) return fail("Reconnect with a current desktop account code.");
    return caller;
}

Result<std::string> token_of(Store& store, std::uint64_t owner) {
    auto caller = current_uploader(store);
    // A missing account or token ends in the same message as a changed one.
    if (caller && caller->identity == owner) return std::move(*caller->token);
    return fail("Upload paused because the account or connection changed. Your original reservation is kept.");
}

Result<> ensure_same_account(Store& store, std::uint64_t owner) {
    TRY(token_of(store, owner));
    return {};
}

Result<json::Value> send_service_request(Store& store, net::Client& client, std::uint64_t owner, std::string action,
                                         json::Value data, std::stop_token stop) {
    service::Request request{.action = std::move(action), .data = std::move(data), .stop = std::move(stop)};
    return for_owner(store, owner, [&](const std::string& token) {
        // The request outlives one attempt, so a repeat sends the same data with just the token
        // replaced.
        request.session = token;
        return service::send_community_request(client, account::project_media, request);
    });
}

}
