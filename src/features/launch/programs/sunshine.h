#pragma once
#include "platform/runner.h"

namespace launch {

using files::Path;

// The configuration of a managed Sunshine, which keeps all of its files in the profile. It is made when it is missing;
// what exists stays, and is Sunshine's and the player's. `program_folder` has the applications that come with the
// program.
Result<Path> prepare_sunshine_profile(const Path& profile, const Path& program_folder,
                                      const platform::Runner& runner);

}
