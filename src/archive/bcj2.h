#pragma once
#include "archive/input.h"

namespace archive {

// Undoes the filter for x86 programs that packs the targets of calls and jumps apart from the rest. The last source
// tells for each call and jump whether its target was taken out.
struct Bcj2Sources { std::unique_ptr<Source> rest, calls, jumps, decisions; };
std::unique_ptr<Source> undo_bcj2(Bcj2Sources sources);

}
