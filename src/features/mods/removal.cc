/*
 * Takes a mod out of its game, or clears its place for a repair. For packs, both begin with
 * begin_change, which ties the work to one verified install and one mod slot. Removal of a mod
 * with managed_native goes to remove_native_bundle instead.
 */
#include "mods/removal.h"
#include "catalogue/mod_adapters.h"
#include "library/document.h"
#include "mods/install.h"
#include "mods/installation.h"
#include "mods/native_bundle.h"
#include "workshop/pack_removal.h"

namespace mods {
using workshop::PackRemoval;

namespace {

Result<workshop::ModsChange> begin_change(const ModChange& change, const Mod& mod, const char* otherwise) {
    // The lock is held for this statement only, so the game can change afterwards. That is why the
    // install is kept and compared with a fresh one in the check below.
    const VerifiedInstall install = TRY(verify_managed_install(
        *TRY(storage::lock_after_brief_work(change.store, mod.game_id, change.stop)), mod.game_id, true));
    return workshop::ModsChange::begin(change.store, mod.game_id, TRY(open_mod_slot(install.mods, mod.id)),
                                       [&](const Core& core) -> Result<> {
        if (TRY(verify_managed_install(core, mod.game_id)) != install) return fail(otherwise);
        return {};
    });
}

Result<PackRemoval> remove_file(const ModChange& change, const Mod& mod) {
    const std::string& game = TRY(catalogue::adapter_for_game(mod.game_id))->mod_game_id;
    return workshop::remove_pack(TRY(begin_change(change, mod, "The managed game changed. Retry removal.")), game);
}

}

Result<Status> remove_mod(const ModChange& change, const Mod& mod) {
    const auto has_own_copy = [&](const Core& core) { return core.library->installation(mod.game_id) != nullptr; };
    // Asked before anything is touched: without an installation in the library, the answer is a
    // status and no removal starts.
    if (!TRY(change.store.read(has_own_copy))) return Status::unsubscribed_game_absent_files_kept;
    const auto removal = TRY(mod.managed_native ? remove_native_bundle(change, mod) : remove_file(change, mod));
    return removal == PackRemoval::kept_local_copy ? Status::unsubscribed_local_copy_kept : Status::unsubscribed;
}

Result<> make_room_for_repair(const ModChange& change, const Mod& mod) {
    return workshop::back_up_for_repair(TRY(begin_change(change, mod, "The managed game changed. Retry repair.")));
}

}
