/*
 * Replaces the DLSS and Streamline libraries in a game with those of the launcher's SDK, and puts
 * the game's own back. An upgrade scans the game, plans every replacement, hands the whole list to
 * Originals and only then records the version in the game's settings. Restoring runs the other way
 * and drops the backup last. Both refuse while the experimental pack holds one of the same files.
 */
#include "enhancer/upgrade.h"
#include "base/clock.h"
#include "base/text.h"
#include "enhancer/module.h"
#include "enhancer/originals.h"
#include "enhancer/scan.h"
#include "enhancer/settings.h"
#include "enhancer/streamline.h"
#include "library/game_folder.h"
#include <fmt/format.h>

namespace enhancer {
namespace {

constexpr const char* pack_first = "Remove the experimental pack first.";

// The refusals that need no scan come first. The targets returned are 64-bit and at least one, so
// callers needn't handle an empty list.
Result<std::vector<DlssTarget>> find_targets(const Subject& game, const GoOn& go_on) {
    if (game.is_managed)
        return fail("Managed Tolvu packages keep their verified upstream files unmodified. Use Auto-Attach "
                    "Super-Resolution instead.");
    if (!read_streamline_receipt(game.sdk))
        return fail("Verified NVIDIA Streamline SDK v2.14.16 is not installed yet.");
    auto report = TRY(scan_executable(game, go_on));
    if (!report.anti_cheat_detected.empty())
        return fail(fmt::format("Refusing to modify game DLLs because anti-cheat ({}) was detected in this folder.",
                                joined(report.anti_cheat_detected)));
    // This has to precede the check for an empty list: a game with nothing but 32-bit libraries
    // must end in the refusal, not in an upgrade of no files.
    std::erase_if(report.dlss_targets, [](const DlssTarget& target) { return !target.is_x64; });
    if (report.dlss_targets.empty())
        return fail("No 64-bit NVIDIA DLSS or Streamline DLLs were found in this game folder. Enable Auto-Attach "
                    "Super-Resolution instead.");
    return std::move(report.dlss_targets);
}

// Changes nothing on disk. It resolves the scanned path below the root again and hashes the newer
// library, so that a problem with one target shows before any file is replaced.
Result<Originals::Next> plan(const DlssTarget& old, std::size_t position, const Path& root, const Path& sdk,
                             const GoOn& go_on) {
    const auto relative = safe_relative_path(old.relative_path);
    if (!relative) return fail("Unsafe relative DLL path in game directory.");
    const auto place = find_place(root, *relative);
    if (!place || files::kind_of(*place) != files::Kind::file)
        return fail("Target game DLL is missing or is a symbolic link.");
    // The SDK's file is looked up in lower case, since a game may spell the same name otherwise:
    // NVNGX_DLSS.DLL is sought as nvngx_dlss.dll.
    const Path newer = sdk / ascii_lower(old.file_name);
    std::string sha256 = TRY(hash_module(newer, go_on)).sha256;
    return Originals::Next{old.relative_path, *place, position, std::move(sha256), newer, old.current_sha256};
}

}

Result<> apply_dlss_upgrade(Store& store, const Subject& game, const GoOn& go_on) {
    const auto targets = TRY(find_targets(game, go_on));
    const Path root = TRY(library::executable_scan_root(game.executable));
    auto originals = TRY(Originals::open(game, root, Originals::of_upgrade));
    auto pack = TRY(Originals::open(game, root, Originals::of_pack));
    std::vector<Originals::Next> newer;
    for (const DlssTarget& target : targets) {
        // The size before the insertion is the target's position: 0 for the first, 1 for the
        // second.
        newer.push_back(TRY(plan(target, newer.size(), root, game.sdk, go_on)));
        if (pack.find(newer.back().place)) return fail(pack_first);
    }
    originals.source = streamline_version;
    TRY(originals.put_in(newer, go_on));
    // The settings follow the files, so a failed replacement records no upgrade. The store is
    // locked only for this last step.
    return change_game_settings(*TRY(store.lock()), game.id, [](GameEnhancerSettings& settings) {
        settings.dlss_upgraded_version = fmt::format("Streamline v{} / NGX 310.9.16", streamline_version);
        settings.upgraded_at = now_unix_ms();
    });
}

Result<> restore_factory_dlls(Store& store, const Subject& game, const GoOn& go_on) {
    const Path root = TRY(library::executable_scan_root(game.executable));
    auto originals = Originals::open(game, root, Originals::of_upgrade);
    if (!originals || !originals->is_there()) return fail("No Tolvu DLSS backup was found for this game.");
    if (TRY(Originals::open(game, root, Originals::of_pack)).has_any_of(*originals)) return fail(pack_first);
    TRY(originals->give_back(go_on));
    // The backup is forgotten only after the settings are saved. If saving fails, the originals
    // are still on record and the player can restore again.
    TRY(change_game_settings(*TRY(store.lock()), game.id, [](GameEnhancerSettings& settings) {
        settings.dlss_upgraded_version.reset();
        settings.upgraded_at.reset();
    }));
    originals->forget();
    return {};
}

}
