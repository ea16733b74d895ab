/*
 * Moves a game's recorded versions into another library in the background. `start_move` plans
 * under the library lock and hands the plan to `carry_out`; `move_game` then copies into a staging
 * folder in the destination library, reads the copies back, and lets `switch_over` put them in
 * place and change the library entry under one lock. Only after that are the originals cleared,
 * with the digests taken while copying. The lock is free during the copying, so the plan keeps the
 * entry as it was and the switch compares it again. `WorkProgress` is shared with whoever watches
 * or cancels the move.
 */
#include "storage/move.h"
#include "base/about.h"
#include "base/digest.h"
#include "base/parallel.h"
#include "files/installed_files.h"
#include "library/document.h"
#include "library/installation.h"
#include "library/relocation.h"
#include "library/slot_owner.h"
#include "storage/busy.h"
#include "storage/counted_copy.h"
#include "storage/game_work.h"
#include "storage/go_live.h"
#include "storage/state.h"
#include "storage/unfinished.h"
#include "store/state_files.h"
#include <algorithm>
#include <fmt/format.h>
#include <ranges>
#include <unordered_map>

namespace storage {

using library::Entry, library::InstalledVersion;

namespace {

// Asked between steps and for each piece of a copied file. The cancellation is an ordinary error,
// so it takes the same way back as a failure.
Result<> go_on(const WorkProgress& move) {
    if (move.cancel.stop_requested()) return fail("Move cancelled. Tolvu kept the original installation.");
    return {};
}

// The answer refers to `move` and must not outlive it. The number of bytes it is given does not
// matter here.
files::GoOn until_cancelled(const WorkProgress& move) { return [&](std::uint64_t) { return go_on(move); }; }

// ---- what will move

Result<std::string> new_folder_name(const InstalledVersion& version) {
    const Path checked = TRY(files::archive_entry_path(version.root.filename().native()));
    // A name that comes back as more than one path component is refused: the new folder has to lie
    // directly in the game's folder.
    if (checked != checked.filename()) return fail("A managed version folder has an invalid name.");
    // The random part keeps the new folder apart from those that earlier moves left there. The
    // start stays derivable from the version, and `earlier_copy` recognises such folders by it.
    return folder_name_start(version) + Uuid::random().text();
}

Result<> check_others(const Core& core, const MovePlan& plan) {
    for (auto& [game, entry] : core.library->stored->entries) {
        if (game == plan.entry->game_id) continue;
        // An entry of another game may have its executable inside one of these folders. It would
        // point to nothing once the originals are cleared.
        for (auto& [folder, name] : plan.versions)
            if (files::path_inside(folder, entry->now.executable))
                return fail(
                    "Another library shortcut uses this game's files. Update that shortcut before moving the game.");
    }
    return {};
}

// The library's list is written anew, beside one of what the move would leave behind. Their disk may be the full one
// that the game is to leave.
Result<> check_room_for_lists(const Core& core, const Entry& entry) {
    // Counts the entry as it would be written, plus both lists at their present size. With 2 KB
    // for the entry and lists of 300 KB and 1 KB, 303 KB must be free. A list that does not exist
    // yet adds nothing.
    std::uint64_t bytes = TRY(json::write(entry)).size();
    for (auto& list : {store::library_file, store::unfinished_file}) {
        files::Failure none;
        const auto size = std::filesystem::file_size(core.data_folder / list.name, none);
        if (!none) bytes += size;
    }
    return files::ensure_free_space(core.data_folder, bytes, "Tolvu's own lists");
}

// ---- the copy

struct Copy {
    // `target` lies in the staging folder; from the switch on only its last component still
    // matters. `digests[i]` belongs to `found.files[i]` and is there once `copy_version` has run.
    Path source, target;
    files::InstalledListing found;
    std::vector<std::string> digests;                         // of its files, as they were read
};

// Judges by size and time, without reading the content. When the file is gone, the calls answer
// with the largest size and the earliest time instead of throwing, so it counts as changed.
bool is_unchanged(const Path& path, const files::InstalledFile& file) {
    files::Failure gone;
    return !files::is_link(path) && std::filesystem::file_size(path, gone) == file.bytes &&
           std::filesystem::last_write_time(path, gone) == file.modified;
}

Result<std::string> copy_file(const Path& from, const Path& to, const files::InstalledFile& file, WorkProgress& move) {
    TRY(files::check_library_folder(from));
    Sha256 digest;
    std::uint64_t read = 0;
    const auto copied = files::copy(from, to, [&](std::uint64_t more) -> Result<> {
        TRY(go_on(move));
        // Stops a file that grows while it is read: scanned with 100 bytes, it fails when 8 more
        // follow 96. The check comes before `move.done` is raised, so no file adds more than was
        // planned for it.
        if ((read += more) > file.bytes)
            return about(file.path,
                         fail("An installed file changed during the move. Close the game and try again."));
        move.done += more;
        return {};
    }, &digest);
    if (!copied)
        return std::unexpected(copied.error().worded({"An installed file could not be opened.",
                                                      "Could not create a file in the destination library.",
                                                      "Could not read an installed file.",
                                                      "Could not copy an installed file. Check free space."}));
    // The count catches a file that became shorter, and size and time catch one rewritten
    // meanwhile. The digest is that of the bytes read from the source; `verify_copy` holds the
    // destination against it.
    if (*copied != file.bytes || !is_unchanged(from, file))
        return about(file.path, fail("A copied file could not be verified. The original installation was kept."));
    return hex(digest.finish());
}

Result<> copy_version(Copy& copy, WorkProgress& move) {
    // All folders are made before the first file, because the parallel copies below do not make
    // any.
    for (auto& folder : copy.found.folders) {
        TRY(go_on(move));
        if (files::make_folders(copy.target / folder)) return fail("Could not create a copied game folder.");
    }
    const auto& files = copy.found.files;
    // Sized beforehand, so that each parallel task writes only its own element and the vector does
    // not move under the others.
    copy.digests.resize(files.size());
    return in_parallel(files.size(), [&](std::size_t i) -> Result<> {
        copy.digests[i] = TRY(copy_file(copy.source / files[i].path, copy.target / files[i].path, files[i], move));
        return {};
    }, files_at_once);
}

Result<> verify_copy(const Copy& copy, const WorkProgress& move) {
    const auto& files = copy.found.files;
    return in_parallel(files.size(), [&](std::size_t i) -> Result<> {
        // Reads the destination anew and compares it with what was read from the source, so a
        // write that went wrong without an error still shows.
        if (TRY(files::sha256_file(copy.target / files[i].path, until_cancelled(move))) == copy.digests[i]) return {};
        return fail("A copied file could not be verified. The original installation was kept.");
    }, files_at_once);
}

Result<std::vector<Copy>> copy_game(const MovePlan& plan, const Path& folder, WorkProgress& move) {
    std::vector<Copy> copies;
    std::uint64_t total = 0;
    for (auto& [source, name] : plan.versions) {
        // All versions are scanned before the first is copied, so that the total and the free
        // space are settled while nothing has been written.
        auto found = TRY(files::scan_installed_files(source, until_cancelled(move)));
        copies.push_back({source, folder / name, std::move(found)});
        for (auto& file : copies.back().found.files)
            if (__builtin_add_overflow(total, file.bytes, &total))
                return fail("Could not total the installation size.");
    }
    move.total = total;
    // If the free space cannot be found out, `total` stands in for it and the copy is tried. A
    // full disk then shows as a failed copy.
    if (files::disk_space(folder).free.value_or(total) < total)
        return fail("There isn't enough free space in the destination library.");

    for (Copy& copy : copies) TRY(copy_version(copy, move));
    // Flushed before the library hears of the copies: otherwise a power cut after the switch could
    // leave it with files that had not reached the disk.
    if (files::flush_disk(folder)) return fail("Could not flush the copied installation.");
    for (const Copy& copy : copies) TRY(verify_copy(copy, move));
    // `copy_file` watches a file only until its own copy is done. This second scan of the sources
    // finds what was added, removed or changed since, also in versions that were copied early.
    for (const Copy& copy : copies)
        if (TRY(files::scan_installed_files(copy.source, until_cancelled(move))) != copy.found)
            return fail(
                "Files in the original installation changed during the move. Try again after closing other tools.");
    return copies;
}

// ---- the switch

// Either the library has the copies, in their places, or all is as it was.
Result<> switch_over(Store& store, const MovePlan& plan, const Path& staging, const std::vector<Copy>& copies,
                     Unfinished& listed, WorkProgress& move) {
    const std::string& game = plan.entry->game_id;
    std::vector<Staged> staged;
    std::map<Path, Path> new_folders;
    // Each copy goes from staging to the same name in the game's folder. `new_folders` leads from
    // the old folder to the new one, such as `/a/chess/v1-x` to `/b/chess/v1-y`, which is what
    // `relocate` needs.
    for (const Copy& copy : copies) {
        staged.push_back({copy.target, plan.game_folder / copy.target.filename()});
        new_folders[copy.source] = staged.back().to;
    }
    // `check` fills it and `record` gives it away, so they must run in this order, and both before
    // this function returns.
    Entry moved;
    const auto check = [&](Core& core) -> Result<> {
        // The last moment at which a cancellation counts: it is asked just before the move is
        // marked as finishing.
        TRY(go_on(move));
        move.finishing = true;                                // under the lock that whoever cancels takes too
        const Entry* entry = core.library->find(game);
        if (!entry) return fail("The library entry was removed.");
        // The game could be updated or changed while its files were copied. `record` replaces the
        // whole entry, so without this comparison such a change would be lost.
        if (!library::entries_equal(*entry, *plan.entry))
            return fail("The library entry changed during the move. Start the move again.");
        const Locations& locations = core.storage->locations;
        // The id may have been given another folder since the plan was made. The copies lie in the
        // old one, so the move ends here.
        if (TRY(resolve_location(locations, plan.location)) != plan.game_folder.parent_path())
            return fail("A library location changed during the move.");
        // The originals are asked for as well, not only the destination: the disk they lie on may
        // have gone during the copying.
        for (auto* version : library::recorded_versions(*entry))
            TRY(resolve_installation_root(locations, game, *version));
        TRY(files::check_library_folder(staging));
        TRY(files::check_library_folder(plan.game_folder));
        if (files::make_folders(plan.game_folder)) return fail("Could not open the destination game folder.");
        TRY(files::validate_local_folder(plan.game_folder));
        library::take_saves_along(core.data_folder, {new_folders.begin(), new_folders.end()});
        // A copy of the entry is changed, so a failure up to here leaves the library's own entry
        // as it was.
        moved = *entry;
        return library::relocate(moved, new_folders);
    };
    const auto record = [&](Core& core) -> Result<> {
        TRY(library::put_library_entry(*core.library, std::move(moved)));
        const auto versions = std::views::values(new_folders);
        // `list_folders` put the new folders down as ones that may go. Now that the entry names
        // them they are kept. This comes after the entry was put, so if that fails they can still
        // be cleared.
        listed.keep(core, {versions.begin(), versions.end()});
        return {};
    };
    auto done = go_live(store, game, {
        .check = check,
        .staged = std::move(staged),
        .not_placed = "Could not activate the copied game folder. Check the destination and try again.",
        .record = record,
        .not_put_back = "The original install was kept. Some copied files may remain at the destination.",
        .tells_reason = true});
    // `check` may have made this folder before a later step failed.
    if (!done) (void)files::remove(plan.game_folder);         // if it is empty
    return done;
}

// ---- the original

// The copy has shown what each file holds: one that nobody changed since need not be read again.
files::HashFile known_digests(const std::vector<Copy>& copies) {
    // Holds references into `copies`, so the function returned here must not outlive them.
    struct Known { const files::InstalledFile& file; const std::string& digest; };
    std::unordered_map<std::string, Known> known;
    for (const Copy& copy : copies)
        for (std::size_t i = 0; i < copy.digests.size(); ++i) {
            // `files` and `digests` run in step, so one index serves both. The key is the path of
            // the original, not that of the copy.
            const files::InstalledFile& file = copy.found.files[i];
            known.insert({copy.source / file.path, {file, copy.digests[i]}});
        }
    return [known = std::move(known)](const Path& path, const files::GoOn& go_on) -> Result<std::string> {
        const auto found = known.find(path.native());
        // A file whose size or time differs is read again, so its digest is that of its present
        // content and not that of the copy.
        if (found != known.end() && is_unchanged(path, found->second.file)) return found->second.digest;
        return files::sha256_file(path, go_on);
    };
}

// Until the library has all copies they may go; from then on, what the package brought may go from the originals.
Result<Unfinished> list_folders(Store& store, const MovePlan& plan, const std::vector<Copy>& copies) {
    Leftovers folders;
    // Names the final places, though nothing lies there yet: the list has to exist before the
    // switch fills them.
    for (const Copy& copy : copies) folders[plan.game_folder / copy.target.filename()].kind = Leftover::Kind::version;
    for (auto* version : library::recorded_versions(*plan.entry))
        folders[version->root] = given_up(*version);
    return Unfinished::list(store, std::move(folders));
}

}

Result<MovePlan> plan_move(const Core& core, const std::string& game, const std::string& location) {
    // Runs with the library locked by the caller. The refusals here cost no copying, so whatever
    // can be known beforehand is asked now.
    TRY(ensure_game_not_busy(core, game));
    MovePlan plan{.entry = core.library->share(game), .location = location};
    if (!plan.entry) return fail("Install this game first.");
    const auto* installed = library::installation(*plan.entry);
    if (!installed) return fail("Tolvu can move managed installs.");
    const Locations& locations = core.storage->locations;
    if (TRY(location_of_installation(locations, game, installed->current)) == location)
        return fail("Choose another library folder.");
    plan.game_folder = TRY(files::join_archive_entry(TRY(resolve_location(locations, location)), game));
    TRY(files::check_library_folder(plan.game_folder));
    // Goes over all recorded versions and not just the current one, since each of them has to be
    // reachable and gets a new folder.
    for (auto* version : library::recorded_versions(*plan.entry)) {
        TRY(resolve_installation_root(locations, game, *version));
        const std::string name = TRY(new_folder_name(*version));
        // Two different paths can lead to the same folder, which the map's keys would not show. It
        // would then be copied twice and its original cleared for both versions.
        if (std::ranges::any_of(plan.versions,
                                [&](auto& other) { return files::same_folder(other.first, version->root); }))
            return fail("Two recorded versions share a folder. Verify this game before moving it.");
        plan.versions[version->root] = name;
    }
    TRY(check_others(core, plan));
    TRY(check_room_for_lists(core, *plan.entry));
    return plan;
}

Result<std::string> move_game(Store& store, const MovePlan& plan, WorkProgress& move) {
    const Path library = plan.game_folder.parent_path();
    if (files::make_folders(library)) return fail("Could not open the destination library.");
    TRY(files::check_library_folder(library));
    // Staging lies in the destination library itself, so that the switch only has to move folders
    // within it and the slow copying is over before the lock is taken.
    const auto staging = Scratch::make(store, library, "tolvu-move-");
    if (!staging) return fail("Could not prepare the destination library.");
    const auto copies = TRY(copy_game(plan, staging->path, move));
    // Comes after the copying, as it needs the names of the copies, and before the switch, so that
    // a program stopped at any later point leaves a list of what may go.
    Unfinished folders = TRY(list_folders(store, plan, copies));
    TRY(switch_over(store, plan, staging->path, copies, folders, move));
    // Only now are the originals touched, as the library already names the copies. `copies` is
    // still alive here, which the digests rely on.
    folders.finish(known_digests(copies));
    // Saves or mods that did not come with the package keep a source folder in being. One such
    // folder is enough for the longer message.
    const bool is_cleared = std::ranges::all_of(
        copies, [](auto& copy) { return files::kind_of(copy.source) == files::Kind::missing; });
    const std::string complete = "Move complete. Tolvu switched to the verified copy.";
    return is_cleared ? complete
                      : complete + " Saves, mods, and other remaining files were kept in the original folder too.";
}

// Nobody remembers much of what lies in the game's new folder from earlier.
static Leftover earlier_copy(const Core& core, const std::string& game, const Path& folder) {
    // An uninstalled game's record names the exact folder, so it is asked first and its answer
    // needs no guess by name.
    if (const auto left = library::uninstalled_game(*core.library, game))
        for (auto* version : library::recorded_versions(*left)) if (version->root == folder) return given_up(*version);
    Leftover copy{.kind = Leftover::Kind::original};
    const Entry* entry = core.library->find(game);
    if (!entry) return copy;
    // No record names this folder, so its name has to tell: it belongs to a version whose names
    // start the same way. If several versions fit, the last one decides.
    for (auto* version : library::recorded_versions(*entry))
        if (folder.filename().native().starts_with(library::folder_name_start(*version))) copy = given_up(*version);
    // Nor whether a backup was restored since: then rather too much of it stays.
    const auto was_restored = [](auto* version) { return version->restored_at != 0; };
    // Becomes 1 or 0 here and not a time: one restored version of the game is enough to mark the
    // copy.
    copy.restored_at = std::ranges::any_of(library::recorded_versions(*entry), was_restored);
    if (copy.program.empty()) copy.program = library::program_of_earlier(*entry, folder);
    return copy;
}

Result<Unfinished> list_earlier_copies(Store& store, const MovePlan& plan, std::stop_token ending) {
    auto core = TRY(store.lock());
    Leftovers earlier;
    files::Failure failure;
    // A folder that cannot be read, or a failure halfway, ends the loop without an error, and what
    // was found until then is still listed.
    for (std::filesystem::directory_iterator entry(plan.game_folder, failure), end; !failure && entry != end;
         entry.increment(failure))
        earlier[entry->path()] = earlier_copy(*core, plan.entry->game_id, entry->path());
    // The versions that have just moved in lie in this folder too. Left in the list, the installed
    // game would be treated as something to clear away.
    for (auto& [source, name] : plan.versions) earlier.erase(plan.game_folder / name);
    // Released first, because the listing gets the store rather than the locked core, and
    // comparing files must not hold up the library.
    core.release();
    return Unfinished::list(store, std::move(earlier), std::move(ending));
}

static void carry_out(Store& store, const MovePlan& plan, GameWork& work, std::stop_token ending) {
    // Set beforehand, so that an exception in `move_game` leaves a failure with a message to end
    // the work with.
    Result<std::string> outcome = fail("The library move was interrupted.");
    try {
        outcome = move_game(store, plan, work.progress());
    } catch (const std::exception&) {
        // The player hears of it all the same.
    }
    // What earlier moves left goes when this returns. The game is free again by then.
    const auto earlier = outcome ? list_earlier_copies(store, plan, std::move(ending)) : std::unexpected(outcome.error());
    (void)work.end(std::move(outcome));
}

Result<> start_move(Store& store, shell::Shell& shell, Background& background, const std::string& game,
                    const std::string& location) {
    // The lock is held from the plan until the game is marked as busy, so that nothing else can
    // begin with the game in between.
    auto core = TRY(store.lock());
    auto plan = TRY(plan_move(*core, game, location));
    auto operation = std::make_unique<BusyGame>(store, *core, game, background.ending());
    auto work = std::make_shared<GameWork>(store, *core, shell, WorkKind::move, game, std::move(operation));
    core.release();
    // `store` is captured by reference and has to outlive the background work. `work` is shared,
    // so the body can be copied although the operation inside has a single owner.
    const auto body = [&store, plan = std::move(plan), work = std::move(work), ending = background.ending()] {
        carry_out(store, plan, *work, ending);
    };
    // If no thread starts, the only reference to the work goes with `body` when this function
    // returns.
    if (!background.start("tolvu-library-move", body)) return fail("Could not start the library move.");
    return {};
}

Result<> cancel_move(Core& core, std::string game) {
    const WorkProgress* move = find_work(core, WorkKind::move, game);
    // A game without a move gets the same answer as one whose move is over.
    if (!move || move->state != WorkState::running) return fail("This move has already finished.");
    return end_operation(core, move->operation);
}

}
