#pragma once
#include "core/core.h"
#include "library/records.h"
#include "platform/runner.h"

// RetroArch plays with a profile of its own. Before its first start the profile gets the resources that came with the
// program, and a configuration that points into it; from then on both are RetroArch's and the player's.
namespace launch {

using files::Path;

// The profile's configuration, or nothing when there is none yet.
Result<std::optional<Path>> find_retroarch_configuration(const Path& profile);

// Answers the configuration, which is made when it is missing. That may take a while, without the library lock; nothing
// half done stays.
Result<Path> prepare_retroarch_profile(Store& store, const Path& profile, const library::InstalledVersion& package,
                                       const platform::Runner& runner, const files::GoOn& go_on = files::always);

// The profile that has to be prepared before the entry can be started, if any.
Result<std::optional<Path>> unprepared_retroarch_profile(const Path& data_folder, const library::Entry& entry);

}
