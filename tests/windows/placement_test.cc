/*
 * Checks placement_fits_monitors with windows that fill a monitor exactly, miss it by one pixel or
 * lie at the end of the int range.
 */
#include "windows/placement.h"
#include <doctest/doctest.h>
#include <limits>

TEST_CASE("a window opens again only where one monitor shows all of it") {
    constexpr int last = std::numeric_limits<int>::max();
    // The right edge of far is last + 100, more than an int holds, so edges have to be computed in
    // a wider type.
    const shell::Rectangle left{-3840, 0, 3840, 2160}, right{0, 0, 1920, 1080}, small{5000, 0, 420, 520},
        far{last - 500, 0, 600, 600};
    const std::vector monitors = {left, right, small, far};
    // At 1500, 481 the width just fits, 1500 + 420 = 1920, but 481 + 600 = 1081 is one too many.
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
    // Without monitors nothing fits.
    CHECK_FALSE(windows::placement_fits_monitors(right, {}));
}
