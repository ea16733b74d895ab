#pragma once
#include "base/guarded.h"

namespace enhancer {

// Held while the enhancer looks through a game's files, changes them, or takes in a pack: one thing at a time, without
// the library lock.
struct Enhancing {};                                          // commands find the lock by its type
using OneAtATime = Guarded<Enhancing>;

}
