#pragma once
#include "platform/processes.h"

// Windows programs start through another program, the runner. It is `wine`, unless `runner.json` in the configuration
// folder names one: {"command": ["/path/to/runner", "first argument"]}. The program's path and arguments follow.
namespace platform {

Result<Process> start_windows_program(const Command& program, const files::Path& configuration_folder);

// Where such programs find what belongs to their system. Absolute when it can be told.
files::Path windows_folder();

}
