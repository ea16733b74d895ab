#pragma once
#include "shell/shell.h"
#include "storage/busy.h"
#include <atomic>

namespace storage {

// True a few times a second at most, whichever threads ask.
class Pulse {
public:
    bool is_due();

private:
    std::atomic<std::int64_t> next = 0;                       // ms
};

// What long work on mods or captures asks whether it may go on. The pages hear a few times a second how far it is, by
// that event; the player and the end of the program stop it with the sentence `interrupted`.
files::GoOn reported(shell::Shell& shell, const BusyGame& operation, std::uint64_t total, std::string_view interrupted,
                     std::string_view event);

}
