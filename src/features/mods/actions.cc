/*
 * Carries out what the player asks of one reviewed mod, working on the files and then recording
 * the outcome in the registry. Subscribe, update and repair share one path through the download
 * queue, while rollback and unsubscribe first make sure that no subscribed mod depends on this
 * one. A failing step returns early, so the status that follows it is not set.
 */
#include "mods/actions.h"
#include "mods/install.h"
#include "mods/native_bundle.h"
#include "mods/queued_download.h"
#include "mods/removal.h"
#include <algorithm>
#include <fmt/ranges.h>

namespace mods {
namespace {

// The subscribed mods that need this one, themselves or through others. One that is no longer reviewed needs nothing.
Result<std::vector<std::string>> dependent_mods(const ModChange& change, std::string_view id) {
    const auto mods = TRY(reviewed_source_mods(change.reviewed));
    std::vector<std::string> dependents;
    for (const auto& [other, subscription] : change.registry.entries) {
        if (!subscription.subscribed || other == id || std::ranges::find(mods, other, &Mod::id) == mods.end()) continue;
        // The plan lists what the other mod needs, so finding this id in it makes the other one a
        // dependent.
        const auto needed = TRY(plan_source_mod_install(change.reviewed, other, mods));
        if (std::ranges::find(needed, id) != needed.end()) dependents.push_back(other);
    }
    return dependents;
}

Result<> subscribe(ModChange& change, const Mod& mod, bool repair) {
    Subscription& entry = change.registry.entries[mod.id];
    entry.subscribed = true;
    entry.status = Status::queued;
    entry.checked_at = 0;
    entry.error.reset();
    // Saved before the download begins, so that the subscription is already stored as queued if
    // the download is cut off.
    TRY(change.save());
    TRY(run_queued_mod_download(change, mod, repair));
    for (auto& [_, other] : change.registry.entries)
        if (other.error) other.checked_at = 0;                // this may be what it waited for
    return change.record();
}

Result<> roll_back(ModChange& change, const Mod& mod) {
    if (!TRY(dependent_mods(change, mod.id)).empty())
        return fail("Remove subscribed dependent mods before restoring this native bundle.");
    TRY(restore_native_generation(change, mod));
    Subscription& entry = change.registry.entries[mod.id];
    entry.status = Status::restored;
    entry.error.reset();
    return change.record();
}

Result<> unsubscribe(ModChange& change, const Mod& mod) {
    const auto dependents = TRY(dependent_mods(change, mod.id));
    if (!dependents.empty())
        return fail(fmt::format("Remove the mods that require this package first: {}", fmt::join(dependents, ", ")));
    // The files go first: if that fails, the entry stays subscribed and the player can try again.
    const Status status = TRY(remove_mod(change, mod));
    Subscription& entry = change.registry.entries[mod.id];
    entry.subscribed = false;
    entry.status = status;
    entry.error.reset();
    if (status == Status::unsubscribed_game_absent_files_kept) entry.version.reset();
    return change.record();
}

}

Result<> run_source_mod_action(ModChange& change, const Mod& mod, Action action) {
    if (action == Action::unsubscribe) return unsubscribe(change, mod);
    if (action == Action::rollback) return roll_back(change, mod);
    const bool repair = action == Action::repair;
    // Must come before `subscribe`, whose download needs the pack's place to be free of a modified
    // file. Managed native mods skip this step.
    if (repair && !mod.managed_native) TRY(make_room_for_repair(change, mod));
    return subscribe(change, mod, repair);
}

}
