#pragma once
#include "commands/command.h"

namespace app {

// Every command of the program: one table for each feature.
std::span<const std::span<const commands::Command>> all_commands();
const commands::Command& command_named(std::string_view name);                // that there is

}
