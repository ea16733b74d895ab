#pragma once
#include "capture/state.h"

// Who may capture, and which game.
namespace capture {

// A game's window, as it was when the capture began. Whoever goes on for longer asks again whether that still holds.
struct CaptureTarget {
    overlay::GameTarget game_session;
    std::string owner;
    std::uint64_t window = 0;
    std::uint32_t process_id = 0;
    bool graphics_capture = false;                            // by the system's graphics; else from the desktop
};

// The captures' mark of the account that is signed in.
Result<std::string> capture_owner(State& state);
Result<> check_capture_owner(State& state, std::string_view owner);

enum class Seen : std::uint8_t { below_overlay, in_front };
Result<CaptureTarget> resolve_capture_target(State& state, Seen window);

// Whether the same player still plays the same run of the game. False when the program ends.
bool capture_session_valid(State& state, const CaptureTarget& target);
// Whether the player looks at the game: neither at another program nor at the overlay above it.
bool target_in_foreground(State& state, const CaptureTarget& target);
bool is_in_overlay(State& state, const CaptureTarget& target);              // the one above the game

}
