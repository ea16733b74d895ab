/*
 * Sends a page's marketplace action along one of several ways: without an account, directly, or
 * through the journal. The order of the tests decides, since the first that fits returns.
 */
#include "marketplace/publishing/requests.h"
#include "workshop/playtime.h"

using account::marketplace;

namespace publishing {
namespace {

constexpr std::string_view changes_without_journal =
    "discovery-listing-visibility listing-review-delete listing-review-helpful listing-review-report "
    "listing-review-save listing-review-visibility preview-inbox-read saved-search-remove saved-search-save "
    "workshop-account-subscription-alert-set workshop-account-subscription-set workshop-reply-inbox-read "
    "workshop-saved-collection-set workshop-subscriber-alert-open";

}

Result<json::Value> marketplace_request(net::Client& client, Store& store, Changes& changes,
                                        std::string action, json::Value data, std::optional<std::string> hash,
                                        std::optional<json::Value> draft) {
    const account::Route* route = marketplace.route(action);
    // Public actions go out before any account is looked for, so they work signed out. What is
    // thrown here becomes an ordinary failure.
    if (route && route->special.for_everybody) try {
        return service::send_community_request(client, marketplace, {std::move(action), std::move(data)});
    } catch (const std::exception&) {
        return fail("The Workshop connection was interrupted.");
    }

    service::PageCall call{client, store, TRY(account::community_caller(store))};
    // Stands before the test for a route, so that these actions never reach the journal even when
    // they change something.
    if (account::has_word(changes_without_journal, action))
        return call.ask(marketplace, std::move(action), std::move(data));
    if (!route) return fail(marketplace.unknown_action);
    if (action == "workshop-feedback-save") {
        const auto data_folder = TRY(store.lock())->data_folder;
        if (auto checked = workshop::check_review_playtime(data_folder, data); !checked)
            return refuse("workshop_review_playtime_unavailable", std::move(checked.error().text));
    }
    // The method depends on the data as well as the action. A POST is taken for a change and goes
    // through `send_change`.
    if (route->method_for(data) == std::string_view("POST"))
        return send_change(changes, call, {std::move(action), std::move(data), std::move(hash), std::move(draft)});
    if (action == "request") {
        // Copies are passed, because `data` is needed afterwards for the key of the request that
        // was looked up.
        auto answer = TRY(call.ask(marketplace, action, data));
        if (const auto* key = data.find<std::string>("key")) confirm_looked_up(changes, call, *key, answer);
        return answer;
    }
    auto answer = TRY(call.ask(marketplace, std::move(action), std::move(data)));
    // Finding a member proves that the answer is an object; otherwise `std::get` would throw.
    if (answer.find("connected")) std::get<json::Object>(answer)["nativeRecovery"] = true;
    return answer;
}

}
