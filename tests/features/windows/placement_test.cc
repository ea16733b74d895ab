/*
 * Feeds tables of rectangles and monitors to two functions that need no desktop: one judges
 * whether a kept window may open again, the other works out where a menu goes.
 */
#include "windows/placement.h"
#include <doctest/doctest.h>
#include <limits>

TEST_CASE("a window opens again only where one monitor shows all of it") {
    constexpr int last = std::numeric_limits<int>::max();
    const shell::Rectangle left{-3840, 0, 3840, 2160}, right{0, 0, 1920, 1080}, small{5000, 0, 420, 520},
        far{last - 500, 0, 600, 600};
    const std::vector<shell::Monitor> monitors = {{left}, {right}, {small}, {far}};
    // 420 by 520 is the least size let through, and 481 + 600 = 1081 is one past the monitor's
    // 1080. Near the largest int, the window ends at last + 50 and the monitor at last + 100, so
    // the edges have to be added in a type wider than int.
    for (auto& [window, fits] : {std::pair(left, true), {right, true}, {small, true},
                                 {shell::Rectangle{-100, 0, 500, 600}, false},           // on two at once
                                 {shell::Rectangle{-3840, 0, 3841, 2160}, false},
                                 {shell::Rectangle{-3840, 0, 3840, 2161}, false},
                                 {shell::Rectangle{5000, 0, 419, 520}, false},
                                 {shell::Rectangle{5000, 0, 420, 519}, false},
                                 {shell::Rectangle{1500, 481, 420, 600}, false},
                                 {shell::Rectangle{last - 400, 0, 450, 550}, true},
                                 {shell::Rectangle{last, 0, 450, 550}, false}}) {
        CAPTURE(window.x);
        CHECK(windows::placement_fits_monitors(window, monitors) == fits);
    }
    CHECK_FALSE(windows::placement_fits_monitors(right, {}));
}

TEST_CASE("a menu opens above and left of its click, inside the monitor that holds it") {
    const shell::Monitor plain{{0, 0, 1920, 1080}, {0, 0, 1920, 1040}, 1, true},
        sharp{{1920, 0, 2880, 1620}, {1920, 60, 2880, 1560}, 1.5, false},
        low{{0, 0, 800, 300}, {0, 0, 800, 300}, 1, false};
    constexpr int least = std::numeric_limits<int>::min(), most = std::numeric_limits<int>::max();
    struct Case { int x, y; const shell::Monitor* monitor; shell::Rectangle place; };
    // 1000 - 304 = 696 and 900 - 400 - 8 = 492. The margin of 8 is also kept from the work area's
    // edges, so y stops at 1040 - 400 - 8 = 632. At scale 1.5 the size becomes 456 by 600 and the
    // margin 12. The low monitor shortens the menu to 300 - 32 = 268.
    for (auto& [x, y, monitor, place] : {Case{1000, 900, &plain, {696, 492, 304, 400}},
                                         Case{1910, 1070, &plain, {1606, 632, 304, 400}},
                                         Case{0, 0, &plain, {8, 8, 304, 400}},
                                         Case{1920, 0, &sharp, {1932, 72, 456, 600}},
                                         Case{4800, 1620, &sharp, {4332, 1008, 456, 600}},
                                         Case{700, 290, &low, {396, 14, 304, 268}},
                                         Case{least, most, &plain, {8, 632, 304, 400}}}) {
        CAPTURE(x);
        CHECK(windows::place_menu(x, y, 304, 400, *monitor) == place);
    }
}
