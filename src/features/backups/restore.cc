/*
 * Makes the staging folder for a restore and later puts the staged copy in the place of the
 * installed version. Activation first lists the folders it may leave behind, then hands `go_live`
 * one step that checks and one that records. The check looks again at what may have changed while
 * files were copied, and fills in the title and the final executable path that the record step
 * uses. The check therefore has to run before the record.
 */
#include "backups/restore.h"
#include "backups/backup_archive.h"
#include "base/clock.h"
#include "catalogue/games.h"
#include "downloads/install_request.h"
#include "library/document.h"
#include "library/installation.h"
#include "storage/go_live.h"
#include <fmt/format.h>

namespace backups {

using namespace storage;

using library::InstalledVersion;

Result<Scratch> stage_restore(Store& store, const Path& folder, std::uint64_t bytes, const StagingWords& words) {
    // The folder has to exist before it can be checked and its free space measured, and the space
    // is measured before anything is staged there.
    if (files::make_folders(folder)) return fail("Could not open the destination library.");
    TRY(files::check_library_folder(folder));
    TRY(files::ensure_free_space(folder, bytes, words.what));
    auto staging = Scratch::make(store, folder, words.name);
    if (!staging) return fail(words.unmade);
    return staging;
}

Result<std::string> activate_restored_installation(Store& store, const std::string& game, const Path& folder,
                                                   const Path& staged, InstalledVersion package,
                                                   const files::GoOn& go_on) {
    // The random part gives each restore a folder of its own, even when the same asset is restored
    // twice.
    const Path root = package.root = folder / fmt::format("release-{}-{}", package.asset_id, Uuid::random().text());
    package.restored_at = now_unix_ms();
    auto core = TRY(store.lock());
    const auto before = core->library->share(game);
    const auto uninstalled = library::uninstalled_game(*core->library, game);
    // The lock is let go here because the next call gets the store itself, not the locked core.
    core.release();
    Unfinished listed = TRY(Unfinished::list(store, folders_of_activation(before.get(), uninstalled.get(), package)));
    std::string title;
    const auto check = [&](Core& core) -> Result<> {
        TRY(go_on(0));                                        // under the lock that whoever cancels takes too
        // The staged copy lies in the folder chosen at the start. If the game's library folder has
        // changed since, the copy would go live in the old place.
        if (TRY(downloads::game_install_folder(core, game)) != folder)
            return fail("The destination library changed. Choose Restore again.");
        // Only a game whose updates are held is limited to the version it has. Without a hold, or
        // with nothing installed, another version may come in.
        const auto* entry = core.library->find(game);
        const auto* installed = entry && entry->updates.hold ? library::version_to_replace(*entry) : nullptr;
        if (installed && !library::is_same_version(*installed, package)) return fail(std::string(library::hold_reason));
        TRY(files::check_library_folder(staged));
        const auto* project = catalogue::find_game(game);
        if (!project) return fail("Unknown PC catalogue project.");
        title = project->title;

        // The executable moves from the staged folder to the final one: `staged/bin/game` becomes
        // `bin/game` and then `root/bin/game`. Afterwards it no longer lies in `staged`, so this
        // check can succeed only once for a package.
        const auto program = files::path_inside(staged, package.executable);
        if (!program || program->empty()) return fail("The restored executable lies outside the staged installation.");
        package.executable = TRY(files::join_archive_entry(root, TRY(slash_path(*program))));
        return {};
    };
    const auto record = [&](Core& core) -> Result<> {
        // The package is moved away here, so nothing may read it after this step.
        TRY(library::record_managed_installation(*core.library, game, title, std::move(package)));
        listed.keep(core, {root});
        return {};
    };
    TRY(go_live(store, game,
                {.check = check,
                 .staged = {{staged, root}},
                 .not_placed = "Could not activate the restored game folder.",
                 .record = record,
                 .not_put_back = "The original installation was kept. The unlinked restored files remain in "
                                 "the library folder."}));
    return title;
}

}
