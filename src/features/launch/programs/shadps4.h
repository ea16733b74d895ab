#pragma once
#include "library/records.h"
#include "platform/runner.h"

// shadPS4 is started through its official launcher, which keeps a list of emulators and the player's choice of one.
namespace launch {

using files::Path;

// Before every start: enters the installed emulator in the launcher's list, and chooses it unless the player chose
// another one. What else stands in the launcher's files is the player's and stays.
Result<> prepare_shadps4_profile(const Path& profile, const library::InstalledVersion& installed,
                                 const platform::Runner& runner);

}
