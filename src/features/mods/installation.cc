/*
 * Finds the managed install of a game that mods may go into, and tells whether it is still the
 * same later. find_managed_install puts it together from the library entry, the storage state and
 * the disk, and verify_managed_install first asks whether the game is busy. Callers keep the
 * result as a snapshot and compare it with a fresh one before files change, as
 * check_native_change_gate does for native mods. The Core comes from the caller, who has to hold
 * its lock.
 */
#include "mods/installation.h"
#include "catalogue/mod_adapters.h"
#include "files/guards.h"
#include "library/document.h"
#include "mod_folder/mods_folder.h"
#include "mod_formats/version.h"
#include "platform/runner.h"
#include "storage/busy.h"
#include "storage/state.h"

namespace mods {

using mod_formats::is_older, mod_formats::parse_version_triple;

Result<VerifiedInstall> find_managed_install(const Core& core, std::string_view game, bool create) {
    const auto* adapter = TRY(catalogue::adapter_for_game(game));
    const library::Entry* entry = core.library->find(game);
    if (!entry) return fail("Install this game’s verified raradu build in your library first.");
    if (!entry->now.managed)
        return fail("Managed mods need a verified managed raradu installation. Imported copies can use the author's "
                    "manual instructions.");
    const library::InstalledVersion& installed = entry->now.managed->current;
    // Refused here because is_older later compares this version with the minimum of a package or
    // policy.
    if (!parse_version_triple(installed.version)) return fail("The installed game version could not be verified.");
    // Comes before the paths are resolved, so that storage that is not connected is reported as
    // such and not as an unavailable game.
    TRY(storage::ensure_connected(core.storage->locations, game, installed));
    std::error_code missing;
    const Path executable = std::filesystem::canonical(entry->now.executable, missing);
    if (missing) return fail("The installed game is unavailable.");
    // Canonical paths let two spellings of one file count as equal. The error needs no test of its
    // own: canonical then answers an empty path, which differs from the executable.
    if (std::filesystem::canonical(installed.executable, missing) != executable)
        return fail("The game's managed installation changed.");
    const Path local_data = platform::windows_folder(platform::WindowsFolder::local_data);
    Path mods =
        TRY(mod_folder::resolve_mods_folder(executable, entry->now.working_directory, local_data, *adapter, create));
    // The hash is the one the library recorded; the file is not read here. Callers that need
    // certainty hash the program and compare.
    return VerifiedInstall{std::move(mods), executable, installed.version, entry->now.sha256};
}

Result<VerifiedInstall> verify_managed_install(const Core& core, std::string_view game, bool create) {
    TRY(storage::ensure_game_not_busy(core, game));
    return find_managed_install(core, game, create);
}

Result<> ensure_new_enough(const VerifiedInstall& install, const Package& package) {
    // The minimum itself is enough: with a minimum of 1.4.0, version 1.4.0 passes and 1.3.9 is
    // refused.
    if (!is_older(install.version, package.minimum_game_version)) return {};
    return fail("Update the game’s raradu build before installing this mod.");
}

Result<> ensure_new_enough(const VerifiedInstall& install, const Policy& policy) {
    if (!is_older(install.version, policy.minimum_game_version)) return {};
    return fail("Update the managed raradu build before using this native mod.");
}

Result<> check_native_change_gate(const Core& core, const VerifiedInstall& earlier, const Policy& policy,
                                  NativeStep step) {
    // Once this passes, `earlier` equals the present state, so the checks below may take version,
    // path and hash from it. Reading the program can be slow and comes last.
    if (TRY(verify_managed_install(core, policy.game_id)) != earlier)
        return fail("The managed game changed. Retry the native mod change when the game is closed.");
    if (step != NativeStep::remove) TRY(ensure_new_enough(earlier, policy));
    if (TRY(files::validate_windows_executable(earlier.executable)).sha256 != earlier.executable_sha256)
        return fail("The managed game executable changed. Verify or repair it first.");
    return {};
}

}
