/*
 * Builds the tray's menu in two steps. take_snapshot copies what the menu depends on out of Core,
 * and rows_for turns that copy into rows without touching Core again. Whoever keeps an earlier
 * snapshot can thus compare it with a new one before building rows.
 */
#include "tray/rows.h"
#include "base/text.h"
#include "community/session.h"
#include "downloads/queue.h"
#include "library/document.h"
#include "preferences/document.h"
#include <algorithm>

namespace tray {

constinit const json::Record Row::table = {"TrayMenuItem", json::strict, {
    json::required("id", &Row::id),
    json::required("label", &Row::label),
    json::required("enabled", &Row::enabled),
    json::required("separator", &Row::separator),
    json::required("children", &Row::children)}};

namespace {

// Joins the library with the recorded activity by id: a game without activity, or with a
// last_played of zero, is left out.
std::vector<RecentGame> recent_games(const Core& core) {
    std::vector<RecentGame> recent;
    const auto& activity = core.preferences->document().activity;
    for (auto& [id, entry] : core.library->stored->entries)
        if (auto played = activity.find(id); played != activity.end() && played->second.last_played)
            recent.push_back({id, entry->title, played->second.last_played});
    // Newest first. Being stable, the sort leaves games with equal times in the library's order,
    // so the menu does not shuffle them.
    std::ranges::stable_sort(recent, std::greater(), &RecentGame::last_played);
    if (recent.size() > 5) recent.resize(5);
    return recent;
}

// On one line, and not too long for the menu.
std::string menu_title(std::string_view title) {
    constexpr std::size_t most = 64;
    const std::string line = single_spaced(title);
    const auto start = first_characters(line, most);
    // Equal sizes mean that nothing was cut. Otherwise the ellipsis comes on top of the 64
    // characters.
    return start.size() == line.size() ? line : std::string(start) + "…";
}

Row recently_played(const Snapshot& now) {
    Row row{"tolvu-recent", "Recently played", now.signed_in};
    for (auto& game : now.recent)
        row.children.push_back({std::string(recent_prefix) + game.id, menu_title(game.title)});
    // A disabled row keeps the submenu from being empty, also when signed out.
    if (row.children.empty()) row.children.push_back({"tolvu-no-recent", "No recently played games", false});
    return row;
}

}

Snapshot take_snapshot(const Core& core) {
    Snapshot now{.signed_in = core.sessions->signed_in() != nullptr, .offline = core.preferences->is_offline()};
    // Signed out, the lists and counts stay empty whatever the library holds.
    if (!now.signed_in) return now;
    now.recent = recent_games(core);
    for (auto& job : core.downloads->jobs()) {
        if (job.status == downloads::Status::paused) ++now.paused_jobs;
        else if (downloads::is_active(job.status)) ++now.active_jobs;
    }
    return now;
}

// Pausing is offered offline as well, while resuming is not.
std::vector<Row> rows_for(const Snapshot& now) {
    const Row separator{"", "", false, true};
    return {
        {"tolvu-open", now.signed_in ? "Open Tolvu" : "Sign in to Tolvu"},
        {"tolvu-library", "My Library"},
        {"tolvu-mods", "My Mods"},
        {"tolvu-downloads", "Downloads"},
        recently_played(now),
        separator,
        {"tolvu-friends", "Friends & Chat", now.signed_in},
        {"tolvu-pause", "Pause downloads", now.signed_in && now.active_jobs > 0},
        {"tolvu-resume", "Resume downloads", now.signed_in && !now.offline && now.paused_jobs > 0},
        separator,
        {"tolvu-settings", "Settings"},
        {"tolvu-updates", "Check for Tolvu updates", false},  // until the launcher can update itself
        separator,
        {"tolvu-quit", "Quit Tolvu"},
    };
}

}
