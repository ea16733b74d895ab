/*
 * Keeps, for each listing, the publication that the player stays with, in a small state file and a
 * copy in `LockedSubscriptions`. Changes go through `write_version_hold`, which writes the file
 * before it touches the copy. `set_version_hold` and `complete_pinned_install` check the
 * subscription first and then call it; `ensure_version_not_held` only reads.
 */
#include "workshop/version_holds.h"
#include "base/clock.h"
#include "base/text.h"
#include "store/state_files.h"
#include <algorithm>

namespace workshop {
namespace {

constexpr auto file = store::workshop_version_holds_file;
constexpr std::size_t most_holds = 200;

}

Result<VersionHolds> read_version_holds(const Path& data_folder) {
    const Path path = data_folder / file.name;
    if (!TRY(find_state_file(path))) return VersionHolds();
    auto holds = TRY(store::read_state_file<VersionHolds>(path, file.limit));
    const auto is_valid = [](const auto& hold) {
        return is_canonical_uuid(hold.first) && is_canonical_uuid(hold.second);
    };
    // One bad id makes the whole file unreadable, and so does a 201st hold; nothing is dropped
    // silently.
    if (holds.size() > most_holds || !std::ranges::all_of(holds, is_valid))
        return fail("The Workshop version preferences could not be read. Keep a copy before repairing them.");
    return holds;
}

bool is_version_held(const VersionHolds& holds, std::string_view listing_id, const Subscription& subscription) {
    const auto hold = holds.find(listing_id);
    return hold != holds.end() && is_installed(subscription, hold->second);
}

Result<> write_version_hold(LockedSubscriptions& state, std::string_view listing_id,
                            std::optional<std::string> publication_id) {
    VersionHolds next = state.holds;
    if (publication_id) {
        next.insert_or_assign(std::string(listing_id), std::move(*publication_id));
    } else {
        const auto held = next.find(listing_id);
        // Releasing what is not held succeeds without a write.
        if (held == next.end()) return {};
        next.erase(held);
    }
    const Path path = state.data_folder / file.name;
    TRY(find_state_file(Path(path).replace_extension("json.tmp")));
    TRY(store::write_state_file(path, next, file.limit));
    // Only now, so a failed write leaves the holds in memory as they were.
    state.holds = std::move(next);
    return {};
}

Result<> set_version_hold(LockedSubscriptions& state, std::string_view listing_id, const std::string& installed,
                          bool held) {
    Subscription* subscription = state.find(listing_id);
    if (!subscription) return fail("Choose an installed Workshop pack.");
    if (subscription->removing || subscription->pending_publication_id || !is_installed(*subscription, installed))
        return fail("The installed Workshop version changed. Refresh before continuing.");
    if (held) return write_version_hold(state, listing_id, installed);
    if (is_version_held(state.holds, listing_id, *subscription)) {
        // Saved before the hold goes: if the second write fails, the hold still stands and the
        // listing is merely due early.
        subscription->next_check_at = now_unix_ms();
        TRY(save_subscriptions(state));
    }
    return write_version_hold(state, listing_id, {});
}

Result<> complete_pinned_install(LockedSubscriptions& state, std::string_view listing_id,
                                 const mod_folder::Pack& installed) {
    const Subscription* subscription = state.find(listing_id);
    // An empty pending id differs from every id too, so an install that was not pending is refused
    // before a hold is written.
    if (!subscription || subscription->removing || subscription->pending_publication_id != installed.publication_id)
        return fail(invalid_subscriptions);
    TRY(write_version_hold(state, listing_id, installed.publication_id));
    return record_check(state, listing_id, Status::installed, installed);
}

Result<> ensure_version_not_held(const LockedSubscriptions& state, std::string_view listing_id,
                                 std::string_view publication_id) {
    const auto found = state.subscriptions.find(listing_id);
    // The order matters: `current` is read only once `is_version_held` has found the held version
    // installed. Choosing the held publication again is allowed.
    if (found == state.subscriptions.end() || !is_version_held(state.holds, listing_id, found->second) ||
        found->second.current->publication_id == publication_id)
        return {};
    return fail("This PC is holding the installed Workshop version. Resume updates before selecting another version.");
}

}
