#pragma once
#include "files/files.h"

namespace library {

// The folder that holds all of a game, as far as its program's place tells: engines put programs some folders deep.
Result<files::Path> executable_scan_root(const files::Path& executable);

// Not one that holds other things than a single game, like the player's home.
bool is_allowed_game_folder(const files::Path& folder);

// Crash reporters and installers of what a game needs lie among its files, but are not the game.
bool is_helper_program(const files::Path& program);

}
