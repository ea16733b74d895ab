#include "commands/gate.h"
#include "commands/command.h"

namespace commands {

bool command_allowed(std::string_view window, const Command& command, Account* account) {
    // These two pass where the command itself tells them that it belongs to another window.
    const bool is_told = !command.elsewhere.empty() && (window == "main" || window == "friends-chat");
    if (!command.is_for(window) && !is_told) return false;
    if (command.needs == Needs::nothing) return true;
    if (!account) return false;
    switch (command.needs) {
        case Needs::offline_play: return account->may_play_offline();
        case Needs::identity: return account->has_identity();
        case Needs::play: {
            const auto phase = account->phase();
            return phase == "signed-in" || phase == "offline";
        }
        case Needs::nothing:
        case Needs::signed_in: break;
    }
    return account->phase() == "signed-in";
}

}
