/*
 * Takes a game from Play to a running process and answers that process's number. play() first does
 * the slow steps, some of which use the network, without keeping the store locked, then locks it
 * for the checks and the start. The locked store passes through prepare_first_profile(), which may
 * let it go for a while and answers a fresh lock. The first step that fails ends the launch with
 * its error, so the later steps can count on the earlier ones.
 */
#include "play/play.h"
#include "catalogue/recipes.h"
#include "downloads/updates.h"
#include "launch/programs/retroarch.h"
#include "launch/start.h"
#include "launch/tracking.h"
#include "library/document.h"
#include "mods/schedule.h"
#include "saves/automatic_sync.h"
#include "storage/busy.h"
#include "storage/state.h"
#include "upscaler/automatic.h"
#include "workshop/pack_removal.h"
#include "workshop/playtime.h"

namespace play {

namespace {

// Before RetroArch's first start thousands of files are copied, for which the library is let go.
Result<Store::Locked> prepare_first_profile(const Player& player, Store::Locked core, const library::Entry& entry,
                                            Account::PlayMode mode, std::stop_token stop) {
    const auto profile = TRY(launch::unprepared_retroarch_profile(core->data_folder, entry));
    if (!profile) return core;
    // Read before the release below, since core cannot be used after it.
    const auto runner = platform::Runner::find(core->launch->configuration_folder);
    {
        // Made while the library is still locked, so the game is marked as busy before another
        // caller can take the lock. The braces end the mark before the lock is taken again.
        const storage::BusyGame preparing(player.store, *core, entry.game_id);   // also for a second Play
        core.release();
        TRY(launch::prepare_retroarch_profile(player.store, *profile, entry.now.managed->current, runner,
                                              files::until(stop)));
    }
    auto core_again = TRY(player.store.lock());
    if (stop.stop_requested()) return fail(interrupted);
    // The account may have changed while the lock was free, so the check that play() made is
    // repeated.
    if (mode == Account::PlayMode::offline) TRY(player.account.check_offline_play(*core_again));
    // The profile was prepared for the entry as it was before the release. If the entry differs
    // now, the launch ends here instead of starting something else with that profile.
    if (!entries_equal(TRY(launch::entry_to_start(*core_again, entry.game_id)), entry))
        return fail("The installation or launch profile changed during setup. Please try Play again.");
    return core_again;
}

}

Result<std::uint32_t> play(const Player& player, const std::string& game, Account::PlayMode mode,
                           std::stop_token stop) {
    auto& [store, client, account, cloud_saves, mod_changes, mod_operations, upscaler] = player;
    launch::watch_tracked_games(*TRY(store.lock()));          // the game may have ended just now
    // What may use the network comes first.
    std::shared_ptr<saves::SyncSession> synced;
    // Offline, synced stays empty and is handed on like that to keep_for_launch().
    if (mode == Account::PlayMode::online) {
        TRY(downloads::require_reviewed_update_before_play(store, client, game));
        synced = saves::sync_before_launch(store, client, cloud_saves, game, stop);
    }
    mods::take_out_left_mods(store, client, mod_changes, game);
    workshop::take_out_left_packs(store, game);
    launch::read_program_ahead(store, game);
    auto packs = workshop::begin_playtime(store, game);
    auto core = TRY(storage::lock_after_brief_work(store, game, stop));
    if (stop.stop_requested()) return fail(interrupted);      // all the above may have taken long
    if (mode == Account::PlayMode::offline) {
        TRY(account.check_offline_play(*core));
        const library::Entry* entry = core->library->find(game);
        if (entry && entry->now.managed && catalogue::is_setup_mode(game))
            return fail("Finish setting up this game before playing it offline.");
    }
    TRY(storage::ensure_game_playable(*core, game));
    const auto entry = TRY(launch::entry_to_start(*core, game));
    // core is given away here; from now on ready is the locked store.
    const auto ready = TRY(prepare_first_profile(player, std::move(core), entry, mode, stop));
    // Held until play() returns, so it covers the start as well. try_lock() does not wait: a
    // running mod operation ends the launch with a message. Other games go without this lock.
    const auto mods = game == "openmw" ? mod_operations.try_lock() : std::nullopt;
    if (game == "openmw" && !mods) return fail("Wait for the mod operation to finish.");

    launch::Launch launch;
    const auto owner = account.current_save_account(*ready);
    const auto owner_key = owner ? std::optional(owner->key) : std::nullopt;
    launch.add(saves::keep_for_launch(*ready, game, owner_key, std::move(synced)));
    launch.add(std::move(packs));
    const auto pid = TRY(launch::start_entry(*ready, entry, std::move(launch)));
    // Reached only once the game has started; its process number is answered whatever comes of
    // this.
    upscaler::auto_attach_on_launch(upscaler, *ready, game);
    return pid;
}

}
