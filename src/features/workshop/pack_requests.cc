/*
 * Carries out the player's requests for Workshop packs. Ids are checked for their form before
 * anything is opened, then the subscriptions are opened and the pack's files are compared or
 * changed. An install looks at the game, finds the publication, follows the listing, and only then
 * downloads, so that a failure has a subscription to be recorded on. The library lock is taken for
 * short looks, not for the download, which is why the game is compared with the first look again
 * later.
 */
#include "workshop/pack_requests.h"
#include "base/text.h"
#include "service/requests.h"
#include "workshop/guards.h"
#include "workshop/install.h"
#include "workshop/outcome.h"
#include "workshop/turn.h"
#include "workshop/version_holds.h"

namespace workshop {

using mod_folder::Pack, mod_folder::PackSlot;

namespace {

// Answers with a copy of what the game looks like now, and the lock is gone on return. Callers
// that act on it later pass it to `ensure_same_game`.
Result<WorkshopGame> look_at_game(Store& store, bool for_download) {
    const auto core = TRY(storage::lock_after_brief_work(store, game_id));
    if (for_download) TRY(ensure_downloads_allowed(*core));
    return resolve_workshop_game(*core);
}

// Compares twice: the game as it is before the folder is resolved, and the installation that
// resolving it with `true` answers. Either difference stops the install before the listing is
// followed.
Result<> make_mods_folder(Store& store, const WorkshopGame& expected) {
    const auto core = TRY(storage::lock_after_brief_work(store, game_id));
    TRY(ensure_same_game(*core, expected));
    if (same_installation(TRY(resolve_workshop_game(*core, true)), expected)) return {};
    return fail("The Zelda 64 installation changed. Reopen the Workshop listing.");
}

Result<> prepare_repair(const LockedSubscriptions& state, Store& store, const std::string& listing_id,
                        const WorkshopGame& game) {
    // Asked before the slot is opened, so a refusal leaves folder and game unclaimed. The game is
    // compared once more under the lock that `hold_game` takes, since it may have changed since
    // the first look.
    TRY(ensure_repairable(state, listing_id, game.mods));
    return back_up_for_repair(TRY(ModsChange::begin(
        store, game_id, TRY(PackSlot::open(game.mods, listing_id, "rtz")),
        [&](const Core& core) { return ensure_same_game(core, game); })));
}

// Nothing when that one is not offered: as the newest, or else as an earlier one.
Result<std::optional<PublicationPlan>> find_publication(net::Client& client, const std::stop_token& stop,
                                                        const std::string& listing_id,
                                                        const std::string& publication_id, bool is_earlier) {
    auto plan = TRY(unless_stopped(stop, fetch_current_publication(
        client, stop, listing_id, is_earlier ? std::optional(publication_id) : std::nullopt)));
    // Asked for the newest, the service may answer with a later publication than the player chose.
    // That counts as not found, so he never gets a version that he did not pick.
    if (plan && plan->pack.publication_id != publication_id) plan.reset();
    return plan;
}

std::unexpected<Error> not_installed() {
    return fail("Install the current reviewed Workshop pack before confirming it.");
}

// Whether the player has that very version in the game, as it was published.
Result<> ensure_installed(Store& store, const std::string& listing_id, const std::string& publication_id) {
    const WorkshopGame game = TRY(look_at_game(store, false));
    auto state = TRY(open_existing_for_player(store));
    const Subscription* followed = state ? state->find(listing_id) : nullptr;
    // The subscription has to belong to the folder that the game uses now. A pack followed in
    // another folder does not count as installed, even if its file is intact there.
    if (!followed || followed->removing || followed->mods != game.mods || !is_installed(*followed, publication_id) ||
        !TRY(check_mods_folder(game.mods)))
        return not_installed();
    const auto slot = TRY(PackSlot::open(game.mods, listing_id, "rtz"));
    // The record alone is not enough: the file itself is compared, so a pack that was changed by
    // hand is refused.
    if (!TRY(slot.is_intact(*followed->current))) return not_installed();
    return {};
}

}

Result<std::vector<SubscriptionView>> workshop_subscriptions(Store& store) {
    const Folders folders = TRY(folders_of(store));
    auto packs = TRY(list_subscriptions(folders));
    const auto core = TRY(store.lock());
    for (auto& pack : packs) {
        pack.changing = storage::who_is_busy(*core, pack.listing_id).has_value();
        // Without a mods folder the stored status says nothing about the present, so it is
        // replaced, and the details that belonged to it are cleared. A pack that is being removed
        // keeps its own status.
        if (folders.mods || pack.removing) continue;
        pack.status = Status::location_changed;
        pack.conflict.reset();
        pack.arrived_bytes.reset();
    }
    return packs;
}

Result<Pack> install_workshop_pack(Store& store, net::Client& client, Reports& reports, std::stop_token stop,
                                   std::string listing_id, std::string publication_id, std::optional<std::string> title,
                                   std::optional<std::string> accepted_overlap, std::optional<bool> collection_pin,
                                   std::optional<bool> repair, std::optional<std::string> restore_from) {
    // A flag that was not sent counts as false.
    const bool is_pinned = collection_pin == true, repairs = repair == true, restores = restore_from.has_value();
    if (!is_canonical_uuid(listing_id) || !is_canonical_uuid(publication_id))
        return fail("Choose a current Workshop publication.");
    if (accepted_overlap && !is_sha256_text(*accepted_overlap))
        return fail("Review the current Workshop overlap before installing.");
    // A restore names two different versions and fixes the version itself, so it cannot be
    // combined with a pin or a repair.
    if (restores && (!is_canonical_uuid(*restore_from) || restore_from == publication_id || is_pinned || repairs))
        return fail("Choose a previously reviewed Workshop version to restore over the installed pack.");

    const WorkshopGame game = TRY(look_at_game(store, true));
    auto state = TRY(open_for_player(store));
    TRY(restores ? ensure_installed_unchanged(state, listing_id, game.mods, *restore_from, publication_id)
                 : ensure_version_not_held(state, listing_id, publication_id));
    // Registered under the listing's id, not the game's: `workshop_subscriptions` looks for that
    // id to set `changing`. `stop` is moved away here, so what follows has to use
    // `operation->stop`.
    const auto operation = TRY(storage::BusyGame::begin(store, listing_id, std::move(stop)));
    bool is_earlier = restores;
    auto plan = TRY(find_publication(client, operation->stop, listing_id, publication_id, is_earlier));
    const Subscription* followed = state.find(listing_id);
    // If the player holds version 1 and the newest is 2, the first search for 1 finds 2 and
    // answers nothing. This second one asks for 1 by its id. Without a hold the request fails as
    // outdated.
    if (!plan && followed && is_version_held(state.holds, listing_id, *followed)) {
        is_earlier = true;                                    // what the player has can be repaired beside a newer one
        plan = TRY(find_publication(client, operation->stop, listing_id, publication_id, is_earlier));
    }
    if (!plan) return publication_changed();
    // Comes after the plan is found, so the player's file is not moved aside for a version that
    // cannot be had.
    if (repairs) TRY(prepare_repair(state, store, listing_id, game));
    TRY(make_mods_folder(store, game));
    // A pin or a restore ties the subscription to this publication. A plain install passes
    // nothing.
    TRY(follow_listing(state, listing_id, game.mods, title.value_or(""),
                       is_pinned || restores ? std::optional(publication_id) : std::nullopt));
    if (!is_pinned && !restores) (void)expect_install(state, listing_id);

    // Given to the installer to call, so the hold of a restored version is written as part of the
    // install. For the others it succeeds and does nothing.
    const auto hold = [&] { return restores ? write_version_hold(state, listing_id, publication_id) : Result<>(); };
    auto installed = install_pack_under_lock({store, client, reports, operation->stop, game, listing_id,
                                              std::move(*plan), std::move(accepted_overlap), is_earlier, hold});
    // The caller gets the error of the install, also when recording it fails.
    if (!installed) {                                         // which a full disk may not let it write down
        (void)record_install_failure(state, store, client, listing_id, installed.error());
        return installed;
    }
    TRY(restores ? complete_pinned_install(state, listing_id, *installed)
                 : record_check(state, listing_id, Status::installed, *installed));
    return installed;
}

Result<PackRemoval> unsubscribe_workshop_pack(Store& store, std::string listing_id) {
    if (!is_canonical_uuid(listing_id)) return fail("Choose a Workshop listing.");
    auto state = TRY(open_existing_for_player(store));
    const Subscription* followed = state ? state->find(listing_id) : nullptr;
    if (!followed) return PackRemoval::was_absent;
    // Its result is looked at only if the removal fails. A removal that succeeds forgets the
    // subscription and no longer needs this record, but a failed one must not promise a retry that
    // was not saved.
    const auto begun = begin_removal(*state, listing_id);
    auto removed = remove_unsubscribed_pack(store, listing_id, followed->mods);
    if (removed) {                                            // that alone may make room on the disk for a record
        TRY(forget_subscription(*state, listing_id));
        return removed;
    }
    TRY(begun);
    const bool is_held = TRY(record_removal_failure(*state, store, listing_id, removed.error()));
    // A held removal gives back its own reason, because the text below would promise a retry that
    // does not come by itself.
    if (is_held) return removed;
    return fail("Unsubscribe is saved and will retry. " + removed.error().text);
}

Result<> keep_workshop_subscription(Store& store, std::string listing_id) {
    if (!is_canonical_uuid(listing_id)) return fail("Choose a Workshop listing.");
    auto state = TRY(open_existing_for_player(store));
    // Here a missing subscription is an error, while unsubscribing from one counts as done.
    if (!state) return fail("The subscription is missing.");
    return cancel_held_removal(*state, listing_id);
}

Result<> set_workshop_version_hold(Store& store, std::string listing_id, std::string installed, bool held) {
    if (!is_canonical_uuid(listing_id) || !is_canonical_uuid(installed))
        return fail("Choose the installed version of a Workshop pack.");
    auto state = TRY(open_existing_for_player(store));
    if (!state) return fail("Choose an installed Workshop pack.");
    return set_version_hold(*state, listing_id, installed, held);
}

Result<> cancel_workshop_pending_install(Store& store, std::string listing_id, std::string installed,
                                         std::string pending) {
    if (!is_canonical_uuid(listing_id) || !is_canonical_uuid(installed) || !is_canonical_uuid(pending))
        return fail("Choose a paused Workshop install.");
    const auto unverified = fail("The previous installed copy could not be verified. "
                                 "Resume the exact paused install or remove the pack.");
    auto state = TRY(open_existing_for_player(store));
    const Subscription* followed = state ? state->find(listing_id) : nullptr;
    // Both ids must still match what is stored. A request made from an outdated view would
    // otherwise cancel another install than the one the player saw.
    if (!followed || followed->removing || followed->pending_publication_id != pending ||
        !is_installed(*followed, installed) || !TRY(check_mods_folder(followed->mods)))
        return unverified;
    {
        // The slot lives only in this block, so it is closed before the subscription is written.
        // The files come first: if this fails, the subscription still names the paused install and
        // the player can try again.
        const auto slot = TRY(PackSlot::open(followed->mods, listing_id, "rtz"));
        if (!TRY(slot.cancel_pending_install(*followed->current, pending))) return unverified;
    }
    return clear_paused_install(*state, listing_id, installed, pending);
}

Result<json::Value> confirm_workshop_feedback_access(Store& store, net::Client& client, std::string listing_id,
                                                     std::string publication_id, std::string account_key) {
    if (!is_canonical_uuid(listing_id) || !is_canonical_uuid(publication_id))
        return fail("Choose the installed Workshop pack.");
    auto caller = TRY(account::community_caller(store));
    if (!caller.token) return std::unexpected(account::account_changed_listing_error());
    // Checked on this computer before the service is called. The listing's id serves only this
    // check and is not sent, while the publication's id is.
    TRY(ensure_installed(store, listing_id, publication_id));
    return service::call_community_area(
        client, store, account::marketplace_packages, caller, "workshop-feedback-access",
        json::Object{{"accountKey", std::move(account_key)}, {"publicationId", std::move(publication_id)}});
}

}
