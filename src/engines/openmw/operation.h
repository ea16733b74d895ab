#pragma once
#include "core/core.h"
#include "engines/openmw/registry.h"

namespace engines::openmw {

// What a command holds while it works on mods: nobody else does, and the engine neither runs nor starts.
struct Operation {
    ModOperationsLock::Locked alone;
    Path storage;
};
Result<Operation> begin_operation(Store& store, ModOperationsLock& operations);

}
