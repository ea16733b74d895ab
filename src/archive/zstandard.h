#pragma once
#include "archive/input.h"

namespace archive {

// Undoes Zstandard compression. Data that refers to what came more than `window` bytes before is refused: it would cost
// so much memory.
std::unique_ptr<Source> undo_zstandard(std::unique_ptr<Source> packed, std::uint64_t window);

}
