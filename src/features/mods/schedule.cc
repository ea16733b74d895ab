#include "mods/schedule.h"
#include "base/clock.h"
#include "catalogue/mod_adapters.h"
#include "mods/queued_download.h"
#include "mods/removal.h"
#include "workshop/held.h"
#include <algorithm>

namespace mods {
namespace {

// They may need each other: one that cannot go yet is tried again after the others. One that another mod requires stays
// and says so. False when something else kept one, which may be over soon.
bool remove_left_over_mods(ModChange& change) {
    bool is_settled = true;
    const auto leaves = [&](auto& one) {
        auto& [id, entry] = one;
        const auto mod = find_supported_managed_mod(change.reviewed, id);
        if (!mod || !is_left_over(entry)) return false;
        const auto removed = remove_mod(change, *mod);
        const bool is_held = !removed && removed.error().code == workshop::removal_code;
        entry.error = is_held ? std::optional(removed.error().text) : std::nullopt;
        if (removed) entry.version.reset();
        is_settled = is_settled && (removed || is_held);
        return removed.has_value();
    };
    while (std::ranges::any_of(change.registry.entries, leaves)) is_settled = true;
    return is_settled;
}

// Where the games have other mods than were last seen, takes out those that the player had left. Nothing else is read
// while they have the same. False when nobody knows what they have.
bool follow_games(ModChange& change, Looks& last_seen) {
    Looks looks = look_at_mods(change.store, change.reviewed, change.registry);
    if (looks == last_seen) return true;
    auto present = load_present_registry(change.store, change.reviewed, change.subscriptions);
    if (!present) return false;
    change.registry = std::move(*present);
    const bool is_settled = remove_left_over_mods(change);
    (void)change.record();
    if (is_settled) last_seen = std::move(looks);
    return true;
}

// The mod that has waited longest. One that the player took back to an earlier version stays there.
std::optional<Mod> find_due(const ModChange& change) {
    constexpr std::chrono::milliseconds between_checks{3'600'000};
    std::vector<std::pair<std::uint64_t, std::string>> due;
    for (const auto& [id, entry] : change.registry.entries) {
        const bool is_due = wait_left(entry.checked_at + between_checks.count(), between_checks) == 0;
        if (entry.subscribed && entry.status != Status::restored && is_due) due.emplace_back(entry.checked_at, id);
    }
    std::ranges::sort(due);
    for (auto& [_, id] : due) {
        auto mod = find_supported_managed_mod(change.reviewed, id);
        if (mod && ensure_may_come(change, *mod)) return std::move(*mod);
    }
    return std::nullopt;
}

}

void take_out_left_mods(Store& store, net::Client& client, ChangeLock& lock, const std::string& game) {
    const auto has_left = [](const Registry& registry) {
        return std::ranges::any_of(registry.entries, [](auto& one) { return !one.second.subscribed; });
    };
    const auto folder = store.read([](const Core& core) { return core.data_folder; });
    if (!folder || !catalogue::adapter_for_game(game)) return;
    if (!has_left(lock.subscriptions.load(*folder).value_or(Registry()))) return;
    const auto alone = lock.player.try_lock();
    if (!alone) return;                                       // a change of his own, which may fetch a mod
    const auto turn = take_turn(lock);
    auto registry = turn ? lock.subscriptions.load(*folder) : fail("");
    if (!registry) return;
    const Reviewed reviewed;
    ModChange change{store, client, reviewed, lock.subscriptions, {}, *folder, std::move(*registry)};
    (void)follow_games(change, **turn);
}

void update_due_mods(Store& store, net::Client& client, ChangeLock& lock, std::stop_token stop) {
    const auto turn = lock.change.try_lock();
    const auto folder = store.read([](const Core& core) { return core.data_folder; });
    auto registry = turn && folder ? lock.subscriptions.load(*folder) : fail("");
    if (!registry || registry->entries.empty()) return;
    const Reviewed reviewed;
    ModChange change{store,           client,  reviewed,             lock.subscriptions,
                     std::move(stop), *folder, std::move(*registry), &lock.is_wanted};

    if (!follow_games(change, **turn)) return;
    for (bool comes_back = true; comes_back;) {
        const auto due = find_due(change);
        comes_back = due && change.registry.entries[due->id].checked_at == 0;
        if (due && !run_queued_mod_download(change, *due)) return;
    }
}

}
