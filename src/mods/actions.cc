#include "mods/actions.h"
#include "base/clock.h"
#include "base/text.h"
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

namespace mods {

using workshop::PackRemoval;

namespace {

Result<> save(const ModChange& change) { return save_subscription_registry(change.data_folder, change.registry); }

// The subscribed mods that need this one, themselves or through others. One that is no longer reviewed needs nothing.
Result<std::vector<std::string>> dependent_mods(const ModChange& change, std::string_view id) {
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
    const storage::Operation operation(change.store, *core, mod.game_id);
    core.release();
    const workshop::PackSlot slot = TRY(open_mod_slot(install.mods, mod.id));
    return act(slot);
}

// Installs the mod if it is subscribed to, and writes down how that went.
Result<> run_queued_mod_download(ModChange& change, const std::string& id, bool repair = false) {
    TRY(ensure_mod_downloads_allowed(*TRY(change.store.lock())));
    auto installed = install_source_mod(change, id, repair);
    Subscription& entry = change.registry.entries[id];
    entry.checked_at = now_unix_ms();
    entry.status = installed ? Status::installed : Status::needs_attention;
    entry.error.reset();
    if (installed) entry.version = std::move(*installed);
    else entry.error = workshop::held_message(installed.error());
    TRY(save(change));
    if (entry.error) return fail(*entry.error);
    return {};
}

Result<> subscribe(ModChange& change, const Mod& mod, bool repair) {
    Subscription& entry = change.registry.entries[mod.id];
    entry.subscribed = true;
    entry.status = Status::queued;
    entry.error.reset();
    TRY(save(change));
    return run_queued_mod_download(change, mod.id, repair);
}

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

Result<Status> remove_files(const ModChange& change, const Mod& mod) {
    const auto is_installed = [&](const Core& core) { return core.library->find(mod.game_id) != nullptr; };
    if (!TRY(change.store.read(is_installed))) return Status::unsubscribed_game_absent_files_kept;
    const auto removal = TRY(mod.managed_native ? remove_native_bundle(change, mod) : remove_file(change, mod));
    return removal == PackRemoval::kept_local_copy ? Status::unsubscribed_local_copy_kept : Status::unsubscribed;
}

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

// The mod that has waited longest. One that the player took back to an earlier version stays there.
std::optional<std::string> find_due(const ModChange& change) {
    constexpr std::uint64_t between_checks = 3'600'000;
    std::vector<std::pair<std::uint64_t, std::string>> due;
    const std::uint64_t now = now_unix_ms();
    for (const auto& [id, entry] : change.registry.entries)
        if (entry.subscribed && entry.status != Status::restored && now >= entry.checked_at + between_checks)
            due.emplace_back(entry.checked_at, id);
    std::ranges::sort(due);
    for (auto& [_, id] : due) {
        const auto mod = find_supported_managed_mod(change.reviewed, id);
        const auto core = change.store.lock();
        if (mod && core && !storage::who_has_files(**core, mod->game_id)) return std::move(id);
    }
    return std::nullopt;
}

}

Result<> run_source_mod_action(ModChange& change, const Mod& mod, std::string_view action) {
    if (!is_one_of(action, {"subscribe", "update", "repair", "unsubscribe"}) &&
        !(mod.managed_native && action == "rollback"))
        return fail("Unknown mod action.");
    if (action == "unsubscribe") return unsubscribe(change, mod);
    if (action == "rollback") return roll_back(change, mod);
    const bool repair = action == "repair";
    if (repair && !mod.managed_native) TRY(with_file(change, mod, workshop::back_up_for_repair));
    return subscribe(change, mod, repair);
}

void update_due_mod(Store& store, net::Client& client, ChangeLock& lock, std::stop_token stop) {
    const auto turn = lock.try_lock();
    const auto folder = store.read([](const Core& core) { return core.data_folder; });
    auto registry = turn && folder ? load_subscription_registry(*folder) : fail("");
    if (!registry || registry->entries.empty()) return;
    const auto may_download = store.read([](const Core& core) { return mod_downloads_allowed_now(core); });
    if (!may_download || !*may_download) return;
    const Reviewed reviewed;
    ModChange change{store, client, reviewed, std::move(stop), *folder, std::move(*registry)};
    if (const auto id = find_due(change)) (void)run_queued_mod_download(change, *id);
}

}
