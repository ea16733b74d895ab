#pragma once
#include "archive/input.h"

namespace archive {

// Undoes the filter for x86 programs that packs the targets of jumps and calls apart from the rest.
std::unique_ptr<Source> undo_bcj2(std::unique_ptr<Source> rest, std::unique_ptr<Source> calls, std::unique_ptr<Source> jumps,
                                  std::unique_ptr<Source> decisions);

}
