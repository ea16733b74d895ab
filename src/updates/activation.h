#pragma once
#include "files/files.h"

// Gives a new version the place of the program that runs: both are one file.
namespace updates {

// The package gets the program's name once it is whole on the disk and, asked for its version, has told that one. The
// program that runs goes on as it is; the next start is the new one. Nothing changes when it fails.
bool replace_program(const files::Path& program, std::string_view package, std::string_view version);

// What a kill has left of that.
void remove_unfinished_program(const files::Path& program);

}
