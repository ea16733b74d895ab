/*
 * Carries out what the player asks for a mod, and what has to happen to mods without him. Each
 * change works on the registry inside its ModChange, alters it in memory and writes it with save.
 * Subscribing and the hourly updates meet in run_queued_mod_download, which asks whether the mod
 * may come, installs it and notes the outcome. Unsubscribing and the clearing of left mods meet in
 * remove_files. The two functions that run without an order take the turn in ChangeLock
 * themselves, while run_source_mod_action does not touch that lock.
 */
#include "mods/actions.h"
#include "base/clock.h"
#include "base/text.h"
#include "base/workers.h"
#include "catalogue/mod_adapters.h"
#include "library/document.h"
#include "mods/download.h"
#include "mods/installation.h"
#include "mods/native_bundle.h"
#include "storage/busy.h"
#include "workshop/held.h"
#include "workshop/pack_removal.h"
#include <algorithm>
#include <fmt/ranges.h>
#include <ranges>

namespace mods {

using workshop::PackRemoval;

namespace {

Result<> save(const ModChange& change) { return save_subscription_registry(change.data_folder, change.registry); }

// The subscribed mods that need this one, themselves or through others. One that is no longer reviewed needs nothing.
Result<std::vector<std::string>> dependent_mods(const ModChange& change, std::string_view id) {
    // A plan names the mod itself and all that it needs, also through others, so one search in
    // each plan finds indirect dependents too. With A needing B and B needing C, both A and B are
    // answered for C.
    const auto mods = TRY(reviewed_source_mods(change.reviewed));
    std::vector<std::string> dependents;
    for (const auto& [other, subscription] : change.registry.entries) {
        if (!subscription.subscribed || other == id || std::ranges::find(mods, other, &Mod::id) == mods.end()) continue;
        const auto needed = TRY(plan_source_mod_install(change.reviewed, other, mods));
        if (std::ranges::find(needed, id) != needed.end()) dependents.push_back(other);
    }
    return dependents;
}

// Does something with the mod's file while nobody can start the game or change it.
template <class F> auto with_file(const ModChange& change, const Mod& mod, F&& act)
    -> std::invoke_result_t<F, const workshop::PackSlot&> {
    auto core = TRY(change.store.lock());
    const VerifiedInstall install = TRY(verify_managed_install(*core, mod.game_id, true));
    // Made while the core is still locked, so that nobody gets between the check of the install
    // and the mark that the game is busy. The core is let go before the work on the file, which
    // may take longer; the operation lasts until act has returned.
    const storage::Operation operation(change.store, *core, mod.game_id);
    core.release();
    const workshop::PackSlot slot = TRY(open_mod_slot(install.mods, mod.id));
    return act(slot);
}

// Whether the player's settings and the game let the mod come now.
Result<> ensure_may_come(const ModChange& change, const Mod& mod) {
    // The player's setting is asked first, since the check of the install costs more. The lock is
    // held until the answer is there.
    const auto core = TRY(change.store.lock());
    TRY(ensure_mod_downloads_allowed(*core));
    return ensure_game_fits(change.reviewed, TRY(verify_managed_install(*core, mod.game_id)), mod);
}

// Reasons to stop that are not the mod's fault: a stop from outside, the end of the client, or a
// player who waits for his turn. Without a gives_way pointer the change makes way for nobody.
bool is_given_up(const ModChange& change) {
    return change.stop.stop_requested() || change.client.has_ended() || (change.gives_way && *change.gives_way);
}

// Breaks off when downloads may not go on, or when the player ends this as he ends a move, by the mod's id: whoever is
// asked could be silent for an hour.
Result<std::string> install_while_allowed(ModChange& change, const std::string& id, bool repair) {
    const auto operation = TRY(storage::Operation::begin(change.store, id, change.stop));
    std::stop_source end;
    // While the install runs, change.stop is the token of this function's own source, so whatever
    // listens to the change also hears the watcher. The old token is kept to be put back.
    const std::stop_token outer = std::exchange(change.stop, end.get_token());
    Worker watch;
    watch.start("tolvu-mod-stop", [&](std::stop_token stop) {
        for (Bell nobody; nobody.wait(stop, std::chrono::milliseconds(100));) {
            // A store that cannot be read counts as a refusal. This is asked about ten times a
            // second, so a setting that is switched off ends a running download soon.
            const bool may_go_on = change.store.read(mod_downloads_allowed_now).value_or(false);
            if (!may_go_on || operation->stop.stop_requested() || is_given_up(change)) end.request_stop();
        }
    });
    auto installed = install_source_mod(change, id, repair);
    // The watcher reads change.stop through is_given_up, so it has to be stopped before the old
    // token is written back.
    watch.stop();
    change.stop = outer;
    if (!installed && operation->stop.stop_requested()) return fail("The mod download was interrupted.");
    return installed;
}

// The time of the failure counts as a check, so find_due leaves the mod alone for an hour. Version
// and subscription stay as they were.
void record_failure(ModChange& change, const std::string& id, const std::string& message) {
    Subscription& entry = change.registry.entries[id];
    entry.checked_at = now_unix_ms();
    entry.status = Status::needs_attention;
    entry.error = message;
}

// Installs the mod if that may be now, and writes down how it went. What was broken off or has to wait is no failure:
// it is done as soon as it can be.
Result<> run_queued_mod_download(ModChange& change, const Mod& mod, bool repair = false) {
    TRY(ensure_may_come(change, mod));
    auto installed = install_while_allowed(change, mod.id, repair);
    if (!installed) {
        const std::string message = workshop::held_message(installed.error());
        if (is_given_up(change)) return fail(message);
        // Asked again because the setting or the game may have changed during the download. Then
        // the function ends here, nothing is written down as a failure, and the mod stays due.
        TRY(ensure_may_come(change, mod));
        record_failure(change, mod.id, message);
        // The trouble may lie with a mod that this one needs, so the one last looked after bears
        // the message too.
        record_failure(change, change.installing, message);
        TRY(save(change));
        return fail(message);
    }
    Subscription& entry = change.registry.entries[mod.id];
    entry.version = std::move(*installed);
    entry.status = Status::installed;
    entry.checked_at = now_unix_ms();
    entry.error.reset();
    return save(change);
}

// The wish is saved before the download starts, so it outlasts a failure or a restart. With
// checked_at at 0 the mod is due at once for find_due, and the status queued lifts an earlier
// "restored", which would keep it from being updated.
Result<> subscribe(ModChange& change, const Mod& mod, bool repair) {
    Subscription& entry = change.registry.entries[mod.id];
    entry.subscribed = true;
    entry.status = Status::queued;
    entry.checked_at = 0;
    entry.error.reset();
    TRY(save(change));
    TRY(run_queued_mod_download(change, mod, repair));
    for (auto& [_, other] : change.registry.entries)
        if (other.error) other.checked_at = 0;                // this may be what it waited for
    return save(change);
}

// The mod stays subscribed, but the status restored makes find_due pass over it, or the next
// update would undo this. Subscribing or updating by hand ends that.
Result<> roll_back(ModChange& change, const Mod& mod) {
    if (!TRY(dependent_mods(change, mod.id)).empty())
        return fail("Remove subscribed dependent mods before restoring this native bundle.");
    TRY(restore_native_generation(change, mod));
    Subscription& entry = change.registry.entries[mod.id];
    entry.status = Status::restored;
    entry.error.reset();
    return save(change);
}

Result<PackRemoval> remove_file(const ModChange& change, const Mod& mod) {
    const std::string game = TRY(catalogue::adapter_for_game(mod.game_id))->mod_game_id;
    return with_file(change, mod, [&](auto& slot) { return workshop::remove_pack(slot, game); });
}

// Without the game in the library there is nothing to take out, and no file is touched. The
// registry is left to the caller, who needs the status or the failure to decide what to write.
Result<Status> remove_files(const ModChange& change, const Mod& mod) {
    const auto is_installed = [&](const Core& core) { return core.library->find(mod.game_id) != nullptr; };
    if (!TRY(change.store.read(is_installed))) return Status::unsubscribed_game_absent_files_kept;
    const auto removal = TRY(mod.managed_native ? remove_native_bundle(change, mod) : remove_file(change, mod));
    return removal == PackRemoval::kept_local_copy ? Status::unsubscribed_local_copy_kept : Status::unsubscribed;
}

// Dependents are looked for before any file goes, and a removal that fails leaves the entry as it
// was, still subscribed.
Result<> unsubscribe(ModChange& change, const Mod& mod) {
    const auto dependents = TRY(dependent_mods(change, mod.id));
    if (!dependents.empty())
        return fail(fmt::format("Remove the mods that require this package first: {}", fmt::join(dependents, ", ")));
    const Status status = TRY(remove_files(change, mod));
    Subscription& entry = change.registry.entries[mod.id];
    entry.subscribed = false;
    entry.status = status;
    entry.error.reset();
    if (status == Status::unsubscribed_game_absent_files_kept) entry.version.reset();
    return save(change);
}

// They may need each other: one that cannot go yet is tried again after the others.
void remove_left_over_mods(ModChange& change) {
    const auto leaves = [&](auto& one) {
        auto& [id, entry] = one;
        if (!is_left_over(entry)) return false;
        const auto mod = find_supported_managed_mod(change.reviewed, id);
        if (!mod || !remove_files(change, *mod)) return false;
        entry.version.reset();
        return true;
    };
    // any_of stops at the first mod that goes, and the next pass begins at the front again. If B
    // fails because A needs it, A goes in the first pass and B in the second. A pass in which none
    // goes ends the loop.
    while (std::ranges::any_of(change.registry.entries, leaves)) {}
}

// Where the games have other mods than were last seen, takes out those that the player had left. Nothing else is read
// while they have the same. False when nobody knows what they have.
bool follow_games(ModChange& change, Looks& last_seen) {
    // Taken before the registry is loaded: what changes in between then differs from these looks
    // at the next call.
    Looks looks = look_at_mods(change.store, change.reviewed, change.registry);
    if (looks == last_seen) return true;
    auto present = load_present_registry(change.store, change.reviewed);
    if (!present) return false;
    change.registry = std::move(*present);
    remove_left_over_mods(change);
    const bool is_settled = std::ranges::none_of(change.registry.entries | std::views::values, is_left_over);
    // The looks are remembered only when the registry was saved and no mod is left over. Otherwise
    // the next call finds a difference and tries again.
    if (save(change) && is_settled) last_seen = std::move(looks);
    return true;
}

// The mod that has waited longest. One that the player took back to an earlier version stays there.
std::optional<Mod> find_due(const ModChange& change) {
    constexpr std::uint64_t between_checks = 3'600'000;
    std::vector<std::pair<std::uint64_t, std::string>> due;
    const std::uint64_t now = now_unix_ms();
    for (const auto& [id, entry] : change.registry.entries)
        if (entry.subscribed && entry.status != Status::restored && now >= entry.checked_at + between_checks)
            due.emplace_back(entry.checked_at, id);
    // Sorts by the time of the last check and then by id, so mods with checked_at 0 come first.
    // The loop passes over those that may not come now, so that one of them does not hold up the
    // rest.
    std::ranges::sort(due);
    for (auto& [_, id] : due) {
        auto mod = find_supported_managed_mod(change.reviewed, id);
        if (mod && ensure_may_come(change, *mod)) return std::move(*mod);
    }
    return std::nullopt;
}

}

// "subscribe" and "update" take the same way. "rollback" is known only for native bundles, and for
// other mods it is refused like a misspelt action.
Result<> run_source_mod_action(ModChange& change, const Mod& mod, std::string_view action) {
    if (!is_one_of(action, {"subscribe", "update", "repair", "unsubscribe"}) &&
        !(mod.managed_native && action == "rollback"))
        return fail("Unknown mod action.");
    if (action == "unsubscribe") return unsubscribe(change, mod);
    if (action == "rollback") return roll_back(change, mod);
    const bool repair = action == "repair";
    // The file of a mod that is no native bundle is backed up first, and if that fails nothing is
    // downloaded. For native bundles the repair is left to the install.
    if (repair && !mod.managed_native) TRY(with_file(change, mod, workshop::back_up_for_repair));
    return subscribe(change, mod, repair);
}

// The flag goes up before the wait: update_due_mods hands it to its change as gives_way, so a
// running download sees it and breaks off. It goes down again whether or not the turn was got.
Result<Guarded<Looks>::Locked> take_turn(ChangeLock& lock) {
    lock.is_wanted = true;
    auto turn = lock.change.lock();
    lock.is_wanted = false;
    return turn;
}

void take_out_left_mods(Store& store, net::Client& client, ChangeLock& lock, const std::string& game) {
    const auto has_left = [](const Registry& registry) {
        return std::ranges::any_of(registry.entries, [](auto& one) { return !one.second.subscribed; });
    };
    const auto folder = store.read([](const Core& core) { return core.data_folder; });
    if (!folder || !catalogue::adapter_for_game(game)) return;
    // A look without a lock, so that the usual case, with no unsubscribed entry, costs one read. A
    // registry that cannot be read counts as empty.
    if (!has_left(load_subscription_registry(*folder).value_or(Registry()))) return;
    const auto alone = lock.player.try_lock();
    if (!alone) return;                                       // a change of his own, which may fetch a mod
    const auto turn = take_turn(lock);
    // Read once more, as whoever had the turn before may have saved another registry.
    auto registry = turn ? load_subscription_registry(*folder) : fail("");
    if (!registry) return;
    const Reviewed reviewed;
    ModChange change{store, client, reviewed, {}, *folder, std::move(*registry)};
    (void)follow_games(change, **turn);
}

void update_due_mods(Store& store, net::Client& client, ChangeLock& lock, std::stop_token stop) {
    const auto turn = lock.change.try_lock();
    const auto folder = store.read([](const Core& core) { return core.data_folder; });
    // A turn that is taken, a missing folder and an unreadable registry all end the round quietly.
    // Whoever is at work is not waited for.
    auto registry = turn && folder ? load_subscription_registry(*folder) : fail("");
    if (!registry || registry->entries.empty()) return;
    const Reviewed reviewed;
    ModChange change{store, client, reviewed, std::move(stop), *folder, std::move(*registry), &lock.is_wanted};

    if (!follow_games(change, **turn)) return;
    for (bool comes_back = true; comes_back;) {
        const auto due = find_due(change);
        // Noted before the download, which sets checked_at. Mods with 0 are fetched one after
        // another, then at most one that is merely an hour old: with checks at 0, 0 and two hours
        // ago, all three come in this round. A download that fails ends the round.
        comes_back = due && change.registry.entries[due->id].checked_at == 0;
        if (due && !run_queued_mod_download(change, *due)) return;
    }
}

}
