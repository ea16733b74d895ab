/*
 * Tells the minute of the local day and whether a minute falls into the download window of the
 * settings.
 */
#include "preferences/download_window.h"
#include "base/clock.h"
#include <ctime>

namespace preferences {

unsigned minute_of_day() {
    const std::time_t now = std::time_t(now_unix_ms() / 1000);
    std::tm local;
    ::localtime_r(&now, &local);
    return unsigned(local.tm_hour * 60 + local.tm_min);
}

bool is_download_window_open(const Settings& settings, unsigned minute) {
    const unsigned start = settings.download_start, end = settings.download_end;
    if (!settings.download_schedule) return true;
    // From 1380 to 360, minute 1400 passes the first test and 100 the second, while 720 fails
    // both. Equal ends leave the window open all day.
    return start < end ? start <= minute && minute < end : start <= minute || minute < end;       // or past midnight
}

}
