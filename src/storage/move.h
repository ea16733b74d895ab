#pragma once
#include "json/table.h"
#include <atomic>

// Games move from one library folder to another while the launcher runs on.
namespace storage {

// A move while it runs. The mover and whoever asks about it share this.
struct Move {
    std::atomic<std::uint64_t> copied = 0, total = 0;         // bytes; the total is 0 until everything was looked at
    std::atomic<bool> cancelled = false;
    std::atomic<bool> finishing = false;                      // too late to cancel
};

// What the player is told of a move, also after its end.
struct MoveProgress {
    std::string state = "moving";                             // then "complete", "cancelled" or "failed"
    std::uint64_t copied = 0, total = 0;
    std::string message;                                      // how it ended
    bool can_cancel = false;
    static const json::Record table;
};

}
