#pragma once
#include "core/core.h"

namespace notifications {

// Brings the history up to date with downloads, releases and achievements. Costs next to nothing while none of them has
// changed; otherwise the notices are made without the library lock, for there are thousands of releases.
void refresh_notification_history(Store& store);

}
