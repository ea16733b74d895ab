#pragma once
#include "enhancer/records.h"

// What a game brings to draw its picture, and what can be done about it.
namespace enhancer {

// Reads every library that a newer one could replace. The settings are left to the caller.
Result<ScanReport> scan_executable(const Subject& game, const files::GoOn& go_on = files::always);

std::string joined(const std::set<std::string>& names);       // "one, other"

}
