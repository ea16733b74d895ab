/*
 * Takes a game from the wish to play it to a running process, and gives back the process's number.
 * Work that may take long is done before the store is locked; then the checks and the start happen
 * under one lock. A game that needs a RetroArch profile is the exception: the lock is released
 * while the profile is prepared, then taken again, and what may have changed is checked once more.
 */
#include "play/play.h"
#include "catalogue/recipes.h"
#include "downloads/updates.h"
#include "launch/retroarch.h"
#include "launch/start.h"
#include "launch/tracking.h"
#include "library/document.h"
#include "mods/schedule.h"
#include "preferences/document.h"
#include "saves/automatic_sync.h"
#include "storage/busy.h"
#include "storage/state.h"
#include "upscaler/automatic.h"
#include "workshop/playtime.h"

namespace play {

Result<std::uint32_t> play(const Player& player, const std::string& game, Account::PlayMode mode,
                           std::stop_token stop) {
    auto& [store, client, account, cloud_saves, mod_changes, mod_operations, upscaler] = player;
    // Both ways to start end here. The upscaler is told only after the entry has started, and the
    // core must be locked.
    const auto start = [&](Core& core, const auto& entry, launch::Launch launch = {}) -> Result<std::uint32_t> {
        const auto pid = TRY(launch::start_entry(core, entry, std::move(launch)));
        upscaler::auto_attach_on_launch(upscaler, core, game);
        return pid;
    };
    // The lock lasts for this statement only, so the steps below begin without it.
    launch::watch_tracked_games(*TRY(store.lock()));          // the game may have ended just now
    // What may use the network comes first.
    std::shared_ptr<saves::SyncSession> synced;
    // Offline, `synced` stays null and neither the update check nor the sync is done.
    if (mode == Account::PlayMode::online) {
        TRY(downloads::require_reviewed_update_before_play(store, client, game));
        synced = saves::sync_before_launch(store, client, cloud_saves, game, stop);
    }
    mods::take_out_left_mods(store, client, mod_changes, game);
    launch::read_program_ahead(store, game);
    auto packs = workshop::begin_playtime(store, game);
    auto core = TRY(storage::lock_after_brief_work(store, game, stop));
    if (stop.stop_requested()) return fail(interrupted);      // all the above may have taken long
    if (mode == Account::PlayMode::offline) {
        TRY(account.check_offline_play(*core));
        const library::Entry* entry = core->library->find(game);
        // An entry that is missing or not managed passes this check; the steps below deal with it.
        if (entry && entry->managed && catalogue::is_setup_mode(game))
            return fail("Finish setting up this game before playing it offline.");
    }
    TRY(storage::ensure_game_playable(*core, game));
    const auto entry = TRY(launch::entry_to_start(*core, game));
    const auto profile = TRY(launch::unprepared_retroarch_profile(core->data_folder, entry));
    // Held until this function returns, so no mod operation can begin during the start. Other
    // games do not try for it.
    const auto mods = game == "openmw" ? mod_operations.try_lock() : std::nullopt;
    if (game == "openmw" && !mods) return fail("Wait for the mod operation to finish.");
    if (!profile) {
        launch::Launch launch;
        const auto owner = account.current_save_account(*core);
        const auto owner_key = owner ? std::optional(owner->key) : std::nullopt;
        launch.add(saves::keep_for_launch(*core, game, owner_key, std::move(synced)));
        launch.add(std::move(packs));
        return start(*core, entry, std::move(launch));
    }

    const auto runner = platform::Runner::find(core->launch->configuration_folder);
    {
        // Made while the core is still locked, so there is no gap in which the game is neither
        // locked nor marked as busy. It ends with this block, before the store is locked again.
        const storage::Operation preparing(store, *core, game);             // also for a second Play
        core.release();                                       // thousands of files are copied
        TRY(launch::prepare_retroarch_profile(store, *profile, entry.managed->current, runner, files::until(stop)));
    }
    auto core_again = TRY(store.lock());
    if (stop.stop_requested()) return fail(interrupted);
    if (mode == Account::PlayMode::offline) TRY(account.check_offline_play(*core_again));
    // `entry` is what the profile was prepared for. If, say, another installation became current
    // while the lock was free, the profile would not fit it.
    if (!entries_equal(TRY(launch::entry_to_start(*core_again, game)), entry))
        return fail("The installation or launch profile changed during setup. Please try Play again.");
    return start(*core_again, entry);
}

}
