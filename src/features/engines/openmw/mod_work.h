#pragma once
#include "engines/openmw/registry.h"
#include "engines/openmw/unpacking.h"
#include "storage/busy.h"

namespace shell { class Shell; }

namespace engines::openmw {

// What a command holds while it works on mods: nobody else does, and the engine neither runs nor starts.
struct ModWork {
    ModOperationsLock::Locked alone;
    Path storage;
};
Result<ModWork> begin_mod_work(Store& store, ModOperationsLock& operations);

// Reading or writing many files may last minutes. Pages hear how far it is by "tolvu-mod-progress", and end it as they
// end a move, by this name: the game itself is not busy.
struct LongWork {
    std::unique_ptr<storage::BusyGame> operation;
    Progress progress;
};
// `stopped` is the answer when the player or the program ends it.
Result<LongWork> begin_long_work(Store& store, shell::Shell& shell, std::stop_token ending, std::string_view stopped);

}
