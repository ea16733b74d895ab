#pragma once
#include "shell/shell.h"
#include <span>

namespace windows {

// Whether a window can open again where the player left it: its size is sensible, and one monitor holds all of it.
bool is_sensible_size(const shell::Rectangle& window);
bool placement_fits_monitors(const shell::Rectangle& window, std::span<const shell::Monitor> monitors);

// Where a menu opens for a click: its lower right corner is there, as far as the monitor has room. The size is in the
// page's pixels, all else in those of the monitor.
shell::Rectangle place_menu(int x, int y, int width, int height, const shell::Monitor& monitor);

}
