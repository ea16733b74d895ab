/*
 * Checks the schedule for downloads: a table of windows in minutes of the day goes through
 * is_download_window_open, and minute_of_day must stay below 1440.
 */
#include "preferences/download_window.h"
#include <doctest/doctest.h>

using namespace preferences;

TEST_CASE("the download window may run past midnight, and its end is outside") {
    struct Case { std::uint16_t start, end; unsigned minute; bool open; };
    // A start above the end wraps: with 1320 to 360, minute 1410 is open, while 1319 and 360 are
    // closed.
    for (auto [start, end, minute, open] : {Case{60, 120, 59, false}, {60, 120, 60, true}, {60, 120, 119, true},
                                            {60, 120, 120, false}, {1320, 360, 1410, true}, {1320, 360, 359, true},
                                            {1320, 360, 360, false}, {1320, 360, 1319, false}, {1439, 0, 1439, true},
                                            {1439, 0, 0, false}}) {
        CAPTURE(minute);
        CHECK(is_download_window_open({.download_schedule = true, .download_start = start, .download_end = end},
                                      minute) == open);
    }
    // Default settings have the schedule off.
    CHECK(is_download_window_open({}, 720));
    CHECK(minute_of_day() < 1440);
}
