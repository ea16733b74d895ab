#pragma once
#include "core/core.h"
#include "upscaler/upscaler.h"

namespace manage {

// What the pages see of web gaming.
struct WebGamingView {
    web_gaming::GpuProfile profile;
    std::string active_flags;                                 // what the profile switches on
    std::vector<web_gaming::PinnedGame> pinned_games;         // newest first
    std::vector<web_gaming::Visit> history;
    bool browser_running = false;
    std::string playground;                                   // the address of Tolvu's own web game
    std::optional<upscaler::Status> upscaler;                 // when it can be told
    std::optional<std::uint64_t> no_window_at;                // as `web_gaming::State` has it
    static const json::Record table;
};
// Without an upscaler nothing is told of it.
WebGamingView build_web_gaming_snapshot(const Core& core, upscaler::Upscaler* upscaler);

}
