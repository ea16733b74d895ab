/*
 * Looks after the followed packs in a loop of passes. Each pass enters itself as upkeep, opens the
 * subscriptions, mends what was cut off earlier, and then handles at most one due subscription, by
 * a removal or an update. The upkeep's stop token is handed down to `update`, so a player's
 * request can end a download. `Rests` lives across the passes and carries check times that the
 * file may lack.
 */
#include "workshop/worker.h"
#include "base/workers.h"
#include "downloads/waits.h"
#include "workshop/guards.h"
#include "workshop/install.h"
#include "workshop/outcome.h"
#include "workshop/pack_removal.h"
#include "workshop/turn.h"
#include "workshop/version_holds.h"

namespace workshop {

using mod_folder::is_between_packs, mod_folder::PackSlot, mod_folder::PackState;

namespace {

constexpr std::chrono::seconds between_passes{30};

// Gives the game its pack back where a change was cut off between the old one and the new one.
Result<> undo_cut_off_change(Store& store, const std::string& listing_id, const Path& mods) {
    const auto change = TRY(ModsChange::begin(store, game_id, TRY(PackSlot::open(mods, listing_id, "rtz"))));
    TRY(change.slot.withdraw_change());
    return {};
}

// Going back to an earlier version, or a collection's install, was cut off when the pack was in its place already.
Result<> record_finished_install(LockedSubscriptions& state, const std::string& listing_id,
                                 const Subscription& followed) {
    if (followed.removing || !followed.current || !followed.pending_publication_id) return {};
    const auto slot = TRY(PackSlot::open(followed.mods, listing_id, "rtz"));
    const auto [current, change] = TRY(slot.receipt());
    const auto& latest = change ? change->next : current;
    const bool is_wanted = latest && latest->publication_id == followed.pending_publication_id;
    // All of this must hold: the receipt names the wanted publication, a change still under way is
    // marked ready, and `inspect` finds the pack installed. Otherwise the pending install is left
    // as it is.
    if (!is_wanted || (change && !change->ready) || TRY(slot.inspect(*latest)) != PackState::installed) return {};
    return record_check(state, listing_id, Status::installed, *latest);
}

Result<std::optional<LockedSubscriptions>> open_settled_subscriptions(Store& store) {
    auto state = TRY(open_existing_subscriptions(TRY(folders_of(store))));
    if (!state) return state;
    for (const auto& [listing_id, followed] : state->subscriptions) {
        // A pack that cannot be mended does not keep the others from their turn.
        if (is_between_packs(followed.mods, listing_id)) (void)undo_cut_off_change(store, listing_id, followed.mods);
        (void)record_finished_install(*state, listing_id, followed);
    }
    take_out_left_packs(store, *state);
    return state;
}

Result<> finish_removal(LockedSubscriptions& state, Store& store, const DueSubscription& due) {
    const auto removed = remove_unsubscribed_pack(store, due.listing_id, due.subscription.mods);
    // The subscription is forgotten only after its pack is gone, so that a failed removal can be
    // tried again. A failure that was recorded counts as done.
    if (removed) return forget_subscription(state, due.listing_id);
    TRY(record_removal_failure(state, store, due.listing_id, removed.error()));
    return {};
}

// The game in whose folder the pack belongs, or why nothing can be done there now.
std::expected<WorkshopGame, Status> game_of(const Core& core, const Subscription& subscription) {
    if (storage::who_has_files(core, game_id)) return std::unexpected(Status::game_busy);
    if (downloads::why_nothing_comes(core)) return std::unexpected(Status::downloads_paused);
    auto game = resolve_workshop_game(core, true);
    if (!game || game->mods != subscription.mods) return std::unexpected(Status::location_changed);
    return std::move(*game);
}

// What makes way for the player is still due.
Result<> update(LockedSubscriptions& state, Store& store, net::Client& client, Reports& reports,
                const std::stop_token& makes_way, const DueSubscription& due) {
    const std::string& listing_id = due.listing_id;
    // The lock lasts only for this statement, so the network is asked without it.
    auto game = game_of(*TRY(storage::lock_after_brief_work(store, game_id)), due.subscription);
    if (!game) return record_check(state, listing_id, game.error());
    const auto operation = TRY(storage::BusyGame::begin(store, listing_id, makes_way,
                                                        storage::BusyGame::Takes::a_moment));
    auto plan = fetch_current_publication(client, operation->stop, listing_id);
    // What the player stays with comes again where the game lacks it, also beside a newer one.
    const auto held = is_version_held(state.holds, listing_id, due.subscription)
        ? std::optional(due.subscription.current->publication_id) : std::nullopt;
    // Say A is held. If the listing offers A, the first plan serves; if it offers B or nothing, A
    // is asked for by its id. A failed first answer is not followed by a second question.
    const bool restores = held && plan && (!*plan || (*plan)->pack.publication_id != held);
    if (restores) plan = fetch_current_publication(client, operation->stop, listing_id, held);
    // Checked before the plan, since an interrupted fetch would otherwise be recorded as a failure
    // of the listing.
    if (client.has_ended() || makes_way.stop_requested()) return {};
    if (!plan) return record_check(state, listing_id, classify_workshop_failure(store, plan.error()));
    if (!*plan) return record_check(state, listing_id, Status::publication_held);
    auto installed = install_pack_under_lock({.store = store, .client = client, .reports = reports,
                                              .stop = operation->stop, .game = std::move(*game),
                                              .listing_id = listing_id,
                                              .plan = std::move(**plan), .restores = restores,
                                              .asker = downloads::Asker::launcher});
    if (!installed && makes_way.stop_requested()) return {};
    if (!installed) return record_install_failure(state, store, client, listing_id, installed.error());
    return record_check(state, listing_id, Status::installed, std::move(*installed));
}

}

Result<> workshop_worker_pass(Store& store, net::Client& client, Reports& reports, Rests& rests, std::stop_token stop) {
    // Declared before `state` and so destroyed after it: as long as the subscriptions are open, a
    // player finds this entry to stop.
    const auto upkeep = TRY(begin_upkeep(store, std::move(stop)));
    auto state = TRY(open_settled_subscriptions(store));
    if (!state) return {};
    for (auto& [listing_id, followed] : state->subscriptions) {
        Rest& rest = rests[listing_id];
        // Say the file holds 1000 and a failure moved the time to 5000 in memory only. The rest is
        // then {1000, 5000}, and 5000 counts while the file still says 1000. Once it says 7000,
        // the rest becomes {7000, 7000}.
        if (rest.written != followed.next_check_at) rest = {followed.next_check_at, followed.next_check_at};
        followed.next_check_at = rest.until;
    }
    const bool may_update = !TRY(store.read(downloads::why_nothing_comes));
    const auto due = next_due_subscription(*state, may_update);
    if (!due) return {};
    auto done = due->subscription.removing ? finish_removal(*state, store, *due)
                                           : update(*state, store, client, reports, upkeep->stop, *due);
    // The next pass opens the subscriptions anew, so the time in memory would be lost with
    // `state`. A subscription that was forgotten has none to keep.
    if (const auto* followed = state->find(due->listing_id); !done && followed)
        rests[due->listing_id].until = followed->next_check_at;
    return done;
}

void keep_packs_current(Store& store, net::Client& client, Reports& reports, std::stop_token stop) {
    // This upkeep ends with the `if`, before the loop, where each pass begins its own.
    if (const auto upkeep = begin_upkeep(store, stop))
        (void)open_settled_subscriptions(store);              // at once: the game may be played before the first pass
    Rests rests;
    for (Bell nobody; nobody.wait(stop, between_passes);)
        (void)workshop_worker_pass(store, client, reports, rests, stop);
}

}
