/*
 * Takes a mod's files out of its game, or backs up its file ahead of a repair. The registry is not
 * touched: remove_mod answers the status, and writing it down is left to the caller.
 */
#include "mods/removal.h"
#include "catalogue/mod_adapters.h"
#include "library/document.h"
#include "mods/install.h"
#include "mods/installation.h"
#include "mods/native_bundle.h"
#include "storage/busy.h"
#include "workshop/pack_removal.h"

namespace mods {

using workshop::PackRemoval;

namespace {

// Does something with the mod's file while nobody can start the game or change it.
template <class F> auto with_file(const ModChange& change, const Mod& mod, F&& act)
    -> std::invoke_result_t<F, const workshop::PackSlot&> {
    const auto lock = [&] { return storage::lock_after_brief_work(change.store, mod.game_id, change.stop); };
    // Checked under a lock that is not kept, as the wait for the activation comes next. This call
    // also creates the mods folder. Since the game may change during the wait, the install is
    // checked again under the second lock.
    const Path mods = TRY(verify_managed_install(*TRY(lock()), mod.game_id, true)).mods;
    TRY(workshop::lock_activation(mods));                     // who is at them now must not find the game busy
    auto core = TRY(lock());
    const VerifiedInstall install = TRY(verify_managed_install(*core, mod.game_id));
    // Begun before the core is released, so the game is marked busy without a gap after the check.
    const storage::Operation operation(change.store, *core, mod.game_id, {}, storage::Operation::Takes::a_moment);
    core.release();
    const workshop::PackSlot slot = TRY(open_mod_slot(install.mods, mod.id));
    return act(slot);
}

Result<PackRemoval> remove_file(const ModChange& change, const Mod& mod) {
    const std::string game = TRY(catalogue::adapter_for_game(mod.game_id))->mod_game_id;
    return with_file(change, mod, [&](auto& slot) { return workshop::remove_pack(slot, game); });
}

}

// Without an installation of the game no file is touched, and that is an answer, not a failure.
Result<Status> remove_mod(const ModChange& change, const Mod& mod) {
    const auto has_own_copy = [&](const Core& core) { return core.library->installation(mod.game_id) != nullptr; };
    if (!TRY(change.store.read(has_own_copy))) return Status::unsubscribed_game_absent_files_kept;
    const auto removal = TRY(mod.managed_native ? remove_native_bundle(change, mod) : remove_file(change, mod));
    return removal == PackRemoval::kept_local_copy ? Status::unsubscribed_local_copy_kept : Status::unsubscribed;
}

Result<> make_room_for_repair(const ModChange& change, const Mod& mod) {
    return with_file(change, mod, workshop::back_up_for_repair);
}

}
