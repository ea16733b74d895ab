/*
 * Decides whether Workshop work on the game may start or go on. The checks build on each other:
 * the player's settings first, then who is busy with the game, then whether it still is the
 * installation that the work began with.
 */
#include "workshop/guards.h"
#include "downloads/queue.h"
#include "downloads/speed_limit.h"
#include "downloads/waits.h"
#include "workshop/mods_change.h"
#include <fmt/format.h>

namespace workshop {

Result<> ensure_downloads_allowed(const Core& core) {
    if (downloads::why_nothing_comes(core)) return fail(fmt::format("Workshop {}", mod_folder::paused_by_settings));
    return {};
}

Result<Throttle*> workshop_download_allowance(Store& store) {
    const auto core = TRY(store.lock());
    TRY(ensure_downloads_allowed(*core));
    using storage::Busy;
    // Brief storage work does not stop a download; longer work does.
    if (storage::who_is_busy(*core, game_id) == Busy::storage && !storage::is_briefly_busy(*core, game_id))
        return fail(sentence_of(Busy::storage));
    const auto download = downloads::download_of(*core, game_id);
    // A download of the game itself that is still fetching may run beside a pack. It gets in the
    // way once it is being installed.
    if (download && download->is_being_installed) return fail(sentence_of(Busy::download));
    return &downloads::speed_limit(*core);
}

Result<> ensure_same_game(const Core& core, const WorkshopGame& expected) {
    TRY(ensure_downloads_allowed(core));
    if (same_installation(TRY(resolve_workshop_game(core)), expected)) return {};
    return fail("The Zelda 64 installation changed. Reopen the Workshop listing to continue.");
}

Result<std::unique_ptr<storage::BusyGame>> acquire_workshop_download_guard(Store& store,
                                                                           const WorkshopGame& expected) {
    // The game is compared as part of taking hold of it, so a guard is not given for an
    // installation that changed.
    return hold_game(store, game_id, [&](const Core& core) { return ensure_same_game(core, expected); });
}

}
