#pragma once
#include "base/clock.h"
#include "storage/locations.h"
#include "storage/neighbours.h"
#include "storage/unfinished.h"
#include <atomic>

namespace storage {

// Long work for a game, whose player waits for it.
enum class WorkKind : std::uint8_t { backup, restore, move, preparation, testing, libraries };
enum class WorkState : std::uint8_t { running, complete, cancelled, failed };

// How far such work is. Whoever does it and whoever asks share this.
struct WorkProgress {
    std::atomic<std::uint64_t> done = 0, total = 0;           // bytes; the total is 0 until everything was looked at
    std::stop_source cancel;
    std::atomic<bool> finishing = false;                      // too late to cancel
    std::atomic<bool> is_waiting = false;                     // until the player lets downloads run
    // The rest is guarded by the library lock.
    std::chrono::steady_clock::time_point start = steady_now(), end;
    std::string operation;                                    // what it keeps busy: the game, or a name of its own
    WorkState state = WorkState::running;
    std::string message;                                      // how it ended, or what the player has to know of it
    std::string file;                                         // that the refusal means
};

// Work on a game's files, as `storage::BusyGame` keeps it.
struct Ongoing {
    std::stop_source stop;
    bool is_brief = false;
};

// What the library lock guards of the library's folders and of the work on them.
struct State {
    Locations locations;
    Neighbours neighbours;
    std::map<std::string, Ongoing, std::less<>> operations;                      // by game, or an id of its own
    // The last of each kind for each game.
    std::map<std::pair<std::string, WorkKind>, std::shared_ptr<WorkProgress>> works;
    std::shared_ptr<Guarded<LeftoverList>> leftovers;         // has a lock of its own; none when it cannot be read
};

}

template <>
inline constexpr json::Spelling json::names<storage::WorkKind>[] = {
    "backup", "restore", "move", "preparation", "testing", "libraries"};
template <>
inline constexpr json::Spelling json::names<storage::WorkState>[] = {"running", "complete", "cancelled", "failed"};
