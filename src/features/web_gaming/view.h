#pragma once
#include "core/core.h"
#include "upscaler/records.h"

namespace web_gaming {

// The game identifier under which the gaming browser runs.
inline constexpr std::string_view browser_id = "tolvu-web-browser";

// What the pages see of web gaming.
struct View {
    GpuProfile profile;
    std::string active_flags;                                 // what the profile switches on
    std::vector<PinnedGame> pinned_games;                     // newest first
    std::vector<Visit> history;
    bool browser_running = false;
    std::string playground;                                   // the address of Tolvu's own web game
    std::optional<upscaler::Status> upscaler;                 // when it can be told
    std::optional<std::uint64_t> no_window_at;                // as `State` has it
    static const json::Record table;
};
View build_web_gaming_snapshot(const Core& core);

}
