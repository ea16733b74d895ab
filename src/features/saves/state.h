#pragma once
#include <memory>

namespace saves {

struct PendingArchive;
struct SyncSession;

// What the library lock guards of saves.
struct State {
    std::shared_ptr<SyncSession> unsent;                      // what may still have to go up; `SlotOwner` tells that too
    std::shared_ptr<const PendingArchive> review;             // the archive that the player looked into last
};

}
