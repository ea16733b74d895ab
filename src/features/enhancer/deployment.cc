/*
 * Puts the player's pack into a game, takes it out again and saves its tuning. Deploying turns the
 * scan and the pack into a map of target paths, then into a list of places, and hands that to
 * Originals, which backs up and copies. Settings are changed after the files, under a library lock
 * held for that step alone. The caller must already hold the game and the enhancer's lock.
 */
#include "enhancer/deployment.h"
#include "base/clock.h"
#include "base/text.h"
#include "enhancer/originals.h"
#include "enhancer/pack.h"
#include "enhancer/scan.h"
#include "enhancer/settings.h"
#include "enhancer/tuning.h"
#include "files/guards.h"
#include "library/game_folder.h"
#include <fmt/format.h>

namespace enhancer {
namespace {

using Targets = std::map<std::string, const PackFile*>;       // by path below the game's folder

// All files go beside the program, and the core ones also beside each library that the game has elsewhere.
Result<Targets> find_targets(const ScanReport& report, const PackStatus& pack, const Path& root, const Path& program) {
    const auto folder = files::path_inside(root, program.parent_path());
    if (!folder) return fail("Executable directory is outside resolved game root.");
    Targets targets;
    // The map points into `pack.files`, so the pack must outlive it. Of two files with one name
    // the later wins here, while try_emplace below leaves an existing target as it is.
    for (const PackFile& file : pack.files) targets[*folder / file.file_name] = &file;
    for (const DlssTarget& library : report.dlss_targets) {
        // A library in the root itself gets no further copies. For “bin/x64/b.dll” a core file
        // “a.dll” is also aimed at “bin/x64/a.dll”.
        if (!library.is_x64 || !library.relative_path.contains('/')) continue;
        for (const PackFile& file : pack.files)
            if (file.role == PackRole::dlss5_core)
                targets.try_emplace(Path(library.relative_path).replace_filename(file.file_name), &file);
    }
    return targets;
}

Result<std::vector<Originals::Next>> plan(const Targets& targets, const Path& root, const Path& pack) {
    std::vector<Originals::Next> files;
    // Counts skipped targets too, so a file's number depends on the whole map: when the second of
    // three has no folder, the others keep 0 and 2. The number becomes part of the backup's name.
    std::size_t position = 0;
    for (auto& [relative, file] : targets) {
        const auto safe = safe_relative_path(relative);
        if (!safe) return fail("Unsafe relative target path in game folder.");
        const auto place = find_place(root, *safe);
        if (place && files::is_link(*place)) return fail("Target file in game folder is an unsafe symbolic link.");
        if (place) files.push_back({relative, *place, position, file->sha256, pack / file->file_name});
        ++position;
    }
    return files;
}

}

Result<> deploy_experimental_pack(Store& store, const Subject& game, const GoOn& go_on) {
    if (game.is_managed)
        return fail("Managed Tolvu packages keep their verified upstream files unmodified. Use Live Overlay Neural "
                    "Lighting instead.");
    const PackStatus pack = load_pack_status(game.pack());
    if (!pack.installed)
        return fail("Import your local Experimental DLSS 5 / OptiScaler pack (.zip or folder) first.");
    const ScanReport report = TRY(scan_executable(game, go_on));
    if (!report.anti_cheat_detected.empty())
        return fail(fmt::format("Experimental DLL/proxy injection is hard-locked because anti-cheat ({}) was detected. "
                                "Use Tolvu's zero-injection Live Neural Lighting overlay instead.",
                                joined(report.anti_cheat_detected)));
    const Path root = TRY(library::executable_scan_root(game.executable));
    const auto files = TRY(plan(TRY(find_targets(report, pack, root, game.executable)), root, game.pack()));
    auto originals = TRY(Originals::open(game, root, Originals::of_pack));
    originals.source = pack.source_name;
    // Comes before the settings, which thus name a pack only once its files are in. Should saving
    // them fail, the list of originals is there and a rollback still works.
    TRY(originals.put_in(files, go_on));

    // Carries the normalized tuning out of the lambda, so that the file is written from the same
    // values after the library lock is gone.
    Tuning tuning;
    TRY(change_game_settings(*TRY(store.lock()), game.id, [&](GameEnhancerSettings& settings) {
        settings.experimental_pack_source = pack.source_name;
        settings.experimental_applied_at = now_unix_ms();
        settings.experimental_tuning = tuning = normalize_tuning(settings.experimental_tuning);
    }));
    (void)write_tuning(game, tuning, go_on);                  // the pack draws without it too
    return {};
}

Result<> rollback_experimental_pack(Store& store, const Subject& game, const GoOn& go_on) {
    auto originals = Originals::open(game, TRY(library::executable_scan_root(game.executable)), Originals::of_pack);
    if (!originals || !originals->is_there())
        return fail("No experimental DLSS 5 / OptiScaler pack is active for this game.");
    TRY(originals->give_back(go_on));
    // Saved between giving back and forgetting: if it fails, the list and the backups are still
    // there and the rollback can be repeated.
    TRY(change_game_settings(*TRY(store.lock()), game.id, [](GameEnhancerSettings& settings) {
        settings.experimental_pack_source.reset();
        settings.experimental_applied_at.reset();
    }));
    originals->forget();
    return {};
}

Result<> save_experimental_tuning(Store& store, const Subject& game, Tuning tuning, const GoOn& go_on) {
    if (!is_game_id(game.id)) return fail("Invalid game identifier.");
    tuning = normalize_tuning(std::move(tuning));
    TRY(change_game_settings(*TRY(store.lock()), game.id, [&](GameEnhancerSettings& settings) {
        settings.experimental_tuning = tuning;
    }));
    // A managed game keeps its tuning in the settings alone; no file is written into its folder.
    return game.is_managed ? Result<>() : write_tuning(game, tuning, go_on);
}

}
