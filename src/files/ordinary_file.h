#pragma once
#include "files/files.h"

namespace files {

// Opens a file that the player chose. Refuses links, also among the folders above it.
Result<File> open_ordinary_file(const Path& path);

}
