/*
 * Decides whether a saved window rectangle can be used again, by size and then by position.
 */
#include "windows/placement.h"
#include <algorithm>

namespace windows {

bool placement_fits_monitors(const shell::Rectangle& window, std::span<const shell::Rectangle> monitors) {
    if (window.width < 420 || window.width > 3840 || window.height < 520 || window.height > 2160) return false;
    // Sums are made in 64 bits. A window at 1500 with width 500 ends at 2000 and does not fit a
    // monitor from 0 to 1920.
    const auto fits = [](std::int64_t start, std::int64_t length, std::int64_t from, std::int64_t room) {
        return start >= from && start + length <= from + room;
    };
    return std::ranges::any_of(monitors, [&](const shell::Rectangle& monitor) {
        return fits(window.x, window.width, monitor.x, monitor.width) &&
               fits(window.y, window.height, monitor.y, monitor.height);
    });
}

}
