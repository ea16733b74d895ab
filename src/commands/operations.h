#pragma once
#include "commands/command.h"

namespace commands {

// The operations that the shell itself offers to pages, beside the program's commands: "plugin:window|close" and its
// like. `shell::admit_operation` decides which window may ask for which; they need the state `shell::Shell`.
extern const std::span<const Command> shell_operations;

}
