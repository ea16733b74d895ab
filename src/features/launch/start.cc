/*
 * Turns a library entry into a running process that is tracked. `entry_to_start` picks what to
 * run, either the version for testing or the entry with its launch profile; `start_entry` checks
 * it, builds and starts the command, and gives the process to `track`. `read_program_ahead` comes
 * before both and does its slow reading outside the lock.
 */
#include "launch/start.h"
#include "catalogue/recipes.h"
#include "launch/disc_data.h"
#include "launch/launch_command.h"
#include "launch/original_data.h"
#include "launch/tracking.h"
#include "library/document.h"
#include "library/launch_profiles.h"
#include "storage/busy.h"
#include "storage/state.h"

namespace launch {

void read_program_ahead(Store& store, std::string_view game) {
    std::shared_ptr<const library::Entry> entry;
    TestingChannel testing;
    // The lock ends with this statement. The shared pointer keeps the entry alive for the reads
    // that follow.
    if (auto core = store.lock()) entry = (*core)->library->share(game), testing = (*core)->launch->testing;
    if (!entry) return;
    (void)files::validate_windows_executable(entry->now.executable);
    if (game == "shadps4" && entry->now.managed)
        (void)files::sha256_of_program(entry->now.managed->current.root / catalogue::shadps4_core);
    if (plays_testing(*entry)) testing.read_ahead(entry->testing->version);
}

Result<library::Entry> entry_to_start(const Core& core, std::string_view game) {
    const library::Entry* entry = core.library->find(game);
    if (!entry) return fail("Add an executable for this game first.");
    if (plays_testing(*entry)) return core.launch->testing.entry_to_start(core, *entry);
    return apply_launch_profile(core.data_folder, *entry);
}

Result<std::uint32_t> start_entry(Core& core, const library::Entry& entry, Launch launch) {
    const std::string& game = entry.game_id;
    TRY(storage::ensure_game_playable(core, game));
    if (entry.now.managed) {
        TRY(storage::resolve_installation_root(core.storage->locations, game, entry.now.managed->current));
        if (needs_disc_image(game) && !entry.now.managed->current.data_prepared)
            return fail("Prepare your original PS2 ISO before launching this managed OpenGOAL copy.", "no_disc");
    }
    const auto runner = platform::Runner::find(core.launch->configuration_folder);
    // A reference into `launch`, so the arguments added below are also in the command that `track`
    // receives.
    platform::Command& command = launch.command = TRY(build_launch_command(core.data_folder, entry, runner));
    if (entry.now.managed) TRY(check_disc_data(entry, command));
    command.arguments.insert(command.arguments.end(), launch.engine_arguments.begin(), launch.engine_arguments.end());
    // Has to be set before `launch` is moved into `track`.
    if (entry.now.managed && catalogue::is_setup_mode(game)) launch.kind = Launch::Kind::setup;
    auto process = TRY(runner.start(command));
    return track(core, game, std::move(process), std::move(launch));
}

}
