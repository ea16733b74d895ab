#pragma once
#include "shell/shell.h"
#include <span>

namespace overlay {

// Where the overlay lies over a game: over all that shows of it, without the desktop's panels unless the game covers
// them too, and beyond the edges of a game that is too small for it. `game` is the inside of its window.
Result<Rectangle> place_over_game(const Rectangle& game, std::span<const shell::Monitor> monitors);

// Where it shows without a game: in the middle of the screen.
Result<Rectangle> place_preview(const shell::Monitor& monitor);

// Where a note shows: in the game's upper right corner, as far as that is on the screen. Nothing without a monitor.
std::optional<Rectangle> place_note(const Rectangle& game, int width, int height,
                                    std::span<const shell::Monitor> monitors);

// Whether the player sees most of it: monitors come and go, and change their size.
bool is_on_screen(const Rectangle& window, std::span<const shell::Monitor> monitors);

}
