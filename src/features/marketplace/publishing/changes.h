#pragma once
#include "marketplace/publishing/drafts.h"

namespace publishing {

// What the pages' changes work with.
struct Changes {
    Changes(const files::Path& data_folder, platform::Vault vault)
        : journals(Rank::feature, "Library busy.", data_folder, std::move(vault)) {}
    JournalsLock journals;
    Leases leases;
};

// A change of the marketplace. Its data has the `accountKey` and a `requestKey`, which the page draws once and keeps
// until the change is settled: the same key is the same change, however often it is sent.
struct Change {
    std::string action;
    json::Value data;
    std::optional<std::string> hash;                          // of action and data, as the service computes it too
    std::optional<json::Value> draft;                         // of a listing: {lease, snapshot}
};

// Notes it, sends it and answers what the service says. A change that is known already is looked up there first, and
// sent again only when it never arrived.
Result<json::Value> send_change(Changes& changes, service::PageCall& call, const Change& change);

// When a page has looked up a change by itself: notes that it is settled.
void confirm_looked_up(Changes& changes, service::PageCall& call, const std::string& request_key,
                       const json::Value& answer);

// The history of an account's changes: {accountKey, items, outcome}. An item is {requestKey, action, createdAt}, the
// latest first, and has a `receipt` {state, draftNumber} when it is settled.
//     list       "listed"
//     check      "confirmed", or "unknown" when the change never arrived
//     retry      "confirmed": sends it when it never arrived
//     remove     "removed", with the text of a listing that it carried
enum class Recovery : std::uint8_t { list, check, retry, remove };
Result<json::Value> recover_change(Changes& changes, service::PageCall& call, std::optional<Recovery> operation,
                                   const std::optional<std::string>& request_key, const std::string& account_key);

}

template <> inline constexpr json::Spelling json::names<publishing::Recovery>[] = {
    "list", "check", "retry", "remove"};
