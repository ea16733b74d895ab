/*
 * Installs, removes and restores native bundles, each a payload with its library, through
 * NativeFiles and its receipt. Each operation gets the policy for the mod, looks at the game under
 * a short lock, and holds the game before it reads the receipt or changes files. A change is first
 * staged and then advanced. One that was cut off stays pending in the receipt: install and removal
 * finish it first, while restore refuses to start. Only install downloads, and it does so before
 * it holds the game for the change.
 */
#include "mods/native_bundle.h"
#include "files/guards.h"
#include "mod_folder/native_files.h"
#include "mods/download.h"
#include "mods/installation.h"
#include "storage/busy.h"
#include "workshop/compatibility.h"
#include "workshop/mods_change.h"
#include <fmt/format.h>

namespace mods {

using namespace mod_folder;
using workshop::PackRemoval;

namespace {

// Removal and restore fetch nothing, so they stay possible when settings or a running game
// download forbid mod downloads.
Result<> ensure_allowed(const Core& core, NativeStep step) {
    if (step == NativeStep::install && !mod_downloads_allowed_now(core))
        return fail(fmt::format("Native mod {}", mod_folder::paused_by_settings));
    return {};
}

Result<VerifiedInstall> look_at_game(Store& store, const Policy& policy, NativeStep step) {
    const auto core = TRY(storage::lock_after_brief_work(store, policy.game_id));
    TRY(ensure_allowed(*core, step));
    // Only an install may create the mods folder. The other two steps report a missing folder,
    // which they could not do if it were made here.
    return verify_managed_install(*core, policy.game_id, step == NativeStep::install);
}

// Keeps that very game from being started or changed until the answer is destroyed.
Result<std::unique_ptr<storage::BusyGame>> guard_game(Store& store, const Policy& policy,
                                                      const VerifiedInstall& expected, NativeStep step) {
    (void)files::validate_windows_executable(expected.executable);              // is quick then, under the lock
    // The validation above only prepares, and its result is dropped. The gate asks for it again
    // under the lock, and there a failure counts.
    return workshop::hold_game(store, policy.game_id, [&](const Core& core) -> Result<> {
        TRY(ensure_allowed(core, step));
        return check_native_change_gate(core, expected, policy, step);
    });
}

// Whether the payload may go live beside all other mods.
Result<> check_payload(const NativeFiles& files, const Policy& policy, const VerifiedInstall& install,
                       bool is_repair = false) {
    // Index 0 is the payload here and in the stored and live files below, so the three must stay
    // alike. The library is not part of this check.
    const Stamp& payload = files.reviewed().files[0];
    const auto others = TRY(workshop::check_pack_compatibility(
        {.staged = TRY(files.stored_file(0)),
         .pack_file = files.live_file(0),
         .overlap_scope = "source-mod-native-v3",
         .pack = {.publication_id = uuid_of(policy.id + ":" + policy.version + ":" + payload.sha256),
                  .version = policy.version,
                  .archive_sha256 = payload.sha256,
                  .archive_bytes = payload.bytes},
         .is_repair = is_repair,
         .game_id = policy.game_code,
         .installed_version = [&] { return std::optional(install.version); }}));
    return others.ensure_unchanged();
}

// An empty `next` takes the bundle away. If the work stops between the two steps, a later
// advance_change can go on from what was staged.
Result<> change_to(const NativeFiles& files, const std::optional<Generation>& next, bool repair = false) {
    TRY(files.stage_change(next, repair));
    return files.advance_change();
}

// Nothing when the release is kept from an earlier time.
Result<std::optional<mod_formats::ReviewedBundle>> fetch_bundle(const ModChange& change, const Policy& policy,
                                                                const VerifiedInstall& install, std::stop_token stop) {
    if (TRY(TRY(NativeFiles::open(install.mods, policy)).is_stored())) return std::nullopt;
    const std::uint64_t bytes = policy.payload.bytes + policy.library.bytes;
    // The stored copy and the live one both need room: 6 MiB of payload and 2 MiB of library ask
    // for 16 MiB.
    TRY(mod_folder::ensure_room(install.mods, 2 * bytes));      // one copy is kept
    const Download download{change.store, change.client, change.reviewed.hosts, std::move(stop)};
    // The archive is verified inside the fetch, so fetch_offer sees one that fails as
    // not_as_offered instead of as a success.
    const auto fetch = [&]() -> Result<mod_formats::ReviewedBundle> {
        const std::string archive = TRY(download_mod_archive(download, policy.archive_url, policy.archive_bytes));
        auto bundle = mod_formats::verify_native_archive(policy, archive);
        if (!bundle) bundle.error().code = downloads::not_as_offered;
        return bundle;
    };
    return TRY(downloads::fetch_offer(change.store, change.asker(), policy.id, policy.archive_sha256, fetch));
}

}

Result<std::string> install_native_bundle(const ModChange& change, const Mod& mod, bool repair,
                                          std::stop_token stop) {
    const Policy policy = TRY(check_native_identity(change.reviewed, mod));
    const VerifiedInstall install = TRY(look_at_game(change.store, policy, NativeStep::install));
    // The hold is given up again at the end of this statement. It refuses early what could not be
    // installed anyway, and leaves the game free during the download.
    TRY(guard_game(change.store, policy, install, NativeStep::install));
    const auto bundle = TRY(fetch_bundle(change, policy, install, std::move(stop)));

    const NativeFiles files = TRY(NativeFiles::open(install.mods, policy));
    // This hold lasts until the return. The conditions are checked again because the download may
    // have taken long.
    const auto guard = TRY(guard_game(change.store, policy, install, NativeStep::install));
    if (bundle) TRY(files.store_generation(*bundle));
    const Generation& wanted = files.reviewed();
    const NativeReceipt found = TRY(files.load_receipt());
    // A change that was cut off goes on as a repair: what stood there was recorded.
    const bool is_repair = repair || found.pending || found.current == wanted;
    // Comes before advance_change, which may already move live files if a change was pending.
    TRY(check_payload(files, policy, install, is_repair));
    TRY(files.advance_change());
    // The receipt is read again, since advancing a pending change may have altered what is
    // current.
    const bool is_current = TRY(files.load_receipt()).current == wanted;
    // The receipt alone is not enough, because live files can be altered without it. If both fit,
    // nothing is written. The change is told only of a repair that was asked for; is_repair
    // matters to the compatibility check alone.
    if (!is_current || TRY(files.compare_live(wanted)) != NativeFiles::Live::intact)
        TRY(change_to(files, wanted, repair));
    return policy.version;
}

Result<PackRemoval> remove_native_bundle(const ModChange& change, const Mod& mod) {
    const Policy policy = TRY(check_native_identity(change.reviewed, mod));
    const VerifiedInstall install = TRY(look_at_game(change.store, policy, NativeStep::remove));
    // Asked before NativeFiles is opened: without a mods folder there is nothing to remove or to
    // hold the game for.
    if (files::kind_of(install.mods) == files::Kind::missing) return PackRemoval::was_absent;
    const NativeFiles files = TRY(NativeFiles::open(install.mods, policy));
    const auto guard = TRY(guard_game(change.store, policy, install, NativeStep::remove));
    // Other mods may need this one, so they are looked at before the first file is touched,
    // including those of a pending change.
    const auto others =
        TRY(workshop::check_dependents_before_removal(files.live_file(0), policy.game_code, policy.nrm_id));
    TRY(others.ensure_unchanged());

    const NativeReceipt receipt = TRY(files.load_receipt());
    const bool is_settled = receipt.current && !receipt.pending;
    // Files that somebody changed are left where they are. This is asked only without a pending
    // change, as live files may then lie between two generations, and only with a current one,
    // which is dereferenced here.
    if (is_settled && TRY(files.compare_live(*receipt.current)) == NativeFiles::Live::changed)
        return PackRemoval::kept_local_copy;
    TRY(files.advance_change());
    // If the pending change was itself a removal, nothing is current any more and no second change
    // is staged. The answer is `removed` then too, also when the folder held no current generation
    // from the start.
    if (TRY(files.load_receipt()).current) TRY(change_to(files, std::nullopt));
    return PackRemoval::removed;
}

Result<> restore_native_generation(const ModChange& change, const Mod& mod) {
    const Policy policy = TRY(check_native_identity(change.reviewed, mod));
    const VerifiedInstall install = TRY(look_at_game(change.store, policy, NativeStep::restore));
    if (files::kind_of(install.mods) == files::Kind::missing)
        return fail("There is no installed native bundle to restore.");
    const NativeFiles files = TRY(NativeFiles::open(install.mods, policy));
    const auto guard = TRY(guard_game(change.store, policy, install, NativeStep::restore));
    const NativeReceipt receipt = TRY(files.load_receipt());
    // Finishing the pending change here could alter which generation is the previous one, so
    // restore leaves that to an install or a removal.
    if (receipt.pending) return fail("Finish the pending native mod change before restoring a generation.");
    if (!receipt.rollback_available) return fail("No reviewed native mod generation is available to restore.");
    if (!receipt.previous) return fail("There is no previous installed native bundle to restore yet.");
    // The previous generation must be the very one that the policy describes, because
    // check_payload judges the reviewed files and would otherwise speak for different ones.
    if (receipt.previous != files.reviewed())
        return fail("This native mod generation is not in the client's reviewed release set.");
    TRY(check_payload(files, policy, install));
    return change_to(files, receipt.previous);
}

}
