#pragma once
#include "files/files.h"

namespace library {

// The folder that holds all of a game, as far as its program's place tells: engines put programs some folders deep.
Result<files::Path> executable_scan_root(const files::Path& executable);

// Crash reporters and installers of what a game needs lie among its files, but are not the game.
bool is_helper_program(const files::Path& program);

}
