/*
 * Runs passes over the followed packs. A pass opens the stored subscriptions, settles what an
 * interrupted change left behind and then takes up at most one that is due: it finishes the
 * removal, or fetches and installs the current publication. What came of it goes back into the
 * same LockedSubscriptions, from which a later pass goes on.
 */
#include "workshop/worker.h"
#include "base/workers.h"
#include "workshop/guards.h"
#include "workshop/install.h"
#include "workshop/outcome.h"
#include "workshop/requirements.h"
#include "workshop/version_holds.h"

namespace workshop {
namespace {

constexpr std::chrono::seconds between_passes{30};

// Gives the game its pack back where a change was cut off between the old one and the new one.
Result<> undo_cut_off_change(Store& store, const std::string& listing_id, const Path& mods) {
    const auto game = TRY(storage::Operation::begin(store, std::string(game_id)));
    const auto slot = TRY(PackSlot::open(mods, listing_id, "rtz"));
    const auto activation = TRY(slot.lock_activation());
    // Reached with the game held and the slot's activation locked; if either cannot be had, TRY
    // leaves before anything is moved.
    TRY(slot.withdraw_change());
    return {};
}

// Going back to an earlier version was cut off when the pack was in its place already.
Result<> record_finished_restore(LockedSubscriptions& state, const std::string& listing_id,
                                 const Subscription& followed) {
    if (followed.removing || !followed.current || !followed.pending_publication_id) return {};
    const auto slot = TRY(PackSlot::open(followed.mods, listing_id, "rtz"));
    const auto [current, change] = TRY(slot.receipt());
    // A change that was begun names the pack it was bringing, which counts before the old receipt.
    // Waiting for publication 7, a ready change from 5 to 7 is recorded if the slot inspects as
    // installed; one that is not ready is left alone.
    const auto& latest = change ? change->next : current;
    const bool is_wanted = latest && latest->publication_id == followed.pending_publication_id;
    if (!is_wanted || (change && !change->ready) || TRY(slot.inspect(*latest)) != PackState::installed) return {};
    return complete_pinned_install(state, listing_id, *latest);
}

Result<std::optional<LockedSubscriptions>> open_settled_subscriptions(Store& store) {
    const Path data_folder = TRY(store.read([](const Core& core) { return core.data_folder; }));
    auto state = TRY(open_existing_subscriptions(data_folder));
    if (!state) return state;
    for (const auto& [listing_id, followed] : state->subscriptions) {
        // The undoing comes first, so that the restore is judged by what is then in place.
        // Failures are dropped, so that one listing does not hold up the others.
        if (is_between_packs(followed.mods, listing_id)) (void)undo_cut_off_change(store, listing_id, followed.mods);
        (void)record_finished_restore(*state, listing_id, followed);
    }
    return state;
}

Result<PackRemoval> remove_from(const Path& mods, std::string_view listing_id) {
    if (!TRY(check_mods_folder(mods))) return PackRemoval::was_absent;
    return remove_pack(TRY(PackSlot::open(mods, listing_id, "rtz")), workshop_mod_game);
}

Result<> finish_removal(LockedSubscriptions& state, Store& store, const DueSubscription& due) {
    // The pack goes before its subscription is forgotten. Cut off in between, the subscription
    // still asks for removal, and a later pass finds the pack absent and forgets it then.
    const auto removed = remove_unsubscribed_pack(store, due.listing_id, due.subscription.mods);
    if (removed) return forget_subscription(state, due.listing_id);
    TRY(record_removal_failure(state, store, due.listing_id, removed.error()));
    return {};
}

// The game in whose folder the pack belongs, or why nothing can be done there now.
std::expected<WorkshopGame, Status> game_of(const Core& core, const Subscription& subscription) {
    if (storage::who_has_files(core, game_id)) return std::unexpected(Status::game_busy);
    if (are_downloads_paused(core)) return std::unexpected(Status::downloads_paused);
    auto game = resolve_workshop_game(core);
    // If the game's mods folder is no longer the recorded one, nothing is installed in the new
    // place.
    if (!game || game->mods != subscription.mods) return std::unexpected(Status::location_changed);
    return std::move(*game);
}

Result<> update(LockedSubscriptions& state, Store& store, net::Client& client, std::stop_token stop,
                const DueSubscription& due) {
    const std::string& listing_id = due.listing_id;
    auto game = game_of(*TRY(store.lock()), due.subscription);
    if (!game) return record_check(state, listing_id, game.error());
    const auto operation = TRY(storage::Operation::begin(store, listing_id, std::move(stop)));
    auto plan = fetch_current_publication(client, listing_id);
    // A client that has ended says nothing about the publication, so the subscription keeps its
    // last check.
    if (client.has_ended()) return {};
    if (!plan) return record_check(state, listing_id, classify_workshop_failure(store, plan.error()));
    if (!*plan) return record_check(state, listing_id, Status::publication_held);
    auto installed = install_pack_under_lock({.store = store, .client = client, .stop = operation->stop,
                                              .game = std::move(*game), .listing_id = listing_id,
                                              .plan = std::move(**plan)});
    if (!installed) return record_install_failure(state, store, client, listing_id, installed.error());
    return record_check(state, listing_id, Status::installed, std::move(*installed));
}

}

Result<PackRemoval> remove_unsubscribed_pack(Store& store, std::string_view listing_id, const Path& mods) {
    const auto game = TRY(storage::Operation::begin(store, std::string(game_id)));
    const auto present = TRY(present_mods_folder(store));
    // Searched by itself if it differs from the recorded folder; otherwise the same pack would be
    // removed twice.
    const auto in_game = present && present != mods ? TRY(remove_from(*present, listing_id)) : PackRemoval::was_absent;
    const auto in_recorded = TRY(remove_from(mods, listing_id));
    for (const Path& retained : TRY(retained_mods_folders(store)))
        if (find_own_pack(retained, listing_id, "rtz")) (void)remove_from(retained, listing_id);
    // The present folder's answer counts unless nothing was there: kept_local_copy there and
    // removed in the recorded folder give kept_local_copy.
    return in_game == PackRemoval::was_absent ? in_recorded : in_game;
}

Result<> workshop_worker_pass(Store& store, net::Client& client, std::stop_token stop) {
    auto state = TRY(open_settled_subscriptions(store));
    if (!state) return {};
    const bool may_update = !TRY(store.read(are_downloads_paused));
    const auto due = next_due_subscription(*state, may_update);
    if (!due) return {};
    if (due->subscription.removing) return finish_removal(*state, store, *due);
    return update(*state, store, client, stop, *due);
}

void keep_packs_current(Store& store, net::Client& client, std::stop_token stop) {
    (void)open_settled_subscriptions(store);                  // at once: the game may be played before the first pass
    // The wait comes before each pass, the first included. A failed pass is dropped, and the next
    // one starts from what is stored.
    for (Bell nobody; nobody.wait(stop, between_passes);) (void)workshop_worker_pass(store, client, stop);
}

}
