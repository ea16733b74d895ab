/*
 * Picks a monitor by point or by its primary mark, each time from a fresh list.
 */
#include "shell/shell.h"
#include <algorithm>

namespace shell {

std::optional<Monitor> Shell::monitor_at(double x, double y) {
    for (auto& monitor : monitors()) {
        auto& area = monitor.area;
        // Far edges are excluded: beside a monitor from 0 to 1920, x = 1920 belongs to the next.
        if (x >= area.x && y >= area.y && x < area.x + area.width && y < area.y + area.height) return monitor;
    }
    return std::nullopt;
}

std::optional<Monitor> Shell::primary_monitor() {
    const auto all = monitors();
    auto found = std::ranges::find(all, true, &Monitor::primary);
    return found == all.end() ? std::nullopt : std::optional(*found);
}

}
