/*
 * Takes the operations lock without waiting, then the library lock to see that the game is not
 * busy. The Operation keeps only the first.
 */
#include "engines/openmw/operation.h"
#include "storage/busy.h"

namespace engines::openmw {

Result<Operation> begin_operation(Store& store, ModOperationsLock& operations) {
    auto alone = operations.try_lock();
    if (!alone) return fail("Another mod operation is in progress.");
    auto core = TRY(store.lock());
    TRY(storage::ensure_game_not_busy(*core, "openmw"));
    return Operation{std::move(*alone), TRY(mod_storage_folder(core->data_folder))};
}

}
