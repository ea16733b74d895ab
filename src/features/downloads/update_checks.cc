#include "downloads/update_checks.h"
#include "base/clock.h"
#include "base/workers.h"
#include "downloads/updates.h"
#include "library/document.h"
#include "preferences/document.h"
#include <algorithm>

namespace downloads {
namespace {

using library::UpdateMode;

constexpr std::chrono::seconds between_checks{5};
constexpr std::chrono::minutes between_checks_of_a_game{30};
// The host answers 60 questions an hour, and the player has some too: games beyond the first ten wait for their turn.
constexpr std::chrono::minutes spell{20};
constexpr std::ptrdiff_t most_in_a_spell = 10;
constexpr std::chrono::hours after_refusal{1};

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
    const auto now = steady_now();
    const auto is_recent = [&](const auto& check) { return check.second > now - spell; };
    if (now < rests_until || std::ranges::count_if(checked, is_recent) >= most_in_a_spell) return true;
    std::string next;
    catalogue::ReleaseCache* releases;
    const auto last_check = [&](const std::string& game) {
        auto known = checked.find(game);
        return known == checked.end() ? std::chrono::steady_clock::time_point::min() : known->second;
    };
    // Earlier starts looked too, perhaps never for long enough to come to the last game.
    const auto place = [&](const std::string& game) {
        const auto known = releases->find(game);
        return std::pair(last_check(game), known ? known->checked_at : 0);
    };
    {
        auto core = store.lock();
        if (!core) return false;
        releases = &*(*core)->releases;
        if ((*core)->preferences->is_offline()) return true;
        for (auto& [game, entry] : (*core)->library->stored->entries) {
            if (!wants_checks(*entry) || last_check(game) > now - between_checks_of_a_game) continue;
            if (next.empty() || place(game) < place(next)) next = game;
        }
    }
    if (next.empty()) return true;
    checked[next] = now;                                      // a failed look waits as long
    auto release = catalogue::look_up_release(*releases, client, next);
    if (!release && release.error().code == catalogue::asked_too_often) rests_until = now + after_refusal;
    const bool is_recorded = release && releases->record(std::move(*release));
    auto core = store.lock();
    if (is_recorded && core) (void)apply_update_policy(**core, next, Origin::automatic);
    return core.has_value();
}

}
