#pragma once
#include <memory>

namespace saves {

struct PendingArchive;
struct SyncSession;

// What the library lock guards of saves.
struct State {
    std::shared_ptr<SyncSession> running;                     // of the game that is played
    std::shared_ptr<SyncSession> finished;                    // of the last game: its last saves may still have to go up
    std::shared_ptr<const PendingArchive> review;             // the archive that the player looked into last
};

}
