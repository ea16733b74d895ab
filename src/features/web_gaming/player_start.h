#pragma once
#include "core/core.h"

// The launcher's side of the browser player. Both answer the number of the player's process, which counts as a running
// game. A private session leaves no trace: no visit, no time, nothing in the library.
namespace web_gaming {

// The gaming browser, of which there is one.
Result<std::uint32_t> open_gaming_browser(Core& core, std::string_view url, const std::optional<std::string>& title,
                                          bool is_private);
// A pinned web game, or a game that has a browser edition.
Result<std::uint32_t> start_browser_game(Core& core, const std::string& game, bool is_private);

}
