#pragma once
#include "core/core.h"
#include "downloads/records.h"

// How far a job is, as its steps tell it; and the answer whether it may go on.
namespace downloads {

struct Progress {
    Status status;
    std::uint64_t downloaded = 0, speed = 0;                  // bytes, and bytes a second
    std::uint64_t percent = 0;                                // while extracting and activating
    bool is_played = false;                                   // the game, and the launcher did not start it
};

// Refuses when the job was removed, cancelled or paused, and when it has to wait: then it is already marked so, and
// whoever carries it out only stops.
Result<> apply_job_status(Core& core, std::string_view id, const Progress& now);

}
