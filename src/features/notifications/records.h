#pragma once
#include "json/table.h"
#include <map>
#include <string>
#include <vector>

// What happened while the player looked elsewhere: `notifications-v1.json`. Times are milliseconds since 1970.
namespace notifications {

inline constexpr std::size_t longest_title = 180, longest_message = 800;         // characters

inline constexpr std::string_view categories[] = {"achievements", "downloads", "updates"};

struct Notice {
    std::string id;                                           // digest of what happened: the same event has the same id
    std::string category, game_id, title, message;
    std::uint64_t created_at = 0;
    std::uint64_t read_at = 0;                                // 0: unread
    bool operator==(const Notice&) const = default;
    static const json::Record table;
};

struct History {
    std::uint32_t version = 1;
    bool initialized = false;                                 // what there was at the first start is no news
    std::vector<std::string> seen;                            // ids of all that was ever told, oldest first
    std::vector<Notice> items;                                // newest first
    // Which categories, and which news of the community, the player is told at once. The history holds all of them.
    std::map<std::string, bool, std::less<>> enabled = {{"achievements", true}, {"downloads", true}, {"updates", true}};
    bool support_alerts = false, discussion_alerts = false, message_alerts = false;
    static const json::Record table;
};

}
