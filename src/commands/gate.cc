#include "commands/gate.h"
#include "commands/command.h"

namespace commands {

bool command_allowed(std::string_view window, const Command& command, Account* account) {
    // These two pass where the command itself tells them that it belongs to another window.
    const bool is_told = !command.elsewhere.empty() && (window == "main" || window == "friends-chat");
    if (!command.is_for(window) && !is_told) return false;
    return command.needs == Needs::nothing || (account && account->has(command.needs));
}

}
