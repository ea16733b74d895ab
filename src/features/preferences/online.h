#pragma once
#include "core/core.h"

// What wants the network asks this first: the player may have turned it off.
Result<bool> is_offline(Store& store);
Result<> ensure_online(Store& store, const char* otherwise);
