#pragma once
#include "capture/target.h"

namespace capture {

// Takes a picture of the game as soon as the player is back in it. How that went, the notice tells. One at a time.
Result<> start_screenshot(State& state, CaptureTarget target);

// F12 takes one too, in the games that the launcher started. It listens only while one runs: a step of the upkeep.
void watch_screenshot_key(State& state);

}
