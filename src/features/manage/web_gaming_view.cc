/*
 * Builds the snapshot of web gaming that pages get, from the stored settings, the running games
 * and the upscaler. It copies what it needs, so the result stays valid after the core changes or
 * its lock is released.
 */
#include "manage/web_gaming_view.h"
#include "launch/tracking.h"
#include "web_gaming/settings.h"
#include <algorithm>
#include <ranges>

namespace manage {

using json::required;
using web_gaming::PinnedGame;

constinit const json::Record WebGamingView::table = {"WebGamingSnapshot", json::strict, {
    required("profile", &WebGamingView::profile),
    required("activeFlags", &WebGamingView::active_flags),
    required("pinnedGames", &WebGamingView::pinned_games),
    required("history", &WebGamingView::history),
    required("browserRunning", &WebGamingView::browser_running),
    required("playground", &WebGamingView::playground),
    required("upscaler", &WebGamingView::upscaler),
    required("noWindowAt", &WebGamingView::no_window_at).unless_empty()}};

WebGamingView build_web_gaming_snapshot(const Core& core, upscaler::Upscaler* upscaler) {
    const web_gaming::Settings& settings = *core.web_gaming->stored;
    WebGamingView view{.profile = settings.profile,
                       .active_flags = browser_flags_for_profile(settings.profile),
                       .history = settings.history,
                       .browser_running = launch::running_game(core, web_gaming::browser_id) != nullptr,
                       .playground = core.web_gaming->playground,
                       .no_window_at = core.web_gaming->no_window_at};
    // The field stays unset both without an upscaler and when its status cannot be had, and the
    // rest of the snapshot is still given.
    if (upscaler)
        if (auto status = upscaler->upscaler_status()) view.upscaler = std::move(*status);
    for (auto& game : settings.pinned_games | std::views::values) view.pinned_games.push_back(game);
    // Games added at the same time are ordered by title: times 5, 9 and 5 with titles B, C and A
    // give C, A, B. Full ties keep the order of the settings.
    std::ranges::stable_sort(view.pinned_games, [](const PinnedGame& a, const PinnedGame& b) {
        return a.added_at != b.added_at ? a.added_at > b.added_at : a.title < b.title;
    });
    return view;
}

}
