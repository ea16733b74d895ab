/*
 * Carries out the mod profile commands and lists them in the table through which they are called.
 * Each takes the lock on mod operations, works on the registry in the storage folder and answers
 * with a snapshot of it. Reading waits for a running operation, while the two that write go
 * through begin_operation(), which refuses at once.
 */
#include "engines/openmw/engine.h"
#include "engines/openmw/operation.h"
#include "engines/openmw/profiles.h"
#include "engines/openmw/snapshot.h"

using namespace commands;

namespace engines::openmw {
namespace {

// Waits for whoever works on mods, and shows what came of it.
Result<Snapshot> mod_profiles_snapshot(Store& store, ModOperationsLock& operations) {
    // Copied out, so that the library lock is free again before the wait: begin_operation() takes
    // it while holding the operations lock, and holding both in the opposite order could deadlock.
    const Path data_folder = TRY(store.read([](const Core& core) { return core.data_folder; }));
    const auto alone = TRY(operations.lock());
    const Path storage = TRY(mod_storage_folder(data_folder));
    return take_snapshot(storage, TRY(load_mod_registry(storage)));
}

Result<Snapshot> mod_profiles_save(Store& store, ModOperationsLock& operations, std::vector<Profile> profiles,
                                   std::uint64_t revision) {
    const Operation operation = TRY(begin_operation(store, operations));
    return take_snapshot(operation.storage, TRY(save_mod_profiles(operation.storage, std::move(profiles), revision)));
}

// Nothing when the player cancelled.
Result<std::optional<Snapshot>> mod_profile_choose_data(Store& store, ModOperationsLock& operations,
                                                        shell::Shell& shell, std::string profile) {
    const auto folder = shell.pick({.kind = shell::FileDialog::Kind::open_folder,
                                    .title = "Choose your Morrowind Data Files folder"});
    if (!folder) return std::nullopt;
    if (!folder->is_absolute()) return fail("Choose a local Data Files folder.");
    // Begun after the dialog, so that an open dialog blocks no other mod operation.
    const Operation operation = TRY(begin_operation(store, operations));
    // Only a check: a folder that cannot be scanned ends the command before the registry is
    // changed.
    TRY(scan_game_data(*folder));
    // Loaded under the operations lock, so that the write below does not undo another operation's
    // change.
    Registry registry = TRY(load_mod_registry(operation.storage));
    if (!find(registry.profiles, profile)) return fail("Choose an existing profile.");
    registry.data_paths[profile] = *folder;
    TRY(write_mod_registry(operation.storage, registry));
    return take_snapshot(operation.storage, std::move(registry));
}

constexpr Command rows[] = {
    command<mod_profiles_snapshot>("mod_profiles_snapshot", Run::task)
        .when_interrupted("Mod profiles could not be read."),
    command<mod_profiles_save>("mod_profiles_save", Run::task, "profiles", "revision")
        .when_interrupted("The profile change did not finish."),
    command<mod_profile_choose_data>("mod_profile_choose_data", Run::task, "profileId")
        .when_interrupted("The data folder could not be connected."),
};

}
}

// A const at namespace scope is local to its file unless it is declared extern.
extern const std::span<const Command> openmw_profile_commands;
constinit const std::span<const Command> openmw_profile_commands = engines::openmw::rows;
