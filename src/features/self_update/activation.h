#pragma once
#include "files/files.h"

// Gives a new version the place of the program that runs: both are one file.
namespace self_update {

// Lays the package beside the program, and asks it for its version. It stays there when it is whole on the disk and has
// told that one.
bool try_next_program(const files::Path& program, std::string_view package, std::string_view version);
// Gives it the program's name. The program that runs goes on as it is; the next start is the new one.
bool switch_to_next_program(const files::Path& program);
// When it is not wanted after all, or a kill has left it.
void remove_next_program(const files::Path& program);

}
