#pragma once
#include <string_view>

namespace commands {

// What the gate asks about the player's account. The command thread asks, so an answer may wait for a lock.
class Account {
public:
    virtual ~Account() = default;
    // "signed-in", "offline", "checking", "waiting", "signed-out" or "error"; empty when it cannot be told now.
    virtual std::string_view phase() = 0;
    virtual bool may_play_offline() = 0;                      // by a remembered sign-in that is still good
    virtual bool has_identity() = 0;
};

struct Command;

// Whether the window may run the command now. Without an account, only what needs none.
bool command_allowed(std::string_view window, const Command& command, Account* account);

}
