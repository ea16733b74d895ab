#pragma once
#include "core/core.h"
#include "downloads/queue.h"

// "May this come now?" is asked here, for games, mods, packs and the packages of a backup alike.
namespace downloads {

// Why nothing comes now, whatever it is for.
std::optional<Wait> why_nothing_comes(const Core& core);

// Why the job's game does not want it, however long that lasts.
std::optional<Wait> why_held(const Core& core, const Job& job);
HeldJobs held_job_ids(const Core& core);
// Why the job does not go on now, but for the pause before its next try (`wait_left`).
std::optional<Wait> why_waits(const Core& core, const Job& job);

// Whether the game is played, or its original data set up.
bool is_in_use(const Core& core, std::string_view game);

}
