/*
 * Tells whether downloads may run at a minute of the local day, counted from 0 to 1439.
 */
#include "preferences/download_window.h"
#include "base/clock.h"

namespace preferences {

unsigned minute_of_day() {
    const std::tm now = local_time();
    return unsigned(now.tm_hour * 60 + now.tm_min);
}

bool is_download_window_open(const Settings& settings, unsigned minute) {
    const unsigned start = settings.download_start, end = settings.download_end;
    if (!settings.download_schedule) return true;
    // From 1320 to 360, minute 100 passes by the second test.
    return start < end ? start <= minute && minute < end : start <= minute || minute < end;       // or past midnight
}

}
