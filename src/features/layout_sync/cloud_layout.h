#pragma once
#include "preferences/records.h"
#include "service/page_call.h"

// The copy of the library's layout that the community service keeps for the player's account.
namespace layout_sync {

using preferences::Layout;

// Names one state of the copy.
struct Stamp {
    std::string account_key;
    std::uint32_t revision = 0;                               // 0: the service has no layout
    std::optional<Uuid> generation;                           // of the copy, which ends when it is cleared or replaced
    bool operator==(const Stamp&) const = default;
    static const json::Record table;
};

struct CloudLayout {
    Stamp stamp;
    std::optional<Layout> layout;
    bool operator==(const CloudLayout&) const = default;
    static const json::Record table;
};

// Answers the key of the account's copy. Where the account does not sync, the refusal has the service's own code.
Result<std::string> fetch_sync_account(service::PageCall& call);
inline constexpr std::string_view sync_disabled = "library_sync_disabled";

// What was known of the copy before must not contradict the answer.
Result<CloudLayout> fetch_cloud_layout(service::PageCall& call, const std::string& account_key,
                                       const std::optional<CloudLayout>& known = {});
// Sends a layout that was made from `known`, and answers the new state.
Result<CloudLayout> push_cloud_layout(service::PageCall& call, const CloudLayout& known, const Layout& layout);

}
