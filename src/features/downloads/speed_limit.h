#pragma once
#include "base/throttle.h"
#include "core/core.h"

namespace downloads {

// The player's speed limit as he has it now. It holds for all downloads together: each counts there what has come, and
// then pauses for as long as it is told.
Throttle& speed_limit(const Core& core);

// Waits for a download's turn below the limit that `allowance` answers, or refuses, as the player's settings are now.
Result<Throttle*> wait_for_turn(std::uint64_t turn, const std::function<Result<Throttle*>()>& allowance,
                                std::stop_token stop, const char* when_stopped);

// For downloads that are no jobs of the queue: after `count` bytes, waits until more may come. Asks `go_on` meanwhile.
Result<> keep_to_speed_limit(Store& store, std::uint64_t count, const files::GoOn& go_on);

}
