/*
 * Carries out the commands for OpenMW mod profiles: reading and saving them, connecting the game's
 * data, verifying files and importing mods. Commands that change the registry load it afresh after
 * `begin_mod_work`, change that copy, write it and answer with a snapshot of it. An import with
 * choices takes two commands: the first leaves a pending import, and the second finishes it by its
 * token, unless it is cancelled. File dialogs come before `begin_mod_work`, so an open dialog
 * holds up no other mod work. The table at the end ties the functions to their command names.
 */
#include "engines/openmw/component_import.h"
#include "engines/openmw/engine.h"
#include "engines/openmw/mod_work.h"
#include "engines/openmw/pending_imports.h"
#include "engines/openmw/profile_launch.h"
#include "engines/openmw/profiles.h"
#include "engines/openmw/snapshot.h"
#include "engines/openmw/zip_import.h"

using namespace commands;

namespace engines::openmw {
namespace {

// Waits for whoever works on mods, and shows what came of it.
Result<Snapshot> mod_profiles_snapshot(Store& store, ModOperationsLock& operations) {
    // Only the path is taken from the store, which is then not needed while this waits for the mod
    // lock.
    const Path data_folder = TRY(store.read([](const Core& core) { return core.data_folder; }));
    // Held until the return, so that the registry and the files behind the snapshot belong
    // together.
    const auto alone = TRY(operations.lock());
    const Path storage = TRY(mod_storage_folder(data_folder));
    return take_snapshot(storage, TRY(load_mod_registry(storage)));
}

Result<Snapshot> mod_profiles_save(Store& store, ModOperationsLock& operations, std::vector<Profile> profiles,
                                   std::uint64_t revision) {
    const ModWork operation = TRY(begin_mod_work(store, operations));
    return take_snapshot(operation.storage, TRY(save_mod_profiles(operation.storage, std::move(profiles), revision)));
}

Result<std::optional<Snapshot>> mod_profile_choose_data(Store& store, ModOperationsLock& operations,
                                                        shell::Shell& shell, std::string profile) {
    const auto folder = TRY(shell.pick({.kind = shell::FileDialog::Kind::open_folder,
                                        .title = "Choose your Morrowind Data Files folder",
                                        .not_local = "Choose a local Data Files folder."}));
    // A closed dialog is no failure: the answer is empty and nothing changes. The import commands
    // do the same.
    if (!folder) return std::nullopt;
    const ModWork operation = TRY(begin_mod_work(store, operations));
    // Called for its refusal alone: a folder that cannot be scanned ends the command before the
    // registry is touched.
    TRY(scan_game_data(*folder));
    Registry registry = TRY(load_mod_registry(operation.storage));
    // Has to come before the assignment, as `data_paths[profile]` would create an entry even for a
    // profile that does not exist.
    if (!find(registry.profiles, profile)) return fail("Choose an existing profile.");
    registry.data_paths[profile] = *folder;
    TRY(write_mod_registry(operation.storage, registry));
    return take_snapshot(operation.storage, std::move(registry));
}

// Also the files of mods that are switched off. Each is read again: a disk may fail without a change.
Result<Snapshot> mod_profile_verify_files(Store& store, ModOperationsLock& operations, shell::Shell& shell,
                                          std::stop_token stop, std::string id) {
    const ModWork operation = TRY(begin_mod_work(store, operations));
    Registry registry = TRY(load_mod_registry(operation.storage));
    // Points into `registry`, which may therefore be moved into the snapshot only after the
    // verification.
    const Profile* profile = find(registry.profiles, id);
    if (!profile) return fail("Choose a profile first.");
    const LongWork work = TRY(begin_long_work(store, shell, stop, check_stopped));
    // The registry is not written here. A failed check ends the command with its error, and a
    // snapshot is answered only when all went well.
    TRY(verify_mods(operation.storage, registry, profile->mods, work.progress, files::sha256_file));
    return take_snapshot(operation.storage, std::move(registry));
}

// ---- archives

using Mod = std::optional<std::string>;

constexpr char import_stopped[] = "The mod import was stopped.";

// The size serves only to show progress. Where it cannot be read, 0 is passed on and the import
// goes ahead; a real problem with the archive is left for the import itself to report.
std::uint64_t size_of_archive(const Path& archive) {
    files::Failure unknown;
    const auto size = std::filesystem::file_size(archive, unknown);
    return unknown ? 0 : size;
}

// From now on the profile uses the imported package, with all its plugins.
Result<> save_import(const Path& storage, Registry& registry, std::string_view profile_id, Package package) {
    Profile* profile = find(registry.profiles, profile_id);
    if (!profile) return fail("The profile is no longer available.");
    // The limit applies to additions only: a profile with `most_mods` mods can still take another
    // version of one it has.
    Choice* choice = find(profile->mods, package.id);
    if (!choice && profile->mods.size() >= most_mods)
        return fail("This profile is full. The imported files were retained.");
    // Only a new mod is switched on here. One that the profile has already keeps its state, so
    // updating a mod that is switched off leaves it off.
    if (!choice) choice = &profile->mods.emplace_back(Choice{.id = package.id, .enabled = true});
    choice->version = package.version;
    // The list of plugins was chosen for the package used before; without one, all plugins of the
    // new package count.
    choice->plugins.reset();
    // The package is recorded and the choice set in memory first, and one write then stores both.
    // If either step fails, the callers give up their changed copy of the registry, and the
    // storage is tidied. The earlier returns skip the tidying, so the files of a full profile's
    // import stay, as its message says.
    auto recorded = record_package_version(registry, package);
    if (recorded) recorded = write_mod_registry(storage, registry);
    if (!recorded) remove_unneeded(storage);
    return recorded;
}

// What the profile has of the mod now, by its digest.
std::string package_of(const Registry& registry, std::string_view profile, const Mod& mod) {
    // With a `mod`, the profile must exist, as its pointer is used without a test; the caller runs
    // `check_profile_import` first. Without a `mod`, or if its package cannot be resolved, the
    // answer is an empty string.
    const Choice* choice = mod ? find(find(registry.profiles, profile)->mods, *mod) : nullptr;
    const auto package = choice ? resolve_saved_package(registry, *choice) : fail("");
    return package ? (*package)->archive_sha256 : "";
}

Result<std::optional<Plan>> mod_profile_prepare_import(Store& store, ModOperationsLock& operations, shell::Shell& shell,
                                                       std::stop_token stop, std::string profile, Mod mod) {
    const auto archive = TRY(shell.pick({.title = "Choose an OpenMW mod archive",
                                         .filters = {{"Mod archives", {"zip", "7z"}}},
                                         .not_local = "Choose a local mod archive."}));
    if (!archive) return std::nullopt;
    const ModWork operation = TRY(begin_mod_work(store, operations));
    const Registry registry = TRY(load_mod_registry(operation.storage));
    // Asked before the long work begins, so that a refused import does not first unpack an
    // archive.
    TRY(check_profile_import(registry, profile, mod));
    const LongWork work = TRY(begin_long_work(store, shell, stop, import_stopped));
    // The profile, the mod and the registry's revision go along with the pending import. Finishing
    // passes the same three again, with the revision as it is by then.
    return prepare_pending_import(operation.storage, *archive,
                                  {profile, mod, registry.revision, package_of(registry, profile, mod)},
                                  work.progress(size_of_archive(*archive)));
}

Result<Snapshot> mod_profile_finish_import(Store& store, ModOperationsLock& operations, shell::Shell& shell,
                                           std::stop_token stop, std::string profile, Mod mod, std::string token,
                                           std::vector<std::string> components) {
    const ModWork operation = TRY(begin_mod_work(store, operations));
    // Loaded anew, as the mod lock was free between the two commands and the profiles may have
    // changed since the preparation.
    Registry registry = TRY(load_mod_registry(operation.storage));
    TRY(check_profile_import(registry, profile, mod));
    const LongWork work = TRY(begin_long_work(store, shell, stop, import_stopped));
    Package package = TRY(finish_pending_import(operation.storage, token, components, {profile, mod, registry.revision},
                                                work.progress));
    // The pending import is removed only after the registry is written, so a failure up to here
    // does not make this command discard it. A failed removal is ignored, because the mod is in
    // the profile by then.
    TRY(save_import(operation.storage, registry, profile, std::move(package)));
    (void)remove_pending_import(operation.storage, token);
    return take_snapshot(operation.storage, std::move(registry));
}

// For data that is laid out already, without choices.
Result<std::optional<Snapshot>> mod_profile_import_archive(Store& store, ModOperationsLock& operations,
                                                           shell::Shell& shell, std::stop_token stop,
                                                           std::string profile, Mod mod) {
    const auto archive = TRY(shell.pick({.title = "Import prepared OpenMW mod data",
                                         .filters = {{"Mod ZIP archive", {"zip"}}},
                                         .not_local = "Choose a local ZIP archive."}));
    if (!archive) return std::nullopt;
    const ModWork operation = TRY(begin_mod_work(store, operations));
    Registry registry = TRY(load_mod_registry(operation.storage));
    TRY(check_profile_import(registry, profile, mod));
    const LongWork work = TRY(begin_long_work(store, shell, stop, import_stopped));
    Package package = TRY(import_mod_zip(operation.storage, *archive, work.progress(size_of_archive(*archive))));
    // Has to come before `save_import`, which looks for the choice by this id. If the player
    // updates mod "a" with an archive that calls itself "b", the choice "a" gets the new version
    // instead of a second mod being added.
    if (mod) package.id = *mod;                               // whatever the archive calls itself
    TRY(save_import(operation.storage, registry, profile, std::move(package)));
    return take_snapshot(operation.storage, std::move(registry));
}

Result<> mod_profile_cancel_import(Store& store, ModOperationsLock& operations, std::string token) {
    const Path data_folder = TRY(store.read([](const Core& core) { return core.data_folder; }));
    // Does not wait, unlike the other commands: an import may hold the lock for long, and its
    // pending files must not be removed while it reads them. The refusal comes at once.
    const auto alone = operations.try_lock();
    if (!alone) return fail("Another mod operation is in progress.");
    return remove_pending_import(TRY(mod_storage_folder(data_folder)), token);
}

// The names after `Run::task` are those of the arguments, in the order of the function's own
// parameters; the store, the lock, the shell and the stop token are not among them. Whoever
// reorders parameters has to reorder the names too.
constexpr Command rows[] = {
    command<mod_profiles_snapshot>("mod_profiles_snapshot", Run::task).in_chat()
        .when_interrupted("Mod profiles could not be read."),
    command<mod_profiles_save>("mod_profiles_save", Run::task, "profiles", "revision").in_chat()
        .when_interrupted("The profile change did not finish."),
    command<mod_profile_choose_data>("mod_profile_choose_data", Run::task, "profileId").in_chat()
        .when_interrupted("The data folder could not be connected."),
    command<mod_profile_verify_files>("mod_profile_verify_files", Run::task, "profileId").in_chat()
        .when_interrupted("The file verification did not finish."),
    command<mod_profile_prepare_import>("mod_profile_prepare_import", Run::task, "profileId", "modId").in_chat()
        .when_interrupted("The archive preparation did not finish."),
    command<mod_profile_finish_import>(
        "mod_profile_finish_import", Run::task, "profileId", "modId", "token", "components")
        .in_chat().when_interrupted("The mod import did not finish."),
    command<mod_profile_cancel_import>("mod_profile_cancel_import", Run::task, "token").in_chat()
        .when_interrupted("The pending import could not be closed."),
    command<mod_profile_import_archive>("mod_profile_import_archive", Run::task, "profileId", "modId").in_chat()
        .when_interrupted("The archive import did not finish."),
    command<launch_profile>("mod_profile_launch", Run::task, "profileId").in_chat()
        .when_interrupted("OpenMW could not be started."),
};

}
}

// A const object at namespace scope is visible in its own file only, unless it was declared
// `extern` before; without this line other files could not link to it.
extern const std::span<const Command> openmw_commands;
// `constinit` has the span ready before any dynamic initialisation runs, so others may use it in
// theirs. It refers to `rows`, which lives as long as the program.
constinit const std::span<const Command> openmw_commands = engines::openmw::rows;
