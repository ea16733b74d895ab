/*
 * Keeps the list of followed packs: reads and validates it, changes single entries and writes the
 * whole map back. Changes need the state from `open_subscriptions`, which holds the lock; each
 * changing function edits the entry in memory and saves before it reports success.
 * `next_due_subscription` chooses what to work on, and `record_check` stores the outcome and the
 * time of the next look. A removal is first only marked, and the entry goes when
 * `forget_subscription` is called. Plain viewing takes no lock and writes nothing.
 */
#include "workshop/subscriptions.h"
#include "base/clock.h"
#include "base/text.h"
#include "mod_folder/pack_slot.h"
#include "store/state_files.h"
#include "workshop/left_listings.h"
#include "workshop/version_holds.h"
#include <algorithm>
#include <tuple>

namespace workshop {

using mod_folder::arrived_bytes, mod_folder::find_own_pack, mod_folder::Pack;
constinit const json::Record Subscription::table = {"Subscription", json::strict, {
    json::required("mods", &Subscription::mods),
    json::defaulted("title", &Subscription::title),
    json::required("current", &Subscription::current),
    json::required("pendingPublicationId", &Subscription::pending_publication_id).unless_empty(),
    json::required("removing", &Subscription::removing),
    json::required("status", &Subscription::status),
    json::required("conflict", &Subscription::conflict).unless_empty(),
    json::required("nextCheckAt", &Subscription::next_check_at)}};

namespace {

// Reading enforces these limits as well. Whatever writes an entry has to keep them, or the next
// read refuses the whole file.
constexpr std::size_t most_subscriptions = 200, longest_title = 120, longest_message = 300;
constexpr std::chrono::milliseconds longest_wait{1'800'000};  // until something is looked at again

// In milliseconds: one minute for the states listed first, five minutes for a retry, and half an
// hour for the rest, such as an installed pack or a held one. No interval may exceed
// `longest_wait`, which is also the bound that `next_due_subscription` hands to `wait_left`.
std::uint64_t recheck_interval(Status status) {
    switch (status) {
        case Status::pending: case Status::game_busy: case Status::downloads_paused: case Status::removing:
            return 60'000;
        case Status::retry: return 300'000;
        default: return longest_wait.count();
    }
}

std::unexpected<Error> invalid() { return fail(invalid_subscriptions); }
std::unexpected<Error> mods_folder_changed() {
    return fail("The original Workshop mods folder changed. Restore that folder before retrying.");
}

// Judges the text of the path alone, so the folder need not exist. "Mods" passes as well as
// "mods"; a path with a trailing slash fails, as its filename is empty.
bool is_mods_path(const Path& path) {
    return path.is_absolute() && same_ignoring_ascii_case(path.filename().native(), "mods") &&
           std::ranges::none_of(path, [](const Path& part) { return part == "." || part == ".."; });
}

bool is_pin(const std::optional<std::string>& pin) { return !pin || is_canonical_uuid(*pin); }

bool is_valid(const std::string& listing_id, const Subscription& subscription) {
    // The binding has to name each field in the order of declaration. A field added to
    // `Subscription` stops this from compiling until it is named here, which is the moment to
    // decide how it is checked.
    const auto& [mods, title, current, pin, removing, status, conflict, next_check_at] = subscription;
    return is_canonical_uuid(listing_id) && is_mods_path(mods) && text_within(title, 0, longest_title) && is_pin(pin) &&
           (!conflict || text_within(*conflict, 0, longest_message)) && (!current || validate_pack(*current));
}

// Held messages come from outside, and one that the file may not have would close all of it.
std::string storable(std::string_view message) { return single_spaced(printable(message, longest_message)); }

const Subscription* find(const LockedSubscriptions& state, std::string_view listing_id) {
    const auto found = state.subscriptions.find(listing_id);
    return found == state.subscriptions.end() ? nullptr : &found->second;
}

// Changes memory only; saving is up to the caller. The pin and the recorded pack stay as they are.
void make_due(Subscription& subscription) {
    subscription.status = Status::pending;
    subscription.conflict.reset();
    subscription.next_check_at = now_unix_ms();
}

// A version with which the player stays is still the one that he has, also where the game has to get it again.
void go_along(Subscription& subscription, const std::string& listing_id, const VersionHolds& holds, const Path& mods) {
    // Also for a pack that is being removed, so that its removal goes on in the folder that the
    // game uses now.
    subscription.mods = mods;
    if (subscription.removing) return;
    // The folder is known again, so this status must not outlast the early returns below. With a
    // recorded pack it becomes installed, otherwise pending.
    if (subscription.status == Status::location_changed)
        subscription.status = subscription.current ? Status::installed : Status::pending;
    if (subscription.pending_publication_id) return;          // how that goes on is up to the player
    auto there = find_own_pack(mods, listing_id, "rtz");
    // The same pack is already in the new folder: nothing has to be fetched, and the next check
    // keeps its time.
    if (there && there == subscription.current) return;
    // Without a hold, the record takes over what the folder has, even if that is nothing. Say A is
    // recorded and the folder is empty: an unheld entry forgets A, a held one keeps it, and both
    // are due at once.
    if (!is_version_held(holds, listing_id, subscription)) subscription.current = std::move(there);
    make_due(subscription);
}

// Answers whether anything is to be written down.
bool go_along(Subscriptions& subscriptions, const VersionHolds& holds, const std::optional<Path>& mods) {
    bool has_moved = false;
    for (auto& [listing_id, one] : subscriptions) {
        // Without a present mods folder, entries keep the one they have. An entry that already
        // names this folder is still taken up if it is marked as moved, because that mark can be
        // cleared now.
        if (!mods || (one.mods == *mods && one.status != Status::location_changed)) continue;
        go_along(one, listing_id, holds, *mods);
        has_moved = true;
    }
    return has_moved;
}

}

constinit const json::Record SubscriptionView::table = {"SubscriptionView", json::strict, {
    json::required("listingId", &SubscriptionView::listing_id),
    json::required("title", &SubscriptionView::title),
    json::required("current", &SubscriptionView::current),
    json::required("pendingPublicationId", &SubscriptionView::pending_publication_id).unless_empty(),
    json::required("removing", &SubscriptionView::removing),
    json::required("status", &SubscriptionView::status),
    json::required("conflict", &SubscriptionView::conflict),
    json::required("nextCheckAt", &SubscriptionView::next_check_at),
    json::required("versionHeld", &SubscriptionView::version_held),
    json::required("arrivedBytes", &SubscriptionView::arrived_bytes).unless_empty(),
    json::required("changing", &SubscriptionView::changing)}};

// ---- the file

Result<bool> find_state_file(const Path& path) {
    const auto kind = files::kind_of(path);
    if (kind != files::Kind::missing && kind != files::Kind::file) return invalid();
    return kind == files::Kind::file;
}

Result<Subscriptions> read_subscriptions(const Path& data_folder) {
    constexpr auto file = store::workshop_subscriptions_file;
    const Path path = data_folder / file.name;
    // No file means that nothing is followed yet, which is no failure.
    if (!TRY(find_state_file(path))) return Subscriptions();
    auto subscriptions = TRY(store::read_state_file<Subscriptions>(path, file.limit));
    // One bad entry refuses the whole file. If it were merely skipped, the next save would write
    // the map without it and lose it for good.
    const auto is_entry_valid = [](const auto& entry) { return is_valid(entry.first, entry.second); };
    if (subscriptions.size() > most_subscriptions || !std::ranges::all_of(subscriptions, is_entry_valid))
        return invalid();
    return subscriptions;
}

Result<LockedSubscriptions> open_subscriptions(const Folders& folders) {
    const Path& data_folder = folders.data;
    const Path path = data_folder / "workshop-subscriptions-v1.lock";
    // Only the refusal matters here: the lock file may be missing or present, but it must not be a
    // link or a folder.
    TRY(find_state_file(path));
    auto lock = files::lock(path);
    // Somebody else holds the lock. This refusal alone carries a code, so callers can tell it from
    // a real failure and try again.
    if (!lock && lock.error() == std::errc::operation_would_block)
        return fail("A Workshop change is in progress. Retry shortly.", subscriptions_busy);
    if (!lock) return fail("Could not open the Workshop subscriptions file.");
    // Read only once the lock is held. Something read earlier could be outdated by now, and saving
    // it would undo another's change.
    auto subscriptions = TRY(read_subscriptions(data_folder));
    auto holds = TRY(read_version_holds(data_folder));
    LockedSubscriptions state{data_folder, std::move(*lock), std::move(subscriptions), std::move(holds)};
    // Holds of packs that nobody follows any more are dropped from memory; this writes nothing to
    // their file.
    std::erase_if(state.holds, [&](const auto& hold) { return !state.subscriptions.contains(hold.first); });
    const bool has_moved = go_along(state.subscriptions, state.holds, folders.mods);
    // A failed save may be ignored, since the file then still has the old folder and the next
    // opening makes the same move again.
    if (has_moved) (void)save_subscriptions(state);           // or with the next change
    return state;
}

Result<std::optional<LockedSubscriptions>> open_existing_subscriptions(const Folders& folders) {
    if (!TRY(find_state_file(folders.data / store::workshop_subscriptions_file.name))) return std::nullopt;
    return TRY(open_subscriptions(folders));
}

Result<> save_subscriptions(const LockedSubscriptions& state) {
    constexpr auto file = store::workshop_subscriptions_file;
    const Path path = state.data_folder / file.name;
    // For "workshop-subscriptions-v1.json" this looks at "workshop-subscriptions-v1.json.tmp",
    // which must be missing or a plain file before anything is written. The extension is replaced
    // in a copy, so `path` stays as it is.
    TRY(find_state_file(Path(path).replace_extension("json.tmp")));
    return store::write_state_file(path, state.subscriptions, file.limit);
}

// Works without the lock, so also while a change is under way. Moves to the present folder are
// made in the returned copy alone.
Result<Subscriptions> look_at_subscriptions(const Folders& folders) {
    auto subscriptions = TRY(read_subscriptions(folders.data));
    go_along(subscriptions, TRY(read_version_holds(folders.data)), folders.mods);
    return subscriptions;
}

Result<std::vector<SubscriptionView>> list_subscriptions(const Folders& folders) {
    const Subscriptions subscriptions = TRY(look_at_subscriptions(folders));
    const auto holds = TRY(read_version_holds(folders.data));
    // `changing` keeps its default of false here, as nothing in the record tells it.
    std::vector<SubscriptionView> views;
    for (const auto& [listing_id, one] : subscriptions)
        views.push_back({listing_id, one.title, one.current, one.pending_publication_id, one.removing, one.status,
                         one.conflict, one.next_check_at, is_version_held(holds, listing_id, one),
                         arrived_bytes(one.mods, listing_id)});
    return views;
}

bool is_installed(const Subscription& subscription, std::string_view publication_id) {
    return subscription.current && subscription.current->publication_id == publication_id;
}

// The pointer goes into the map. It stays good while other entries come and go, but not once its
// own is erased.
Subscription* LockedSubscriptions::find(std::string_view listing_id) {
    const auto found = subscriptions.find(listing_id);
    return found == subscriptions.end() ? nullptr : &found->second;
}

Result<bool> check_mods_folder(const Path& mods) {
    if (!is_mods_path(mods)) return mods_folder_changed();
    const auto kind = files::kind_of(mods);
    if (kind == files::Kind::missing) return false;
    std::error_code failure;
    // `canonical` resolves links, so a path that leads through one differs from the recorded path
    // and is refused. If it fails, it gives an empty path, which differs too.
    if (kind != files::Kind::folder || std::filesystem::canonical(mods, failure) != mods) return mods_folder_changed();
    return true;
}

// ---- what happens to a subscription

Result<> follow_listing(LockedSubscriptions& state, const std::string& listing_id, const Path& mods,
                        std::string_view title, std::optional<std::string> pin) {
    // Trimmed before it is measured and compared, so a title of blanks counts as empty.
    title = trim(title);
    if (!is_canonical_uuid(listing_id) || !text_within(title, 0, longest_title) || !is_pin(pin)) return invalid();
    // A missing folder gives false rather than an error, and that is refused here as well:
    // following needs a folder that exists.
    if (!TRY(check_mods_folder(mods))) return invalid();
    if (Subscription* followed = state.find(listing_id)) {
        if (followed->removing) return fail("Finish unsubscribing before following this Workshop pack again.");
        if (followed->mods != mods)
            return fail("This subscription is bound to another Zelda 64 installation. Unsubscribe there first.");
        // An empty title means to keep the old one, whereas the pin is always replaced, also by
        // none. If neither would change, nothing is written.
        if ((title.empty() || title == followed->title) && pin == followed->pending_publication_id) return {};
        if (!title.empty()) followed->title = title;
        followed->pending_publication_id = std::move(pin);
        return save_subscriptions(state);
    }
    // Counted for new entries only, so those already followed can still be changed at the limit.
    // One more than 200 would make the file unreadable.
    if (state.subscriptions.size() >= most_subscriptions)
        return fail("This Tolvu profile has reached its Workshop subscription limit.");
    // Pending and due now, but with a pin `next_due_subscription` passes it over.
    state.subscriptions[listing_id] = {.mods = mods, .title = std::string(title),
                                       .pending_publication_id = std::move(pin), .next_check_at = now_unix_ms()};
    TRY(save_subscriptions(state));
    // Only after the save, so that a refused one leaves the listing noted as left.
    forget_left_listing(state.data_folder, listing_id);
    return {};
}

Result<> expect_install(LockedSubscriptions& state, std::string_view listing_id) {
    Subscription* subscription = state.find(listing_id);
    if (!subscription) return invalid();
    make_due(*subscription);
    return save_subscriptions(state);
}

// Without a pack, the recorded one and the pin stay, so a failed check doesn't forget what is
// installed. Everything is verified before the first field changes.
Result<> record_check(LockedSubscriptions& state, std::string_view listing_id, Status status,
                      std::optional<Pack> installed, std::optional<std::string> message) {
    Subscription* subscription = state.find(listing_id);
    if (!subscription) return invalid();
    if (installed) {
        // An install that finishes after the player began to unsubscribe must not be recorded as
        // installed.
        if (status != Status::installed || subscription->removing) return invalid();
        TRY(validate_pack(*installed));
        const auto& pin = subscription->pending_publication_id;
        if (pin && *pin != installed->publication_id)
            return fail("The installed Workshop release differs from the collection pin.");
        subscription->current = std::move(installed);
        // The wanted version is there, so the pin is fulfilled and ordinary updates may go on.
        subscription->pending_publication_id.reset();
    }
    subscription->status = status;
    subscription->conflict = message ? std::optional(storable(*message)) : std::nullopt;
    // A retry recorded at 1'000'000 is due at 1'300'000.
    subscription->next_check_at = now_unix_ms() + recheck_interval(status);
    return save_subscriptions(state);
}

std::optional<DueSubscription> next_due_subscription(const LockedSubscriptions& state, bool updates_allowed) {
    const auto is_due = [&](const std::string& listing_id, const Subscription& one) {
        // A hold stops work only while the pack is installed. A held version that has to be
        // fetched again is pending, and therefore still gets its turn.
        const bool stays = one.status == Status::installed && is_version_held(state.holds, listing_id, one);
        const bool may_update = updates_allowed && !one.pending_publication_id && !stays;
        // A held removal waits for the player and is neither removed nor updated. Other removals
        // pass even when updates aren't allowed or a pin is set.
        if (one.status == Status::removal_held || (!one.removing && !may_update)) return false;
        return wait_left(one.next_check_at, longest_wait) == 0;
    };
    // False sorts before true, so removals come first, and then the earliest time: a removal due
    // at 900 goes before an update due at 100. On a tie the first in the order of ids stays.
    const auto turn = [](const auto& entry) { return std::tuple(!entry.second.removing, entry.second.next_check_at); };
    const Subscriptions::value_type* next = nullptr;
    for (const auto& entry : state.subscriptions)
        if (is_due(entry.first, entry.second) && (!next || turn(entry) < turn(*next))) next = &entry;
    // Hands out a copy, which remains usable after the state and its lock are gone.
    return next ? std::optional(DueSubscription{next->first, next->second}) : std::nullopt;
}

Result<> begin_removal(LockedSubscriptions& state, std::string_view listing_id) {
    Subscription* subscription = state.find(listing_id);
    if (!subscription) return invalid();
    // This flag, not the status, is what marks a removal: `record_check` may change the status
    // while the flag stays, until the removal is cancelled or the entry is forgotten.
    subscription->removing = true;
    subscription->status = Status::removing;
    subscription->conflict.reset();
    subscription->next_check_at = now_unix_ms();
    return save_subscriptions(state);
}

Result<> hold_removal(LockedSubscriptions& state, std::string_view listing_id, std::string message) {
    const Subscription* subscription = state.find(listing_id);
    if (!subscription || !subscription->removing) return invalid();
    // `record_check` makes the message fit for the file and saves it.
    return record_check(state, listing_id, Status::removal_held, {}, std::move(message));
}

Result<> begin_held_removal(LockedSubscriptions& state, const std::string& listing_id, const Path& mods,
                            std::string message) {
    if (state.subscriptions.size() >= most_subscriptions) return invalid();
    // Not saved yet: `hold_removal` writes the entry once, complete with its message, and accepts
    // it only because `removing` is set here.
    state.subscriptions[listing_id] = {.mods = mods, .removing = true};
    return hold_removal(state, listing_id, std::move(message));
}

Result<> cancel_held_removal(LockedSubscriptions& state, std::string_view listing_id) {
    Subscription* subscription = state.find(listing_id);
    if (!subscription) return invalid();
    if (!subscription->removing || subscription->status != Status::removal_held)
        return fail("Only a held Workshop removal can be cancelled.");
    // The recorded pack was kept throughout, so the entry simply goes on as followed, with its
    // next check in five minutes.
    subscription->removing = false;
    TRY(record_check(state, listing_id, Status::retry));
    forget_left_listing(state.data_folder, listing_id);
    return {};
}

Result<> forget_subscription(LockedSubscriptions& state, std::string_view listing_id) {
    const auto found = state.subscriptions.find(listing_id);
    if (found == state.subscriptions.end() || !found->second.removing) return invalid();
    // The entry goes last. If one of these two steps fails, it is still marked as being removed
    // and the removal can be repeated.
    TRY(write_version_hold(state, listing_id, {}));
    TRY(remember_left_listing(state.data_folder, listing_id));
    // `listing_id` may be a view of the erased key, so it must not be used after this.
    state.subscriptions.erase(found);
    return save_subscriptions(state);
}

Result<> clear_paused_install(LockedSubscriptions& state, std::string_view listing_id, std::string_view installed,
                              std::string_view pinned) {
    Subscription* subscription = state.find(listing_id);
    if (!subscription) return fail("Choose a paused Workshop install.");
    // Both versions that the player decided about must still be the recorded ones. An entry
    // without a pin never equals `pinned`, so it is refused too.
    if (subscription->removing || subscription->pending_publication_id != pinned ||
        !is_installed(*subscription, installed))
        return fail("The paused Workshop install changed. Refresh before continuing.");
    subscription->pending_publication_id.reset();
    // Given no pack, this keeps the installed one and clears what held it.
    return record_check(state, listing_id, Status::installed);
}

Result<> ensure_installed_unchanged(const LockedSubscriptions& state, std::string_view listing_id, const Path& mods,
                                    std::string_view installed, std::string_view pin) {
    const Subscription* one = find(state, listing_id);
    // No recorded pin counts as a match. If A is asked for, none or A passes, and B is refused.
    if (one && !one->removing && one->mods == mods && is_installed(*one, installed) &&
        one->pending_publication_id.value_or(std::string(pin)) == pin)
        return {};
    return fail("The installed Workshop version changed. Refresh it or finish the paused install first.");
}

Result<> ensure_repairable(const LockedSubscriptions& state, std::string_view listing_id, const Path& mods) {
    const Subscription* one = find(state, listing_id);
    // `current` isn't looked at, so an entry without a recorded pack passes as well.
    if (one && one->mods == mods && !one->removing && !one->pending_publication_id) return {};
    return fail("Choose an installed subscription in its original mods folder before repairing. "
                "Finish any pending collection install or removal first.");
}

}
