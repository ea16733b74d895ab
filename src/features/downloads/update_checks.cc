#include "downloads/update_checks.h"
#include "base/clock.h"
#include "base/workers.h"
#include "downloads/updates.h"
#include "library/document.h"
#include "preferences/document.h"

namespace downloads {
namespace {

using library::UpdateMode;

constexpr std::chrono::seconds between_checks{5}, between_checks_of_a_game{1800};

// Whether the game's policy takes new releases by itself.
bool wants_checks(const library::Entry& entry) {
    const UpdateMode mode = entry.updates.mode;
    return library::installation(entry) && !entry.updates.hold &&
           (mode == UpdateMode::automatic || mode == UpdateMode::priority);
}

}

void UpdateChecks::work(std::stop_token stop) {
    for (Bell never; never.wait(stop, between_checks) && check_next();) {}
}

bool UpdateChecks::check_next() {
    std::string next;
    catalogue::ReleaseCache* releases;
    const auto now = steady_now();
    const auto last_check = [&](const std::string& game) {
        auto known = checked.find(game);
        return known == checked.end() ? now - between_checks_of_a_game * 2 : known->second;
    };
    {
        auto core = store.lock();
        if (!core) return false;
        releases = &*(*core)->releases;
        if ((*core)->preferences->is_offline()) return true;
        for (auto& [game, entry] : (*core)->library->stored->entries) {
            if (!wants_checks(*entry) || last_check(game) > now - between_checks_of_a_game) continue;
            if (next.empty() || last_check(game) < last_check(next)) next = game;
        }
    }
    if (next.empty()) return true;
    checked[next] = now;                                      // a failed look waits as long
    auto release = catalogue::look_up_release(*releases, client, next);
    const bool is_recorded = release && releases->record(std::move(*release));
    auto core = store.lock();
    if (is_recorded && core) (void)apply_update_policy(**core, next, Origin::automatic);
    return core.has_value();
}

}
