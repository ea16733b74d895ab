/*
 * Brings the registry in line with what lies in the games' mod folders. load_present_registry
 * finds each known mod's install and lets compare update the entry's version and status, in memory
 * only, so the caller has to record it. look_at_mods gathers a look at the same places, by which
 * the schedule tells whether that comparison is needed.
 */
#include "mods/standing.h"
#include "mod_folder/native_files.h"
#include "mod_folder/pack_slot.h"
#include <algorithm>

namespace mods {

using mod_folder::NativeFiles, mod_folder::uuid_of;

namespace {

std::optional<std::string> version_in(const Path& mods, const Reviewed& reviewed, const Mod& mod) {
    if (mod.managed_native) {
        const auto policy = load_native_policy(reviewed);
        // A policy that fails to load gives the same answer as a mod that is not there.
        return policy ? NativeFiles::find_version(mods, *policy) : std::nullopt;
    }
    auto pack = mod_folder::find_own_pack(mods, uuid_of(mod.id), "nrm");
    return pack ? std::optional(std::move(pack->version)) : std::nullopt;
}

void compare(Subscription& entry, const Reviewed& reviewed, const Mod& mod, const Result<VerifiedInstall>& install) {
    // Emptied first, so that without an install the entry ends up with no version.
    const auto last_seen = std::exchange(entry.version, {});
    if (install) entry.version = version_in(install->mods, reviewed, mod);
    // If 1.2.0 was seen last and the folder now holds 1.1.0 or nothing, the mod is queued again. A
    // checked_at of 0 makes it due at once and puts it ahead of mods that were checked before.
    if (entry.subscribed && entry.version != last_seen) {
        entry.status = Status::queued;
        entry.checked_at = 0;
        entry.error.reset();
    }
    if (!entry.subscribed && !entry.version) entry.error.reset();               // nothing is left to be told of it
    // Without an install nobody can tell whether the local copy still exists, so the status stays.
    if (entry.status != Status::unsubscribed_local_copy_kept || !install) return;
    const Path copy = mod_folder::pack_file(install->mods, uuid_of(mod.id), "nrm");
    if (files::kind_of(copy) == files::Kind::missing) entry.status = Status::unsubscribed;
}

}

Result<Registry> load_present_registry(Store& store, const Reviewed& reviewed, const Subscriptions& subscriptions) {
    Registry registry = TRY(subscriptions.load(TRY(store.read([](const Core& core) { return core.data_folder; }))));
    if (registry.entries.empty()) return registry;
    const auto mods = TRY(reviewed_source_mods(reviewed));
    for (auto& [id, entry] : registry.entries) {
        const auto mod = std::ranges::find(mods, id, &Mod::id);
        // Entries of mods that the reviewed lists do not offer stay as they were loaded.
        if (mod == mods.end()) continue;
        const auto install = find_managed_install(*TRY(store.lock()), mod->game_id);
        compare(entry, reviewed, *mod, install);              // may read whole mods, so not under the lock
    }
    return registry;
}

Looks look_at_mods(Store& store, const Reviewed& reviewed, const Registry& registry) {
    Looks looks;
    for (const Mod& mod : reviewed_source_mods(reviewed).value_or(std::vector<Mod>())) {
        if (!registry.entries.contains(mod.id)) continue;
        const auto install = store.read([&](const Core& core) { return find_managed_install(core, mod.game_id); });
        // A game without an install adds no looks, so its coming or going changes the list and is
        // noticed.
        if (!install || !*install) continue;
        const Path& mods = (*install)->mods;
        looks.push_back(files::look_of(mods));
        looks.push_back(files::look_of(mod_folder::pack_file(mods, uuid_of(mod.id), "nrm")));
        if (const auto policy = mod.managed_native ? load_native_policy(reviewed) : fail(""))
            looks.push_back(files::look_of(mods / policy->library.path));
    }
    return looks;
}

// A restored mod is spared although it is unsubscribed, and without a version there is nothing to
// take out.
bool is_left_over(const Subscription& entry) {
    return !entry.subscribed && entry.version && entry.status != Status::restored;
}

Result<> ensure_game_fits(const Reviewed& reviewed, const VerifiedInstall& install, const Mod& mod) {
    if (mod.managed_native) return ensure_new_enough(install, TRY(load_native_policy(reviewed)));
    // A mod with neither kind of package sets no condition and fits.
    return mod.managed ? ensure_new_enough(install, *mod.managed) : Result<>();
}

}
