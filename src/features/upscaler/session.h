#pragma once
#include "base/guarded.h"
#include "base/workers.h"
#include "files/files.h"
#include "overlay/overlay.h"
#include "upscaler/records.h"

namespace upscaler {

// Whose picture is drawn anew.
struct Target {
    std::string game_id, title;
    platform::ProgramId program;                              // that was started for it, or that shows it
    std::optional<files::Path> folder = {};                   // of the game, where it is known
};

// The game's main window, of whichever program shows it: that one, one that it started, or one in the game's folder.
std::optional<platform::ForeignWindow> find_window(platform::Desktop& desktop, const Target& target);

// What a session shares with those who steer it.
struct Controls {
    std::atomic<LiveTuning> tuning;
    // Rung after a change of that, and whenever another window comes to the front. The desktop keeps it for ever.
    const std::shared_ptr<DoorBell> bell = std::make_shared<DoorBell>();
    Guarded<std::optional<ActiveSession>> active{Rank::leaf, "Upscaler session busy."};
};

// Draws the window anew for as long as the player looks at it, and follows the game from window to window. Ends when it
// is to, and 15 seconds after the game's last window.
Result<> run_upscaler_session(platform::Desktop& desktop, overlay::Overlay& overlay, Controls& controls,
                              const Target& target, platform::ForeignWindow window, bool in_step, std::stop_token stop);

}
