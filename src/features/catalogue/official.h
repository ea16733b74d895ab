#pragma once
#include "base/result.h"
#include "catalogue/records.h"
#include <span>
#include <string_view>

// Dolphin, RetroArch and OpenTTD come from their projects' own servers, by a reviewed list of exact builds.
namespace catalogue {

const OfficialDistributions& official_distributions();
bool is_official_distribution(std::string_view name);         // "dolphin", "openttd" or "retroarch"
std::span<const OfficialPin> official_pins(std::string_view name);

// The newest build that is not for testing.
Result<ReleaseInfo> reviewed_official_release(std::string_view name);
Result<ReleaseInfo> reviewed_openttd_testing_release();

}
