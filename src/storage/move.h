#pragma once
#include "base/guarded.h"
#include "library/records.h"
#include <atomic>
#include <stop_token>

struct Core;

// Games move from one library folder to another while the launcher runs on. Every version is copied and the copy
// proven; only then does the library switch over, and only then do the original's files go. At any moment one of the
// two is whole.
namespace storage {

using files::Path;

inline constexpr const char* move_cancelled = "Move cancelled. Tolvu kept the original installation.";

// A move while it runs. The mover and whoever asks about it share this.
struct Move {
    std::atomic<std::uint64_t> copied = 0, total = 0;         // bytes; the total is 0 until everything was looked at
    std::stop_source cancel;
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

struct MovePlan {
    std::shared_ptr<const library::Entry> entry;              // as it was when the player asked
    std::string location;                                     // the new library
    Path game_folder;                                         // there
    std::map<Path, std::string> versions;                     // each version's folder, and the name of the new one
};

Result<MovePlan> plan_move(const Core& core, const std::string& game, const std::string& location);
// Answers what to tell the player. Takes the library lock by itself.
Result<std::string> move_game(Guarded<Core>& store, const MovePlan& plan, Move& move);

}
