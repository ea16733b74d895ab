#pragma once
#include "core/core.h"
#include "self_update/records.h"

// What the tray's menu offers, and what that depends on.
namespace tray {

struct RecentGame {
    std::string id, title;
    std::uint64_t last_played = 0;
    bool operator==(const RecentGame&) const = default;
};

struct Snapshot {
    std::vector<RecentGame> recent;                           // at most five, the newest first
    std::uint64_t active_jobs = 0, paused_jobs = 0;
    bool signed_in = false, offline = false;
    bool plays_offline = false;                               // somebody who is remembered
    std::optional<self_update::Status> update = {};           // of the launcher itself, when it can be told
    bool operator==(const Snapshot&) const = default;
};
Snapshot take_snapshot(const Core& core);                     // without the last two

struct Row {
    std::string id, label;
    bool enabled = true, separator = false;
    std::vector<Row> children = {};                           // a row that has some does nothing itself
    static const json::Record table;
};
std::vector<Row> rows_for(const Snapshot& now);

inline constexpr std::string_view update_row = "tolvu-updates", restart_row = "tolvu-update-install";
// "tolvu-recent-openttd" opens the game's page.
inline constexpr std::string_view recent_prefix = "tolvu-recent-";

}
