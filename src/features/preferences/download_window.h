#pragma once
#include "preferences/records.h"

namespace preferences {

unsigned minute_of_day();                                     // since local midnight
// Whether the player's schedule lets downloads run at that minute.
bool is_download_window_open(const Settings& settings, unsigned minute = minute_of_day());

}
