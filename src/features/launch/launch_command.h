#pragma once
#include "library/records.h"
#include "platform/runner.h"

namespace launch {

using files::Path;

// What exactly is started for a library entry: checks the program, and points managed applications at settings of their
// own.
Result<platform::Command> build_launch_command(const Path& data_folder, const library::Entry& entry,
                                               const platform::Runner& runner);

}
