#pragma once
#include "core/core.h"

// What the tray's menu offers, and what that depends on.
namespace windows {

struct RecentGame {
    std::string id, title;
    std::uint64_t last_played = 0;
    bool operator==(const RecentGame&) const = default;
};

struct TraySnapshot {
    std::vector<RecentGame> recent;                           // at most five, the newest first
    std::uint64_t active_jobs = 0, paused_jobs = 0;
    bool signed_in = false, offline = false;
    bool operator==(const TraySnapshot&) const = default;
};
TraySnapshot take_tray_snapshot(const Core& core);

struct TrayRow {
    std::string id, label;
    bool enabled = true, separator = false;
    std::vector<TrayRow> children = {};                       // a row that has some does nothing itself
    static const json::Record table;
};
std::vector<TrayRow> tray_rows(const TraySnapshot& now);

// "tolvu-recent-openttd" opens the game's page.
inline constexpr std::string_view recent_prefix = "tolvu-recent-";

}
