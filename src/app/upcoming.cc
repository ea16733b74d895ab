#include "commands/command.h"

// Commands whose features do not exist yet: they read their arguments, check the calling window and then say so.
// Whoever builds a feature takes its rows from here and writes the real ones in the feature's `commands.cc`.
using namespace commands;
using enum Run;

namespace {

template <class... Arguments, class... Keys> consteval Command upcoming(std::string_view name, Run run, Keys... keys) {
    return command<not_yet<Arguments...>>(name, run, keys...);
}

constexpr Command rows[] = {
    // updates
    upcoming<>("launcher_update_restart", task).in_chat().with(Needs::nothing),
};

}

extern const std::span<const Command> upcoming_commands;
constinit const std::span<const Command> upcoming_commands = rows;
