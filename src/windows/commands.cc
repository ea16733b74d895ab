#include "commands/command.h"

using namespace commands;

namespace {

Result<> quit(shell::Shell& shell) {
    shell.quit();
    return {};
}

constexpr Command rows[] = {
    command<quit>("quit_launcher", Run::at_once),
};

}

extern const std::span<const Command> window_commands;
constinit const std::span<const Command> window_commands = rows;
