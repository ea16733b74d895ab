#include "launch/play.h"
#include "catalogue/recipes.h"
#include "downloads/updates.h"
#include "launch/disc_data.h"
#include "launch/launch_command.h"
#include "launch/profiles.h"
#include "launch/retroarch.h"
#include "launch/tracking.h"
#include "library/document.h"
#include "platform/runner.h"
#include "preferences/document.h"
#include "storage/busy.h"
#include "storage/state.h"
#include <algorithm>

namespace launch {
namespace {

// Large programs take a while to hash. Whoever needs the digest under the library lock later finds it done.
void hash_ahead(Store& store, std::string_view game) {
    std::shared_ptr<const library::Entry> entry;
    if (auto core = store.lock()) entry = (*core)->library->share(game);
    if (entry) (void)files::validate_windows_executable(entry->executable);
}

bool is_ready_installation(const library::Entry* entry) {
    return entry && entry->managed && !catalogue::is_setup_mode(entry->game_id);
}

// An installed game can be played while the launcher fetches an update by itself, or one that has to wait anyway. What
// the player asked for comes first, and nothing starts while files are put in place.
bool keeps_from_playing(const Core& core, const downloads::Job& job) {
    using enum downloads::Status;
    if (job.status == extracting || job.status == activating) return true;
    if (job.origin == downloads::Origin::automatic) return false;
    if (job.origin == downloads::Origin::on_launch) return downloads::installs_soon(core, job);
    return !downloads::job_hold_reason(core, job);
}

Result<> check_playable(const Core& core, std::string_view game) {
    if (auto busy = storage::who_is_busy(core, game)) return fail(busy->sentence());
    const bool waits = std::ranges::any_of(core.downloads->jobs(), [&](const downloads::Job& job) {
        return job.game_id == game && is_active(job.status) && keeps_from_playing(core, job);
    });
    if (waits || !is_ready_installation(core.library->find(game))) return storage::ensure_game_not_busy(core, game);
    return {};
}

}

Result<std::uint32_t> play(Store& store, net::Client& client, Account& account, const std::string& game,
                           Account::PlayMode mode) {
    // What may use the network comes first. Cloud saves follow the update.
    if (mode == Account::PlayMode::online) TRY(downloads::require_reviewed_update_before_play(store, client, game));
    hash_ahead(store, game);
    auto core = TRY(store.lock());
    if (mode == Account::PlayMode::offline) {
        TRY(account.check_offline_play(*core));
        const library::Entry* entry = core->library->find(game);
        if (entry && entry->managed && catalogue::is_setup_mode(game))
            return fail("Finish setting up this game before playing it offline.");
    }
    TRY(check_playable(*core, game));
    const auto entry = TRY(entry_to_start(*core, game));
    const auto profile = TRY(unprepared_retroarch_profile(core->data_folder, entry));
    if (!profile) return start_entry(*core, entry);

    core.release();                                           // thousands of files are copied
    TRY(prepare_retroarch_profile(*profile, entry.managed->current));
    auto core_again = TRY(store.lock());
    if (mode == Account::PlayMode::offline) TRY(account.check_offline_play(*core_again));
    if (!entries_equal(TRY(entry_to_start(*core_again, game)), entry))
        return fail("The installation or launch profile changed during setup. Please try Play again.");
    return start_entry(*core_again, entry);
}

Result<library::Entry> entry_to_start(const Core& core, std::string_view game) {
    const library::Entry* entry = core.library->find(game);
    if (!entry) return fail("Add an executable for this game first.");
    return apply_launch_profile(core.data_folder, *entry);
}

Result<std::uint32_t> start_entry(Core& core, const library::Entry& entry, Launch launch) {
    const std::string& game = entry.game_id;
    TRY(check_playable(core, game));
    if (entry.managed) {
        TRY(storage::resolve_installation_root(core.storage->locations, game, entry.managed->current));
        const auto* recipe = catalogue::installer_recipe(game);
        if (recipe && (recipe->setup == "jak1" || recipe->setup == "jak2") && !entry.managed->current.data_prepared)
            return fail("Prepare your original PS2 ISO before launching this managed OpenGOAL copy.");
    }
    platform::Command& command = launch.command = TRY(build_launch_command(core.data_folder, entry));
    if (entry.managed) TRY(check_disc_data(entry, command));
    command.arguments.insert(command.arguments.end(), launch.engine_arguments.begin(), launch.engine_arguments.end());
    launch.counts_time = !(entry.managed && catalogue::is_setup_mode(game));             // a wizard is no game
    auto process = TRY(platform::start_windows_program(command, core.launch->configuration_folder));
    return track(core, game, std::move(process), std::move(launch));
}

}
