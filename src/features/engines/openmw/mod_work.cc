/*
 * Starts work on mods, either under the operations lock after a check that the game is idle, or as
 * a long operation that reports progress. The protection lasts as long as the returned value is
 * kept.
 */
#include "engines/openmw/mod_work.h"
#include "storage/progress.h"

namespace engines::openmw {

Result<ModWork> begin_mod_work(Store& store, ModOperationsLock& operations) {
    auto alone = operations.try_lock();
    if (!alone) return fail("Another mod operation is in progress.");
    auto core = TRY(store.lock());
    TRY(storage::ensure_game_not_busy(*core, "openmw"));
    Path storage = TRY(mod_storage_folder(core->data_folder));
    return ModWork{std::move(*alone), std::move(storage)};
}

Result<LongWork> begin_long_work(Store& store, shell::Shell& shell, std::stop_token ending, std::string_view stopped) {
    auto operation = TRY(storage::BusyGame::begin(store, "openmw-mods", std::move(ending)));
    // The lambda refers to the operation itself and not to the pointer, so moving the pointer
    // below does no harm. `shell` and the text of `stopped` must outlive it.
    Progress progress = [&shell, &operation = *operation, stopped](std::uint64_t bytes) {
        return storage::reported(shell, operation, bytes, stopped, "tolvu-mod-progress");
    };
    return LongWork{std::move(operation), std::move(progress)};
}

}
