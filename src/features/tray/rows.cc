/*
 * Gathers what the tray menu depends on into a Snapshot and turns that into rows. take_snapshot
 * reads the core, which Menu::look keeps locked meanwhile; rows_for then works from the snapshot
 * alone, so equal snapshots give equal rows and no lock is needed. Menu::choose tests a pick
 * against these same rows, so a changed id or enabled flag here also changes what it accepts.
 */
#include "tray/rows.h"
#include "account/session.h"
#include "base/text.h"
#include "downloads/queue.h"
#include "library/document.h"
#include "preferences/activity.h"
#include <algorithm>
#include <fmt/format.h>

namespace tray {

constinit const json::Record Row::table = {"TrayMenuItem", json::strict, {
    json::required("id", &Row::id),
    json::required("label", &Row::label),
    json::required("enabled", &Row::enabled),
    json::required("separator", &Row::separator),
    json::required("children", &Row::children)}};

namespace {

// A game without a last played time is left out.
std::vector<RecentGame> recent_games(const Core& core) {
    std::vector<RecentGame> recent;
    for (auto& [id, entry] : core.library->stored->entries)
        if (const auto at = game_activity(core.preferences->document(), id).last_played)
            recent.push_back({id, entry->title, at});
    // Games with equal times keep the order of the library. The cut to five must follow the sort,
    // or newer games could be lost.
    std::ranges::stable_sort(recent, std::greater(), &RecentGame::last_played);
    if (recent.size() > 5) recent.resize(5);
    return recent;
}

// On one line, and not too long for the menu.
std::string menu_title(std::string_view title) {
    constexpr std::size_t most = 64;
    const std::string line = single_spaced(title);
    const auto start = first_characters(line, most);
    // Both sizes are in bytes, which is enough to tell whether anything was cut: 64 characters
    // stay as they are, 65 become 64 and the ellipsis.
    return start.size() == line.size() ? line : std::string(start) + "…";
}

Row recently_played(const Snapshot& now) {
    Row row{"tolvu-recent", "Recently played", now.signed_in};
    for (auto& game : now.recent)
        row.children.push_back({std::string(recent_prefix) + game.id, menu_title(game.title)});
    // Without this disabled child the row would count as a plain one, and Menu::choose would
    // accept its id.
    if (row.children.empty()) row.children.push_back({"tolvu-no-recent", "No recently played games", false});
    return row;
}

std::string update_label(const self_update::Status& update) {
    switch (update.status) {
        using enum self_update::Step;
        case ready: return "Re-check for updates";
        case error: return "Retry update check";
        case current: return fmt::format("Up to date (v{}) · Check again", update.current_version);
        case checking: return "Checking for updates…";
        case installing: return "Applying update & restarting…";
        case downloading: {
            const auto label = fmt::format("Downloading v{}…", update.version.value_or("update"));
            const std::uint64_t total = update.total.value_or(0), most = 100;
            // Rounds down and stops at 100: 50 of 200 bytes give 25%, 210 of 200 give 100%. A
            // total that is unknown or 0 leaves the percentage out, which also avoids dividing by
            // 0.
            return total ? fmt::format("{} ({}%)", label, std::min(most, update.downloaded * 100 / total)) : label;
        }
        default: return "Check for Tolvu updates";
    }
}

// What can be done about a newer version of the launcher.
std::vector<Row> update_rows(const Snapshot& now) {
    if (!now.update) return {{std::string(update_row), "Check for Tolvu updates", false}};
    using enum self_update::Step;
    const auto step = now.update->status;
    const bool is_at_work = step == checking || step == downloading || step == installing;
    std::vector<Row> rows;
    // Being offline disables the check below but not this row, which depends on restart_blocked
    // alone.
    if (step == ready)
        rows.push_back({std::string(restart_row),
                        fmt::format("Update & restart (v{})", now.update->version.value_or("latest")),
                        !now.update->restart_blocked});
    rows.push_back({std::string(update_row), update_label(*now.update), !now.offline && !is_at_work});
    return rows;
}

}

Snapshot take_snapshot(const Core& core) {
    Snapshot now{.signed_in = core.sessions->signed_in() != nullptr, .offline = core.preferences->is_offline()};
    // When signed out, the games and the job counts stay empty, and rows_for disables what needs
    // them.
    if (!now.signed_in) return now;
    now.recent = recent_games(core);
    for (auto& job : core.downloads->jobs()) {
        if (job.status == downloads::Status::paused) ++now.paused_jobs;
        else if (downloads::is_active(job.status)) ++now.active_jobs;
    }
    return now;
}

// Signed in but offline, with two active jobs and one paused, Pause is enabled and Resume is not.
std::vector<Row> rows_for(const Snapshot& now) {
    const Row separator{"", "", false, true};
    std::vector<Row> rows = {
        {"tolvu-open", now.signed_in || now.plays_offline ? "Open Tolvu" : "Sign in to Tolvu"},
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
    };
    // Adds one row, or two when an update is ready, so the menu has 14 or 15 rows in the end,
    // separators included.
    std::ranges::move(update_rows(now), std::back_inserter(rows));
    rows.push_back(separator);
    rows.push_back({"tolvu-quit", "Quit Tolvu"});
    return rows;
}

}
