#include "app/commands.h"

using Rows = const std::span<const commands::Command>;
extern Rows community_commands, upcoming_commands;

namespace app {

std::span<const std::span<const commands::Command>> all_commands() {
    static const std::span<const commands::Command> tables[] = {
        community_commands,
        upcoming_commands,
    };
    return tables;
}

}
