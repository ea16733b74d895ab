/*
 * Takes a game from the player's click to a running, tracked process. Slow work and work on the
 * network is done first without the store's lock; then the game is checked under the lock, its
 * entry is worked out and the process is started. A game whose emulator profile must still be
 * prepared gives the lock up for the copying, then takes it again and repeats the checks that may
 * have changed. Both ways end in the same starting function.
 */
#include "launch/play.h"
#include "catalogue/recipes.h"
#include "downloads/updates.h"
#include "engines/openttd/channels.h"
#include "launch/disc_data.h"
#include "launch/launch_command.h"
#include "launch/original_data.h"
#include "launch/profiles.h"
#include "launch/retroarch.h"
#include "launch/shadps4.h"
#include "launch/tracking.h"
#include "library/document.h"
#include "preferences/document.h"
#include "saves/automatic_sync.h"
#include "storage/busy.h"
#include "storage/state.h"
#include "workshop/playtime.h"

namespace launch {
namespace {

bool plays_testing(const library::Entry& entry) { return entry.testing && entry.testing->selected; }

}

Result<std::uint32_t> play(const Player& player, const std::string& game, Account::PlayMode mode,
                           std::stop_token stop) {
    auto& [store, client, account, cloud_saves, mod_changes, mod_operations] = player;
    // What may use the network comes first.
    std::shared_ptr<saves::SyncSession> synced;
    // Offline play skips the update check and the sync, so `synced` stays null.
    if (mode == Account::PlayMode::online) {
        TRY(downloads::require_reviewed_update_before_play(store, client, game));
        synced = saves::sync_before_launch(store, client, cloud_saves, game);
    }
    mods::take_out_left_mods(store, client, mod_changes, game);
    read_program_ahead(store, game);
    auto packs = workshop::begin_playtime(store, game);
    auto core = TRY(storage::lock_after_brief_work(store, game, stop));
    if (stop.stop_requested()) return fail(launch_interrupted);             // all the above may have taken long
    // Asked under the lock, just before the start. A managed game that is still in its setup mode
    // can't be played offline.
    if (mode == Account::PlayMode::offline) {
        TRY(account.check_offline_play(*core));
        const library::Entry* entry = core->library->find(game);
        if (entry && entry->managed && catalogue::is_setup_mode(game))
            return fail("Finish setting up this game before playing it offline.");
    }
    TRY(storage::ensure_game_playable(*core, game));
    const auto entry = TRY(entry_to_start(*core, game));
    const auto profile = TRY(unprepared_retroarch_profile(core->data_folder, entry));
    // Held until this function returns, so no mod operation can begin while the game is being
    // started. Other games take no such lock.
    const auto mods = game == "openmw" ? mod_operations.try_lock() : std::nullopt;
    if (game == "openmw" && !mods) return fail("Wait for the mod operation to finish.");
    if (!profile)
        return start_entry(*core, entry, {.saves = saves::keep_for_launch(*core, std::move(synced)),
                                          .workshop = std::move(packs)});

    const auto runner = platform::Runner::find(core->launch->configuration_folder);
    {
        // The operation is registered while the lock is still held and ends with this block.
        // Releasing the lock first would leave a gap in which another action could take the game.
        const storage::Operation preparing(store, *core, game);             // also for a second Play
        core.release();                                       // thousands of files are copied
        TRY(prepare_retroarch_profile(store, *profile, entry.managed->current, runner, files::until(stop)));
    }
    auto core_again = TRY(store.lock());
    if (stop.stop_requested()) return fail(launch_interrupted);
    if (mode == Account::PlayMode::offline) TRY(account.check_offline_play(*core_again));
    // While the lock was away the player may have changed the game or its profile. The prepared
    // files belong to the old entry, so a different one isn't started.
    if (!entries_equal(TRY(entry_to_start(*core_again, game)), entry))
        return fail("The installation or launch profile changed during setup. Please try Play again.");
    return start_entry(*core_again, entry);
}

// Results are dropped, so a failure here doesn't stop the launch.
void read_program_ahead(Store& store, std::string_view game) {
    std::shared_ptr<const library::Entry> entry;
    // The lock lasts only for this statement. The shared pointer keeps the entry alive for the
    // slow reading after it.
    if (auto core = store.lock()) entry = (*core)->library->share(game);
    if (!entry) return;
    (void)files::validate_windows_executable(entry->executable);
    if (game == "shadps4" && entry->managed)
        (void)files::sha256_of_program(entry->managed->current.root / shadps4_core);
    if (plays_testing(*entry)) engines::openttd::read_testing_ahead(entry->testing->version);
}

Result<library::Entry> entry_to_start(const Core& core, std::string_view game) {
    const library::Entry* entry = core.library->find(game);
    if (!entry) return fail("Add an executable for this game first.");
    // A selected testing version comes first, and the launch profile isn't applied to it.
    if (plays_testing(*entry)) return engines::openttd::testing_entry(core, *entry);
    return apply_launch_profile(core.data_folder, *entry);
}

Result<std::uint32_t> start_entry(Core& core, const library::Entry& entry, Launch launch) {
    const std::string& game = entry.game_id;
    // Asked here as well, because this function can be called without going through `play`.
    TRY(storage::ensure_game_playable(core, game));
    if (entry.managed) {
        TRY(storage::resolve_installation_root(core.storage->locations, game, entry.managed->current));
        if (needs_disc_image(game) && !entry.managed->current.data_prepared)
            return fail("Prepare your original PS2 ISO before launching this managed OpenGOAL copy.");
    }
    const auto runner = platform::Runner::find(core.launch->configuration_folder);
    // A reference into `launch`, so the arguments added below also reach the tracking.
    platform::Command& command = launch.command = TRY(build_launch_command(core.data_folder, entry, runner));
    // This must come before the engine's arguments are added, since one check compares the whole
    // list of arguments.
    if (entry.managed) TRY(check_disc_data(entry, command));
    command.arguments.insert(command.arguments.end(), launch.engine_arguments.begin(), launch.engine_arguments.end());
    launch.counts_time = !(entry.managed && catalogue::is_setup_mode(game));             // a wizard is no game
    // A failed start returns here, so only a process that exists is tracked.
    auto process = TRY(runner.start(command));
    return track(core, game, std::move(process), std::move(launch));
}

}
