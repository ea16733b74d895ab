#pragma once
#include <optional>
#include <string>
#include <string_view>

// What a web game finds on its page before its own scripts run: how large to draw, and `TolvuNeural`, helpers for games
// that draw smaller pictures and have them enlarged.
namespace web_gaming {

// Per cent of the page's size, as the environment tells it.
int render_scale(const std::optional<std::string>& told);

// With a home, Alt+Home leads there.
std::string page_script(std::string_view home);

// Chooses what a web player of emulators starts with, unless the player has chosen before. Empty where that is not so.
std::string core_script(std::string_view page, std::string_view core);

}
