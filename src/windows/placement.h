#pragma once
#include "shell/shell.h"
#include <span>

namespace windows {

// Whether a window can open again where the player left it: its size is sensible, and one monitor holds all of it.
bool placement_fits_monitors(const shell::Rectangle& window, std::span<const shell::Rectangle> monitors);

}
