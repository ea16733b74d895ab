/*
 * Works out rectangles for the overlay and the note from the game's window and the monitors,
 * without touching a window. `find_nearest` picks the monitor by `distance`, which builds on
 * `overlap`; the placing functions then fit their size into that monitor's area or work area.
 * Sizes are given before the monitor's scale and multiplied by it here.
 */
#include "overlay/placement.h"
#include <algorithm>
#include <cmath>

namespace overlay {
namespace {

// Rectangles that do not meet give a negative width or height, whose amount is the gap: one ending
// at x 100 and one starting at 150 give a width of -50. `distance` relies on this.
Rectangle overlap(const Rectangle& a, const Rectangle& b) {
    const int x = std::max(a.x, b.x), y = std::max(a.y, b.y);
    return {x, y, std::min(a.right(), b.right()) - x, std::min(a.bottom(), b.bottom()) - y};
}

// How near a monitor is: the less the nearer. Those that share something with the window come first.
std::pair<std::int64_t, std::int64_t> distance(const Rectangle& window, const Rectangle& monitor) {
    const auto shared = overlap(window, monitor);
    // Pairs compare by their first part, the squared gap: 30 across and 40 down give 2500.
    // Monitors that overlap the window have 0 there, and the negated shared area puts the one with
    // the larger share first. The 64 bits keep the squares from overflowing.
    const std::int64_t across = std::max(-shared.width, 0), down = std::max(-shared.height, 0);
    return {across * across + down * down, shared.is_empty() ? 0 : -std::int64_t(shared.width) * shared.height};
}

const shell::Monitor* find_nearest(const Rectangle& window, std::span<const shell::Monitor> monitors) {
    const auto nearest = std::ranges::min_element(monitors, {}, [&](auto& it) { return distance(window, it.area); });
    return nearest == monitors.end() ? nullptr : &*nearest;
}

// The smallest size of the overlay's page, before the screen's scale.
constexpr int least_width = 380, least_height = 420;

// Around the middle of a place that is smaller, as far as the screen has room.
Rectangle at_least(const Rectangle& place, int width, int height, const Rectangle& screen) {
    // The lower bound is the place's own size, so it does not shrink. The inner maximum keeps the
    // upper bound from falling below it, which `std::clamp` requires. A place 300 wide that needs
    // 380 gets 380 on a screen of 1920, but 350 on one of 350.
    width = std::clamp(width, place.width, std::max(place.width, screen.width));
    height = std::clamp(height, place.height, std::max(place.height, screen.height));
    // With a screen from 0 to 1920, a place at 1600 that grows from 300 to 380 would start at 1560
    // and end at 1940, so it moves to 1540. If both edges cannot be kept, the first one wins.
    const auto centred = [](int from, int length, int wanted, int first, int end) {
        return std::max(first, std::min(from + (length - wanted) / 2, end - wanted));
    };
    return {centred(place.x, place.width, width, screen.x, screen.right()),
            centred(place.y, place.height, height, screen.y, screen.bottom()), width, height};
}

}

Result<Rectangle> place_over_game(const Rectangle& game, std::span<const shell::Monitor> monitors) {
    const auto* nearest = find_nearest(game, monitors);
    if (!nearest) return fail("The game display is unavailable. Return to the game and try again.");
    // A game that fills the whole monitor gets the overlay over the desktop's panels too;
    // otherwise the work area bounds it.
    const bool covers_all = overlap(game, nearest->area) == nearest->area;
    const Rectangle& screen = covers_all ? nearest->area : nearest->work;
    const Rectangle place = overlap(game, screen);
    if (place.is_empty()) return fail("Bring the game onto the display to open the overlay.");
    return at_least(place, int(least_width * nearest->scale), int(least_height * nearest->scale), screen);
}

Result<Rectangle> place_preview(const shell::Monitor& monitor) {
    const double scale = monitor.scale;
    // Written as a negation so that a scale that is not a number fails as well.
    if (!(scale >= 0.5 && scale <= 8)) return fail("The display scale could not be checked.");
    const Rectangle& work = monitor.work;
    // At a scale of 1.5 the margin is 12 and the wanted size 840 by 1020. A work area of 1920 by
    // 1040 leaves 1016 of that height, well above the least of 630.
    const int margin = int(std::ceil(8 * scale));
    const int width = std::min(int(std::round(560 * scale)), work.width - 2 * margin);
    const int height = std::min(int(std::round(680 * scale)), work.height - 2 * margin);
    if (width < std::ceil(least_width * scale) || height < std::ceil(least_height * scale))
        return fail("The current display is too small for the overlay. Use the library's Friends & Chat window.");
    return Rectangle{work.x + (work.width - width) / 2, work.y + (work.height - height) / 2, width, height};
}

std::optional<Rectangle> place_note(const Rectangle& game, int width, int height,
                                    std::span<const shell::Monitor> monitors) {
    const auto* nearest = find_nearest(game, monitors);
    if (!nearest) return std::nullopt;
    constexpr int margin = 8;
    const Rectangle& work = nearest->work;
    const int left = work.x + margin, top = work.y + margin;
    width = int(width * nearest->scale), height = int(height * nearest->scale);
    // 16 in from the game's right edge and 32 below its top, both unscaled. A game from x 100 to
    // 1300 with its top at 50 puts a note 320 wide at 964, 82.
    const int beside = game.right() - width - 16, below = game.y + 32;
    // For a note larger than the work area, the maximum keeps the range for `std::clamp` valid,
    // and the note starts at the upper left margin.
    const int last_left = std::max(work.right() - width - margin, left);
    const int last_top = std::max(work.bottom() - height - margin, top);
    return Rectangle{std::clamp(beside, left, last_left), std::clamp(below, top, last_top), width, height};
}

bool is_on_screen(const Rectangle& window, std::span<const shell::Monitor> monitors) {
    // A single pixel in the middle decides, so a note that hangs over an edge by less than half
    // still counts.
    const Rectangle middle = {window.x + window.width / 2, window.y + window.height / 2, 1, 1};
    return std::ranges::any_of(monitors, [&](auto& it) { return !overlap(middle, it.area).is_empty(); });
}

}
