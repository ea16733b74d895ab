/*
 * Gathers what the pages show of web gaming into one `View`, copied from the stored settings and
 * the running state, and names its JSON fields.
 */
#include "web_gaming/view.h"
#include "launch/tracking.h"
#include "web_gaming/settings.h"
#include <algorithm>
#include <ranges>

namespace web_gaming {

using json::required;

// The field names are what the pages read, so they must change together with them. `noWindowAt` is
// left out while it has no value.
constinit const json::Record View::table = {"WebGamingSnapshot", json::strict, {
    required("profile", &View::profile),
    required("activeFlags", &View::active_flags),
    required("pinnedGames", &View::pinned_games),
    required("history", &View::history),
    required("browserRunning", &View::browser_running),
    required("playground", &View::playground),
    required("upscaler", &View::upscaler),
    required("noWindowAt", &View::no_window_at).unless_empty()}};

View build_web_gaming_snapshot(const Core& core) {
    const Settings& settings = *core.web_gaming->stored;
    View view{.profile = settings.profile,
              .active_flags = browser_flags_for_profile(settings.profile),
              .history = settings.history,
              .browser_running = launch::running_game(core, browser_id) != nullptr,
              .playground = core.web_gaming->playground,
              .no_window_at = core.web_gaming->no_window_at};
    // There may be no source for the upscaler's status, or it may have none to give; either way
    // the field stays empty.
    if (auto& upscaler = core.web_gaming->upscaler)
        if (auto status = upscaler()) view.upscaler = std::move(*status);
    for (auto& game : settings.pinned_games | std::views::values) view.pinned_games.push_back(game);
    // Games pinned in the same millisecond are ordered by title. If that is equal too, the stable
    // sort keeps the map's order.
    std::ranges::stable_sort(view.pinned_games, [](const PinnedGame& a, const PinnedGame& b) {
        return a.added_at != b.added_at ? a.added_at > b.added_at : a.title < b.title;
    });
    return view;
}

}
