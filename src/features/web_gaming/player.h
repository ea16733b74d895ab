#pragma once
#include "files/files.h"
#include "net/endpoints.h"

// The browser player: one web game in a window of its own, and in a process of its own, so that each game has its own
// end. The launcher starts the program again for it, as `--tolvu-browser-game TARGET [--private-session]`.
namespace web_gaming {

// Tolvu's own web game, which the community service has.
std::string playground(const net::Endpoints& endpoints);

// What the player's process ends with when the browser ended before it had a window: the pages tell what to do.
inline constexpr int no_window = 69;
inline constexpr std::string_view no_window_code = "no_window";

// Shows the target until its window is closed. A private session leaves nothing on this computer.
Result<> run_browser_player(std::string_view target, bool is_private, const files::Path& data_folder,
                            std::shared_ptr<const net::Endpoints> endpoints);

}
