#pragma once
#include <cstdint>
#include <string_view>

namespace commands {

enum class Needs : std::uint8_t;
struct Command;

// Whom the gate asks about the player. The command thread does, so an answer may wait for a lock.
class Account {
public:
    virtual ~Account() = default;
    virtual bool has(Needs wanted) = 0;
};

// Whether the window may run the command now. Without an account, only what needs none.
bool command_allowed(std::string_view window, const Command& command, Account* account);

}
