/*
 * Decides whether a remembered window place is usable and where a menu opens. Both work within one
 * monitor's rectangle.
 */
#include "windows/placement.h"
#include <algorithm>
#include <cmath>

namespace windows {

bool is_sensible_size(const shell::Rectangle& window) {
    return window.width >= 420 && window.width <= 3840 && window.height >= 520 && window.height <= 2160;
}

bool placement_fits_monitors(const shell::Rectangle& window, std::span<const shell::Monitor> monitors) {
    // Sums are made in 64 bits, so extreme stored coordinates cannot overflow.
    const auto fits = [](std::int64_t start, std::int64_t length, std::int64_t from, std::int64_t room) {
        return start >= from && start + length <= from + room;
    };
    return is_sensible_size(window) && std::ranges::any_of(monitors, [&](const shell::Monitor& monitor) {
        const auto& area = monitor.area;
        return fits(window.x, window.width, area.x, area.width) && fits(window.y, window.height, area.y, area.height);
    });
}

// With scale 1.5, a menu of 200 by 400 becomes 300 by 600 with a margin of 12. For a click at
// 1000, 900 in a work area of 1920 by 1000 from 0, 0 it opens at 700, 288.
shell::Rectangle place_menu(int x, int y, int width, int height, const shell::Monitor& monitor) {
    const auto& [work, scale] = std::tie(monitor.work, monitor.scale);
    const int margin = int(std::ceil(8 * scale));
    const int room = std::max(0, work.height - (2 * margin + 16));
    width = int(std::round(width * scale));
    height = std::min(int(std::ceil(height * scale)), room);
    const auto within = [margin](std::int64_t wanted, int start, int length, int size) {
        const int first = start + margin;
        // `std::clamp` needs its upper bound not below the lower. A menu too wide for the area
        // starts at the margin.
        return int(std::clamp<std::int64_t>(wanted, first, std::max(first, start + length - margin - size)));
    };
    return {within(std::int64_t(x) - width, work.x, work.width, width),
            within(std::int64_t(y) - height - margin, work.y, work.height, height), width, height};
}

}
