/*
 * Ties each request for project media to the session token with which the upload began, checking
 * it before sending and again before the answer is used.
 */
#include "uploads/account.h"
#include "base/text.h"
#include "community/requests.h"

namespace uploads {

Result<std::string> session_token(Store& store) {
    auto caller = TRY(community::community_caller(store));
    if (!caller.token) return fail("Connect an account with Project media access before choosing or uploading media.");
    if (!is_sha256_text(*caller.token)) return fail("Reconnect with a current desktop account code.");
    return std::move(*caller.token);
}

Result<> ensure_same_account(Store& store, const std::string& token) {
    // A failed lookup compares unequal to any token, so signing out counts as a change of account.
    if (session_token(store) == token) return {};
    return fail("Upload paused because the account or connection changed. Your original reservation is kept.");
}

Result<json::Value> send_service_request(Store& store, net::Client& client, std::string action, json::Value data,
                                         const std::string& token) {
    TRY(ensure_same_account(store, token));
    auto answer =
        TRY(community::send_community_request(client, community::project_media, {std::move(action), std::move(data), token}));
    // The account may have changed while the request was under way; its answer is then dropped.
    TRY(ensure_same_account(store, token));
    return answer;
}

}
