#pragma once
#include "archive/input.h"

namespace archive {

// Undoes LZMA2. Packed data may refer to what came up to `dictionary` bytes before, which costs each thread that much
// memory. Given a folder, only the last few megabytes stay there: what is older waits in a file without a name in the
// folder, and is seldom asked for.
std::unique_ptr<Source> undo_lzma2(std::unique_ptr<Source> packed, std::uint64_t dictionary,
                                   const files::Path& folder = {});

}
