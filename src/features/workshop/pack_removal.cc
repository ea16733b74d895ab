/*
 * Removes a pack's file together with its record, in steps that a later run can pick up. The way
 * in for a listing goes through `remove_from`, which claims slot, folder and game as a
 * `ModsChange` and hands them to `remove_pack`. The folder in play comes first, then the retained
 * ones. Packs that came back after the player had left them go the same way, repeated until a pass
 * frees nothing more.
 */
#include "workshop/pack_removal.h"
#include "workshop/compatibility.h"
#include "workshop/game.h"
#include "workshop/held.h"
#include "workshop/left_listings.h"
#include "workshop/turn.h"
#include <algorithm>

namespace workshop {

using namespace mod_folder;

namespace {

// A removal that was cut off before it moved anything starts over: mods that require the pack may have come since.
Result<> forget_untouched_removal(const PackSlot& slot) {
    Receipt receipt = TRY(slot.receipt());
    const bool is_removal = receipt.pending && !receipt.pending->next;
    // Nothing was moved if no retired file exists and the pack's file is still in place. Otherwise
    // the pending record stays for `withdraw_change` to deal with.
    if (!is_removal || TRY(inspect_file(slot.retired())) || !TRY(inspect_file(slot.pack_file()))) return {};
    receipt.pending.reset();
    return slot.write(receipt);
}

Result<PackRemoval> remove_from(Store& store, const Path& mods, std::string_view listing_id,
                                std::optional<std::string_view> mod_game) {
    if (!TRY(check_mods_folder(mods))) return PackRemoval::was_absent;
    return remove_pack(TRY(ModsChange::begin(store, game_id, TRY(PackSlot::open(mods, listing_id, "rtz")))), mod_game);
}

}

Result<PackRemoval> remove_pack(const ModsChange& change, std::optional<std::string_view> mod_game) {
    const PackSlot& slot = change.slot;
    TRY(forget_untouched_removal(slot));
    Receipt receipt = TRY(slot.withdraw_change());
    if (!receipt.current) return PackRemoval::was_absent;

    // A file that cannot be compared counts as not ours, because deleting a player's file is worse
    // than leaving a pack behind.
    const bool is_own = receipt.current->version != local_copy &&
                        file_matches_pack(slot.pack_file(), *receipt.current).value_or(false);
    // Only the record goes here. The file is not touched, and its presence decides between the two
    // answers.
    if (!is_own) {
        receipt.current.reset();
        TRY(slot.write(receipt));
        const bool is_gone = files::kind_of(slot.pack_file()) == files::Kind::missing;
        return is_gone ? PackRemoval::was_absent : PackRemoval::kept_local_copy;
    }

    if (mod_game) TRY(TRY(check_pack_removal(slot.pack_file(), *mod_game)).ensure_unchanged());
    // The missing `next` is what marks a removal, and `forget_untouched_removal` recognizes it by
    // that. It is written before the file is moved, so a cut-off removal leaves a trace.
    receipt.pending = Change{.next = {}, .retire_owned = true, .ready = true};
    if (slot.write(receipt)) {
        TRY(slot.settle_change());
    } else {                                                  // a full disk takes a record only when the pack is gone
        if (files::remove(slot.pack_file())) return fail(change_unfinished);
        TRY(slot.write({}));
    }
    return PackRemoval::removed;
}

Result<PackRemoval> remove_unsubscribed_pack(Store& store, std::string_view listing_id, const Path& mods) {
    // This lock ends with the statement. It refuses early, and the hold is taken only later, in
    // `ModsChange::begin`, which locks the library again.
    TRY(storage::ensure_game_not_busy(*TRY(storage::lock_after_brief_work(store, game_id)), game_id));
    const bool is_played = TRY(folders_of(store)).mods == mods;
    const auto mod_game = is_played ? std::optional(workshop_mod_game) : std::nullopt;
    const auto removed = TRY(remove_from(store, mods, listing_id, mod_game));
    // Reached only when the folder above gave no error, so a refused removal leaves the retained
    // versions alone as well. A failure in one of these does not change the answer.
    for (const Path& retained : TRY(retained_mods_folders(store)))
        if (has_record(retained, listing_id)) (void)remove_from(store, retained, listing_id, std::nullopt);
    return removed;
}

// The listings that the player had left, and whose packs the game has again.
static LeftListings returned_listings(const Folders& folders, const Subscriptions& subscriptions) {
    if (!folders.mods) return {};
    LeftListings left = read_left_listings(folders.data);
    // An id stays in the list only if nobody follows it and the mods folder has a record of it.
    std::erase_if(left, [&](const std::string& id) {
        return subscriptions.contains(id) || !has_record(*folders.mods, id);
    });
    return left;
}

void take_out_left_packs(Store& store, LockedSubscriptions& state) {
    const auto folders = folders_of(store);
    LeftListings left = folders ? returned_listings(*folders, state.subscriptions) : LeftListings();
    std::map<std::string, Error> refusals;                    // they may need each other: each try may free others
    const auto leaves = [&](const std::string& id) {
        const auto removed = remove_unsubscribed_pack(store, id, *folders->mods);
        if (!removed) refusals.insert_or_assign(id, removed.error());
        return removed.has_value();
    };
    // With A and B left and B requiring A, the first pass refuses A and removes B, the second
    // removes A, and the third removes nothing and ends the loop. Whatever remains was refused in
    // the last pass, so `refusals` has an entry for it.
    while (std::erase_if(left, leaves) > 0) {}
    for (const std::string& id : left)
        if (auto& refusal = refusals.at(id); refusal.code == removal_code)
            (void)begin_held_removal(state, id, *folders->mods, std::move(refusal.text));
}

void take_out_left_packs(Store& store, std::string_view game) {
    if (game != game_id) return;
    const auto folders = folders_of(store);
    const auto followed = folders ? look_at_subscriptions(*folders) : fail("");
    // A first look that spares opening the subscriptions when there is nothing to take out. The
    // other overload works out the list again from the opened state.
    if (!followed || returned_listings(*folders, *followed).empty()) return;
    if (auto state = open_existing_for_player(store); state && *state) take_out_left_packs(store, **state);
}

Result<> back_up_for_repair(const ModsChange& change) {
    return change.slot.back_up_modified(TRY(change.slot.withdraw_change()));
}

}
