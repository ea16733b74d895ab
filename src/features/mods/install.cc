/*
 * Brings a mod and what it needs to the reviewed releases, needed mods first. install_source_mod
 * plans the order and hands each mod to install_native_bundle or install_package. The latter looks
 * at the game under the core lock, fetches and stages the payload without that lock, and then has
 * activate compare the game with the first look before the files go live. Needed mods are recorded
 * one by one, while for the mod asked for only the version is returned.
 */
#include "mods/install.h"
#include "base/clock.h"
#include "catalogue/mod_adapters.h"
#include "files/guards.h"
#include "mod_formats/version.h"
#include "mods/download.h"
#include "mods/installation.h"
#include "mods/native_bundle.h"
#include "mods/updates.h"
#include "storage/busy.h"
#include "workshop/compatibility.h"
#include "workshop/install.h"
#include "workshop/mods_change.h"
#include <algorithm>

namespace mods {

using mod_formats::is_older;
using mod_folder::Pack, mod_folder::PackSlot, mod_folder::PackState, mod_folder::uuid_of;

namespace {

// Needs mod.managed to be set. The publication id is derived from mod, version and payload hash,
// so repeated calls describe the same pack: mod "a" in version 1.2.0 gives the text "a:1.2.0:" and
// the hash. Hash and size are those of the payload, not of the downloaded archive, because the
// payload is what gets staged.
Pack pack_of(const Mod& mod) {
    const Package& package = *mod.managed;
    return {.publication_id = uuid_of(mod.id + ":" + package.version + ":" + package.payload_sha256),
            .version = package.version,
            .archive_sha256 = package.payload_sha256,
            .archive_bytes = package.payload_bytes};
}

// The lock ends with this function, so the answer is a snapshot that may be outdated after the
// download. That is why activate looks again.
Result<VerifiedInstall> look_at_game(Store& store, const Mod& mod) {
    const auto core = TRY(storage::lock_after_brief_work(store, mod.game_id));
    if (!mod_downloads_allowed_now(*core))
        return fail("Enable online features and check your download schedule first.");
    return verify_managed_install(*core, mod.game_id, true);
}

// Reads the program itself and compares it with the hash from the library. The text in `otherwise`
// is told only for a different hash; a program that fails validation gives its own error.
Result<> ensure_same_program(const VerifiedInstall& install, const char* otherwise) {
    if (TRY(files::validate_windows_executable(install.executable)).sha256 != install.executable_sha256)
        return fail(otherwise);
    return {};
}

Result<> ensure_same_game(const Core& core, const Mod& mod, const VerifiedInstall& expected) {
    // The comparison covers mods folder, executable, version and hash. An error of the fresh look
    // is returned as it is, without the text below.
    if (mod_downloads_allowed_now(core) && TRY(verify_managed_install(core, mod.game_id)) == expected) return {};
    return fail("The game or download settings changed. "
                "Installation is staged and will be retried when it is safe.");
}

Result<> activate(Store& store, const PackSlot& slot, const Mod& mod, const VerifiedInstall& install) {
    // The slot's lock is taken before the hold on the game, and both last until the return, so the
    // pack is judged and put in place while neither can be taken by others.
    const auto activation = TRY(slot.lock_activation());
    const auto guard = TRY(workshop::hold_game(store, mod.game_id, [&](const Core& core) {
        return ensure_same_game(core, mod, install);
    }));
    TRY(ensure_same_program(install, "The managed game executable changed before mod activation. Repair it first."));
    const Pack pack = pack_of(mod);
    const bool is_repair = TRY(slot.is_repaired_by(pack));
    const auto* adapter = TRY(catalogue::adapter_for_game(mod.game_id));
    const auto judged = TRY(workshop::check_pack_compatibility(
        {.staged = slot.incoming(),
         .pack_file = slot.pack_file(),
         .overlap_scope = "source-mod-v1",
         .pack = pack,
         .is_repair = is_repair,
         .game_id = adapter->mod_game_id,
         .installed_version = [&] { return std::optional(install.version); }}));
    // What was judged must still be there when the change is completed, so nothing slow should
    // come between these two steps.
    TRY(judged.ensure_unchanged());
    TRY(slot.complete_change(pack));
    return {};
}

// Answers the version that is installed then.
Result<std::string> install_package(const ModChange& change, const Mod& mod, std::stop_token stop) {
    if (!mod.managed) return fail("This mod has no managed package.");
    const Package& package = *mod.managed;
    // The kind of the package decides which game it is made for; without this check it could land
    // in the mods folder of another game.
    if (TRY(catalogue::adapter_for_kind(package.kind))->game_id != mod.game_id)
        return fail("This package targets a different game.");
    const VerifiedInstall install = TRY(look_at_game(change.store, mod));
    TRY(ensure_new_enough(install, package));
    TRY(ensure_same_program(install, "The game executable changed. Verify or repair its managed install first."));

    const PackSlot slot = TRY(open_mod_slot(install.mods, mod.id));
    const auto current = TRY(slot.receipt()).current;
    // Compared with the receipt in the slot, not with the registry. An installed 1.3.0 stays when
    // 1.2.0 is offered, while an equal version goes on to the inspection.
    if (current && is_older(package.version, current->version))
        return fail("The mod service returned an older version. Your installed copy was retained.");
    const PackState state = TRY(slot.inspect(pack_of(mod)));
    // An installed pack needs nothing and a missing one is fetched. In the remaining case the
    // fetch is skipped and activation is tried directly, as after an earlier run that staged the
    // pack but found the game changed.
    if (state == PackState::installed) return package.version;
    if (state == PackState::missing) {
        TRY(slot.ensure_room(package.payload_bytes));         // before anything is fetched
        const Download download{change.store, change.client, change.reviewed.hosts, std::move(stop)};
        const auto fetch = [&] { return download_single_nrm_package(download, package); };
        auto payload = TRY(downloads::fetch_offer(change.store, change.asker(), mod.id, package.archive_sha256, fetch));
        TRY(workshop::stage_pack_from_bytes(slot, pack_of(mod), std::move(payload)));
    }
    TRY(activate(change.store, slot, mod, install));
    return package.version;
}

}

Result<std::vector<std::string>> plan_source_mod_install(const Reviewed& reviewed, std::string_view id,
                                                         const std::vector<Mod>& mods) {
    std::vector<ReviewedPackage> packages;
    for (const Mod& mod : mods) packages.push_back({mod.id, mod.game_id, resolve_install_identity(reviewed, mod)});
    return reviewed_install_order(id, packages);
}

Result<PackSlot> open_mod_slot(const files::Path& mods, std::string_view mod_id) {
    // The slot depends on the mod's id and not on its version, so a new version finds the receipt
    // of the one before.
    return PackSlot::open(mods, uuid_of(mod_id), "nrm");
}

std::expected<std::string, InstallFailure> install_source_mod(ModChange& change, std::string_view id, bool repair,
                                                              std::stop_token stop) {
    // Asked once for the whole plan, so the order and the packages come from the same answer.
    const auto mods = TRY(fetch_mod_updates(change.client, change.reviewed, stop));
    std::optional<std::string> installed;
    for (const std::string& next : TRY(plan_source_mod_install(change.reviewed, id, mods))) {
        const auto mod = std::ranges::find(mods, next, &Mod::id);
        if (mod == mods.end()) return fail("A planned package is no longer available.");
        // Only native bundles are told of a repair; install_package finds out from the state of
        // the slot. The stop token is copied, since the next round needs it again.
        auto version = mod->managed_native ? install_native_bundle(change, *mod, repair && next == id, stop)
                                           : install_package(change, *mod, stop);
        // What the mod needs may wait for this very repair. Whether it is there is checked with the mod itself.
        if (!version && repair && next != id) continue;
        // Names the mod that failed, which may be a needed one. If b needs a and a fails outside a
        // repair, b is not tried and the failure names a.
        if (!version) return std::unexpected(InstallFailure(std::move(version.error()), next));
        if (next == id) {
            installed = std::move(*version);
            continue;
        }
        // Replaces the whole entry, so an earlier error in it goes too. It is recorded in each
        // round, so this mod stays known if a later one fails.
        change.registry.entries[next] = {.subscribed = true, .version = std::move(*version),
                                         .status = Status::installed, .checked_at = now_unix_ms()};
        TRY(change.record());
    }
    // Reached when the plan did not contain the mod itself, for example when it was empty.
    if (!installed) return fail("No reviewed install plan was produced.");
    return std::move(*installed);
}

}
