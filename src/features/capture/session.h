#pragma once
#include "capture/target.h"

// Filming the game while it is played: as one recording, or into a buffer whose last moments can be saved. One at a time.
namespace capture {

Result<> start_capture_session(State& state, CaptureTarget target, Kind kind, const Options& options);

// Makes a capture of the replay buffer, which goes on meanwhile. The answer comes later; how it went, the notice tells
// as well.
Result<std::future<Result<>>> queue_replay_save(State& state);
inline constexpr const char* replay_unfinished =
    "Replay save did not finish. Your temporary buffer remains available.";

// Ctrl+Shift+F10 saves one too, in the games that the launcher started. It is taken from other programs only while such
// a game is in front: a step of the overlay's upkeep.
void watch_replay_key(State& state);

}
