#include "downloads/activation.h"
#include "base/clock.h"
#include "base/text.h"
#include "downloads/adoption.h"
#include "downloads/install_request.h"
#include "downloads/openttd_delta.h"
#include "downloads/queue.h"
#include "downloads/user_files.h"
#include "files/installed_files.h"
#include "library/document.h"
#include "library/installation.h"
#include "library/relocation.h"
#include "library/slot_owner.h"
#include "storage/busy.h"
#include "storage/go_live.h"
#include "storage/state.h"
#include "storage/unfinished.h"
#include "store/state_files.h"
#include <algorithm>
#include <fmt/format.h>

namespace downloads {
namespace {

using library::InstalledVersion;

Result<Path> install_folder(const JobRun& run) {
    auto core = TRY(run.store.lock());
    return game_install_folder(*core, run.job.game_id);
}

// The game as the library has it, if it does.
Result<std::shared_ptr<const library::Entry>> library_entry(const JobRun& run) {
    return TRY(run.store.lock())->library->share(run.job.game_id);
}

// The game as it left the library last, with those of its folders that are there.
struct Remains {
    std::shared_ptr<const library::UninstalledGame> game;     // nothing when none is
    bool is_all_there = false;
};

using Date = std::filesystem::file_time_type;

Date last_written(const Path& root) {
    Date last = Date::min();
    if (const auto found = files::scan_installed_files(root, files::always, files::Names::any))
        for (auto& file : found->files) if (!lies_ahead(file.modified)) last = std::max(last, file.modified);
    return last;
}

// The game as the list of those that left has it, or a version that was written to after that list: earlier launchers
// kept none, and it may have been out of reach when the game left. Only in the main library such a folder is the
// launcher's own for certain: whatever lies on another disk may be somebody else's.
Remains with_unlisted_version(Store& store, const Path& folder, Remains listed, Date listed_at) {
    std::pair newest(listed_at, Path());                      // where two have files of one date, the later folder
    std::vector<const InstalledVersion*> known;               // the list tells what their packages brought
    if (listed.game) {
        known = library::left_by_uninstalls(*listed.game);
        for (auto* version : library::recorded_versions(*listed.game))       // a slow clock dates the list too early
            newest.first = std::max(newest.first, last_written(version->root));
    }
    files::Failure failure;
    for (std::filesystem::directory_iterator entry(folder, failure), end; !failure && entry != end;
         entry.increment(failure)) {
        const Path& root = entry->path();
        if (!root.filename().native().starts_with("release-") || files::kind_of(root) != files::Kind::folder ||
            std::ranges::find(known, root, &InstalledVersion::root) != known.end() ||
            storage::is_unfinished_version(store, root))
            continue;
        newest = std::max(newest, std::pair(last_written(root), root));
    }
    if (newest.second.empty()) return listed;
    library::UninstalledGame game{.entry = {.now = {.managed = {{.current = {.root = newest.second}}}}}};
    if (listed.game) game.settled = listed.game->settled;
    for (auto* version : known) game.left_behind.push_back(*version);
    return {std::make_shared<const library::UninstalledGame>(std::move(game)), listed.is_all_there};
}

Result<Remains> find_remains(const JobRun& run) {
    const std::string& id = run.job.game_id;
    auto core = TRY(run.store.lock());
    const bool has_left = core->library->uninstalled && !core->library->find(id);
    const Path own_folder = core->storage->locations.main_root / id;
    const auto game = library::uninstalled_game(*core->library, id);
    if (!game) {
        core.release();
        return has_left ? with_unlisted_version(run.store, own_folder, {}, Date::min()) : Remains();
    }
    const auto is_away = [&](const InstalledVersion* version) {
        return !storage::resolve_installation_root(core->storage->locations, id, *version);
    };
    const auto has_no_folder = [&](const InstalledVersion& version) {
        return is_away(&version) || files::kind_of(version.root) != files::Kind::folder;
    };
    library::UninstalledGame there = *game;
    Remains listed{.is_all_there = std::ranges::none_of(library::left_by_uninstalls(there), is_away)};
    std::erase_if(there.left_behind, has_no_folder);
    if (!there.left_behind.empty() || !has_no_folder(*library::version_to_replace(there.entry)))
        listed.game = std::make_shared<const library::UninstalledGame>(std::move(there));
    files::Failure unknown;
    const Date listed_at =
        std::filesystem::last_write_time(core->data_folder / store::uninstalled_games_file.name, unknown);
    core.release();
    if (!has_left || !listed.is_all_there || unknown) return listed;
    return with_unlisted_version(run.store, own_folder, std::move(listed), listed_at);
}

// Whose files the player finds again in the new version: those of the one that it replaces, and when he had gone back
// from this very version before, also those of its retained copy. Where a backup was restored since, that one has exactly
// what he wanted back. Folders that he deleted have nothing.
std::vector<GameFiles> replaced_copies(const library::Entry& entry, const InstalledVersion& next) {
    std::vector<GameFiles> copies;
    const auto add = [&](const InstalledVersion& version) {
        if (files::kind_of(version.root) != files::Kind::missing)
            copies.push_back({.root = version.root, .executable = version.executable, .files = version.files,
                              .keeps_changed = is_same_version(version, next)});
    };
    const auto* replaced = library::version_to_replace(entry);
    if (replaced) add(*replaced);
    const auto* installed = library::installation(entry);
    if (!installed || is_same_version(*replaced, next)) return copies;
    const auto again = std::ranges::find_if(installed->previous, [&](auto& version) {
        return is_same_version(version, next) && version.restored_at == replaced->restored_at;
    });
    if (again != installed->previous.end()) add(*again);
    return copies;
}

// The version that the player had last, when its folder is there.
const InstalledVersion* last_version(const library::Entry* entry, const library::UninstalledGame* uninstalled) {
    const auto* last = entry ? library::version_to_replace(*entry) : nullptr;
    if (!last && uninstalled) last = library::version_to_replace(uninstalled->entry);
    return last && files::kind_of(last->root) != files::Kind::missing ? last : nullptr;
}

// What the player has in the game moves into the next version, which is still being staged: from the one that it
// replaces, and from where the game was before it left the library.
Result<Carried> carry_over(const library::Entry* entry, const library::UninstalledGame* uninstalled,
                           const GameFiles& staged, const InstalledVersion& next, const archive::Progress& progress) {
    const auto* replaced = entry ? library::version_to_replace(*entry) : nullptr;
    std::vector<GameFiles> copies;
    if (replaced) copies = replaced_copies(*entry, next);
    if (!uninstalled) return carry_user_files(copies, staged, progress);

    const auto* left_last = library::version_to_replace(uninstalled->entry);
    const std::uint64_t restored_at = (replaced ? replaced : left_last)->restored_at;
    bool has_settled = false;
    const auto add = [&](GameFiles copy, const InstalledVersion& version) {
        copy.may_stay = true;                                 // nothing there keeps him from the game
        copy.keeps_changed = true;
        copy.keeps_apart = version.restored_at < restored_at; // from before a backup
        // With the version that he had last, also what that one had replaced is settled.
        const bool is_settled = copy.only_adds && (uninstalled->settled.contains(copy.root) ||
                                                   uninstalled->settled.contains(version.root));
        has_settled = has_settled || is_settled;
        if (!is_settled) copies.push_back(copy);
    };
    for (GameFiles& copy : replaced_copies(uninstalled->entry, next)) {
        copy.only_adds = replaced;                            // he has played since, or brought back a backup
        add(copy, *left_last);
    }
    for (const InstalledVersion& left : uninstalled->left_behind)
        add({.root = left.root, .executable = left.executable, .files = left.files, .only_adds = true}, left);
    Carried carried = TRY(carry_user_files(copies, staged, progress));
    carried.is_whole = carried.is_whole && !has_settled;
    return carried;
}

std::set<Path> roots_of(const Carried& carried) {
    std::set<Path> roots;
    for (auto& version : carried.from) roots.insert(version.root);
    return roots;
}

// A copy of the player's own is the package as its makers publish it: a file that the launcher adds is not in there.
Result<Carried> take_over(const Job& job, const Path& payload, StagedInstall staged,
                          const archive::Progress& progress) {
    const auto& added = job.asset.dependency;
    if (added) std::erase_if(staged.files, [&](const OwnedFile& file) { return file.sha256 == added->sha256; });
    return adopt_existing_folder(*job.adoption_source, payload, staged, progress);
}

// The launcher gives these programs a profile of its own, unless their arguments name another one. A copy that is taken
// over goes on with the one beside its program, which it has where this file lies.
struct OwnProfile { std::string_view game, file, arguments; };
constexpr OwnProfile own_profiles[] = {{"retroarch", "retroarch.cfg", "--config retroarch.cfg"},
                                       {"dolphin", "portable.txt", "--user User"},
                                       {"pcsx2", "portable.ini", "-portable"},
                                       {"pcsx2", "portable.txt", "-portable"}};

std::optional<std::vector<std::string>> arguments_of_taken_over(const Job& job, const InstalledVersion& version) {
    if (!job.adoption_source) return std::nullopt;
    for (auto& [game, file, arguments] : own_profiles) {
        const auto all = words(arguments);
        if (game == job.game_id && files::kind_of(version.executable.parent_path() / file) == files::Kind::file)
            return std::vector<std::string>(all.begin(), all.end());
    }
    return std::vector<std::string>();
}

Result<> activate(JobRun& run, const Path& folder, const Path& payload, InstalledVersion version,
                  storage::Unfinished& listed, const Carried& carried, const Remains& remains) {
    const Path root = version.root;
    const auto check = [&](Core& core) -> Result<> {
        TRY(run.tell(core, {Status::activating, run.done, 0, 100}));
        if (TRY(game_install_folder(core, run.job.game_id)) != folder)
            return fail("The install folder changed. Retry the download to use the new folder.");
        return {};
    };
    const auto record = [&](Core& core) -> Result<> {
        const auto taken_over = arguments_of_taken_over(run.job, version);
        TRY(library::record_managed_installation(*core.library, run.job.game_id, run.job.title, std::move(version),
                                                 carried.keep_replaced, taken_over));
        listed.keep(core, {root});
        if (remains.is_all_there && carried.is_whole) library::forget_uninstalled_game(*core.library, run.job.game_id);
        else if (remains.game && !carried.may_bring_more)
            library::settle_uninstalled_game(*core.library, run.job.game_id, roots_of(carried));
        core.downloads->stored.touch([&](Document& queue) {
            Job& job = *std::ranges::find(queue.jobs, run.job.id, &Job::id);
            job.status = Status::complete;
            job.reused = run.reused;
            job.retry = {};
        });
        (void)core.downloads->stored.save();                  // the game is installed, whether or not this is written
        return {};
    };
    return storage::go_live(run.store, run.job.game_id,
                            {.check = check,
                             .staged = {{payload, root}},
                             .not_placed = "Could not activate the staged installation.",
                             .record = record,
                             .not_put_back = "Could not restore the staged package after saving failed."});
}

Result<> stage_and_activate(JobRun& run, const std::vector<Path>& paths, std::vector<VerifiedFile>& packages) {
    const Path folder = TRY(install_folder(run));
    if (files::make_folders(folder)) return fail("Could not create the game library.");
    const Path root = folder / fmt::format("release-{}-{}", run.job.asset.id, now_unix_ms());
    const auto staging = storage::Scratch::make(run.store, folder, "stage-");
    if (!staging) return fail("Could not create the package staging folder.");
    const Path payload = staging->path / "payload";

    const auto tell = [&](Status status) {
        return [&run, status](std::uint64_t done, std::uint64_t total) {
            return run.tell(status, 0, total > 0 ? done * 100 / total : 0);
        };
    };
    StagedInstall staged = TRY(stage_install(run.job, paths, payload, tell(Status::extracting)));
    TRY(files::validate_windows_executable(staged.executable));
    InstalledVersion version = installed_version(run.job, root, payload, staged);
    // Not every recipe knows the companion's size.
    if (version.dependency) version.dependency->bytes = std::filesystem::file_size(paths.back());
    const GameFiles next{.root = payload, .executable = staged.executable, .files = staged.files,
                         .version_note = staged.version_note};
    const auto& adopted = run.job.adoption_source;
    const auto entry = TRY(library_entry(run));
    const Remains remains = adopted ? Remains() : TRY(find_remains(run));
    const auto& uninstalled = remains.game;
    if (adopted) version.restored_at = now_unix_ms();
    storage::Leftovers leftovers = storage::folders_of_activation(entry.get(), uninstalled.get(), version);
    const InstalledVersion* last = adopted ? nullptr : last_version(entry.get(), uninstalled.get());
    if (last) version.data_prepared = last->data_prepared && last->digest == version.digest;
    TRY(storage::lock_when_not_played(run.store, run.job.game_id));              // his saves have to come along
    const auto progress = tell(Status::activating);
    const Carried carried = adopted ? TRY(take_over(run.job, payload, staged, progress))
                                    : TRY(carry_over(entry.get(), uninstalled.get(), next, version, progress));
    for (VerifiedFile& package : packages) if (package.stream) TRY(package.stream->flushed());
    if (last) library::take_saves_along(TRY(run.store.lock())->data_folder, library::folders_of_next(*last, version));

    auto listed = TRY(storage::Unfinished::list(run.store, std::move(leftovers), run.stop));
    // Many files take a while, so the library is free meanwhile: who plays now is seen here, and who begins now, there.
    TRY(storage::lock_when_not_played(run.store, run.job.game_id));
    TRY(ensure_unchanged(carried));
    return activate(run, folder, payload, std::move(version), listed, carried, remains);
}

// Whoever plays the game is left to it, as when the launcher had started it: the job goes on when he has ended.
Result<> wait_while_played(const JobRun& run, const Error& refusal) {
    auto core = TRY(run.store.lock());
    if (refusal.code != storage::is_played && storage::ensure_game_not_played(*core, run.job.game_id)) return {};
    return run.tell(*core, {.status = Status::activating, .is_played = true});
}

}

Result<> activate_download(JobRun& run, std::vector<VerifiedFile> packages) {
    std::vector<Path> paths;
    for (const VerifiedFile& package : packages) paths.push_back(package.path);
    const auto install = [&]() -> Result<> {
        auto done = stage_and_activate(run, paths, packages);
        if (!done) TRY(wait_while_played(run, done.error()));
        return done;
    };
    auto done = install();
    // He played while his files were copied, and has ended: they are copied anew. But a program may never stop writing.
    for (int more = 2; more > 0 && !done && done.error().code == written_since; --more) done = install();
    TRY(done);
    keep_base_package(openttd_delta_plan(), run.job, paths.front());
    for (const Path& path : paths) (void)files::remove(path);
    return {};
}

InstalledVersion installed_version(const Job& job, const Path& root, const Path& staging,
                                   const StagedInstall& staged) {
    const auto& [release, asset] = std::tie(job.release, job.asset);
    InstalledVersion version{.root = root,
                             .executable = root / staged.executable.lexically_relative(staging),
                             .version = release.tag,
                             .release_id = release.release_id,
                             .asset_id = asset.id,
                             .asset_name = asset.name,
                             .asset_url = asset.url,
                             .release_url = release.url,
                             .digest = asset.sha256.value_or(""),
                             .integrity_source = asset.integrity_source,
                             .dependency = asset.dependency,
                             .archive_bytes = asset.size,
                             .files = staged.files};
    for (const OwnedFile& file : version.files) version.bytes += file.bytes;
    return version;
}

}
