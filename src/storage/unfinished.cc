/*
 * Keeps a list on disk of paths that may have to be cleared, and clears them. `Unfinished::list`
 * writes the entries before the work goes on; `finish` then decides for each path, by its kind,
 * whether it goes, stays for good or waits, and `strike_off` takes those off the list that need
 * nothing more. `finish_leftovers` sends what an earlier run listed through the same steps. The
 * library lock guards the look at the library, the list has a lock of its own, and neither is held
 * while files are removed.
 */
#include "storage/unfinished.h"
#include "base/clock.h"
#include "base/digest.h"
#include "files/guards.h"
#include "files/installed_files.h"
#include "files/look.h"
#include "launch/profiles.h"
#include "launch/tracking.h"
#include "library/document.h"
#include "library/installation.h"
#include "storage/state.h"
#include "store/state_files.h"
#include <sys/stat.h>

namespace storage {

constinit const json::Record Leftover::table = {"Leftover", json::lenient, {
    json::required("kind", &Leftover::kind),
    json::defaulted("files", &Leftover::files).unless_empty(),
    json::required("listedAt", &Leftover::listed_at)}};

constinit const json::Record LeftoverDocument::table = {"LeftoverDocument", json::lenient, {
    json::required("version", &LeftoverDocument::version),
    json::required("items", &LeftoverDocument::items)}};

namespace {

using Kind = Leftover::Kind;

Result<> validate(const LeftoverDocument& document) {
    if (document.version != 1) return fail("Unsupported list of unfinished work.");
    return {};
}

// Null when the library cannot be locked as well as when there is no list. The library lock is
// held only while the pointer is copied.
std::shared_ptr<Guarded<LeftoverList>> list_of(Store& store) {
    auto core = store.lock();
    return core ? (*core)->storage->leftovers : nullptr;
}

// A failure to write is ignored: the entries then stay listed, and a later start looks at them
// again.
void strike_off(Store& store, const Leftovers& items) {
    const auto list = list_of(store);
    if (!list || items.empty()) return;
    if (auto listed = list->lock())
        (void)(*listed)->stored.change([&](LeftoverDocument& next) {
            for (auto& [path, item] : items) next.items.erase(path);
        });
}

// ---- whether something may go

// The library folder that the path lies in, or else the one that holds it, when its disk is there.
Result<Path> disk_of(const Locations& locations, const Path& path) {
    if (files::path_inside(locations.main_root, path)) return resolve_location(locations, main_library);
    if (!locations.stored) return std::unexpected(locations.stored.error());
    for (auto& [id, root] : (*locations.stored)->folders)
        if (files::path_inside(root, path)) return resolve_location(locations, id);
    // Outside the libraries the parent folder must exist. When its disk is away this fails, and
    // the entry waits instead of passing for done.
    files::Failure away;
    Path folder = std::filesystem::canonical(path.parent_path(), away);
    if (away) return fail("The folder is not there.");
    return folder;
}

// Profiles that cannot be read count as naming the version, so in doubt it is kept.
bool is_needed(const Core& core, const Path& version) {
    return library::is_named(*core.library, version) ||
           launch::is_named_in_profiles(core.data_folder, *core.library, version).value_or(true);
}

// The folder that holds a version bears its game's id: for `games/abc/v2` the game asked about is
// `abc`.
bool is_played_in(const Core& core, const Path& version) {
    return launch::running_game(core, version.parent_path().filename().native()) || platform::find_program_in(version);
}

// A whole copy looks like a game, and somebody may have played it since.
bool is_used_since(const Path& folder, std::uint64_t time) {
    // In doubt the answer is yes, which keeps the copy: a file that cannot be looked at counts as
    // used, and so does a folder that cannot be read through. Only a missing one does not.
    files::Failure failure;
    for (std::filesystem::recursive_directory_iterator entry(folder, failure), end; !failure && entry != end;
         entry.increment(failure)) {
        struct stat file;
        if (::lstat(entry->path().c_str(), &file) < 0) return true;
        // The time of the last status change, in the milliseconds of `listed_at`: 5 s and
        // 250,000,000 ns make 5250. Setting a file's time of writing does not set this one back.
        const auto changed = std::uint64_t(file.st_ctim.tv_sec) * 1000 + file.st_ctim.tv_nsec / 1'000'000;
        if (!S_ISDIR(file.st_mode) && changed > time) return true;
    }
    return failure && failure != std::errc::no_such_file_or_directory;
}

// ---- how it goes

void remove_empty_folders(const Path& root) {
    // Parents are listed before their children, so removal from the back takes the deepest first:
    // root, a, b, a/c go as a/c, b, a, root. A folder that still holds something is not removed,
    // and links are not followed.
    std::vector<Path> folders = {root};
    for (std::size_t next = 0; next < folders.size(); ++next) {
        files::Failure failure;
        for (std::filesystem::directory_iterator entry(folders[next], failure), end; !failure && entry != end;
             entry.increment(failure))
            if (files::kind_of(entry->path()) == files::Kind::folder) folders.push_back(entry->path());
    }
    while (!folders.empty()) {
        (void)files::remove(folders.back());
        folders.pop_back();
    }
}

// The launcher's notes on a version, such as the log of its setup, stay behind.
void remove_own_files(const Path& root) {
    files::Failure failure;
    // Gathered first and removed afterwards, so that the folder does not change while it is being
    // read.
    std::vector<Path> own;
    for (std::filesystem::directory_iterator entry(root, failure), end; !failure && entry != end;
         entry.increment(failure))
        if (entry->path().filename().native().starts_with(files::own_file_prefix)) own.push_back(entry->path());
    for (auto& path : own) (void)files::remove(path);
}

// The version that is played today, when it lies beside the given one.
std::optional<Path> successor_of(const Core& core, const Path& version) {
    // After a move to another library the two versions have different parents; there is no
    // successor then, and no copies are compared.
    const auto* installed = core.library->installation(version.parent_path().filename().native());
    if (!installed || installed->current.root.parent_path() != version.parent_path()) return std::nullopt;
    return installed->current.root;
}

// What moved with the player into today's version and is the same there needs no second copy: mods may be gigabytes.
// False when it was stopped.
bool remove_second_copies(const Path& root, const Path& today, const files::GoOn& go_on) {
    // When the scan fails there are no files to compare and nothing is removed, yet the answer is
    // still true unless a stop was asked for.
    const auto own = files::scan_installed_files(root, go_on);
    for (const files::InstalledFile& file : own ? own->files : std::vector<files::InstalledFile>()) {
        const auto mine = files::join_archive_entry(root, file.path), his = files::join_archive_entry(today, file.path);
        if (!mine || !his || files::kind_of(*his) != files::Kind::file) continue;
        const auto look = [&] { return std::pair(files::look_of(*mine), files::look_of(*his)); };
        const auto before = look();
        // Size and time of writing are compared first, so that only likely twins are read through
        // for their digests.
        if (!before.first || !before.second || before.first->size != before.second->size ||
            before.first->written != before.second->written)
            continue;
        const auto digest = files::sha256_file(*mine, go_on);
        const bool is_same = digest && digest == files::sha256_file(*his, go_on);
        // The second look must match the first, or one of the files changed while it was being
        // read, and the digests say nothing about it now.
        if (is_same && look() == before) (void)files::remove(*mine);
    }
    return go_on(0).has_value();
}

// The package's unchanged files go first, then the player's second copies, then the launcher's
// notes; folders come last because only then can they be empty. False leaves the entry listed, and
// the next attempt starts over with what remains.
bool clear_original(const Path& root, const Leftover& item, const Path& library, const std::optional<Path>& today,
                    const files::GoOn& go_on) {
    if (files::kind_of(root) == files::Kind::missing) return true;
    if (!files::remove_unchanged_owned_files(root, item.files, library, go_on)) return false;
    if (today && !remove_second_copies(root, *today, go_on)) return false;
    remove_own_files(root);
    remove_empty_folders(root);
    return true;
}

// Whether nothing is left to do for it.
bool finish(Store& store, const Path& path, const Leftover& item, const files::GoOn& go_on) {
    // True strikes the entry off, also when the path is to be kept for good; false leaves it for
    // another time.
    auto core = store.lock();
    if (!core) return false;
    const auto disk = disk_of((*core)->storage->locations, path);
    if (!disk) return false;
    // The library may have taken the version since it was listed. Then it is no leftover any more.
    if (item.kind != Kind::scratch && is_needed(**core, path)) return true;
    if (item.kind == Kind::original && is_played_in(**core, path)) return false;
    const auto today = successor_of(**core, path);
    // What follows may read and remove gigabytes, so what it needs from the library was fetched
    // before.
    core->release();

    if (!files::check_library_folder(path)) return true;      // a link: not what was listed
    // A single file may lie anywhere; every folder that is listed lies in its game's.
    const bool is_in_game_folder = item.kind != Kind::scratch || files::kind_of(path) == files::Kind::folder;
    if (item.kind == Kind::original && !clear_original(path, item, *disk, today, go_on)) return false;
    // A copy that was played since belongs to the player now: it stays and is forgotten here.
    if (item.kind == Kind::version && is_used_since(path, item.listed_at)) return true;
    if (item.kind != Kind::original && files::remove_tree(path)) return false;
    const Path folder = path.parent_path();
    if (is_in_game_folder && folder != *disk) (void)files::remove(folder);       // if it is empty
    return true;
}

// Answers those for which nothing is left to do.
Leftovers finish(Store& store, const Leftovers& items, const files::GoOn& go_on) {
    Leftovers finished;
    // After a stop no further item is begun; the rest stay listed.
    for (auto& item : items)
        if (go_on(0) && finish(store, item.first, item.second, go_on)) finished.insert(item);
    return finished;
}

}

std::shared_ptr<Guarded<LeftoverList>> load_leftovers(const Path& data_folder) {
    const auto& [name, limit] = store::unfinished_file;
    const Path file = data_folder / name;
    auto document = store::load_or_begin_anew<LeftoverDocument>(file, limit, validate);
    if (!document) return nullptr;
    // Copied at the start, so it holds nothing that this run lists later, and `finish_leftovers`
    // cannot clear work that is still going on.
    Leftovers earlier = document->items;
    store::Document<LeftoverDocument> stored(file, limit, validate, std::move(*document));
    return std::make_shared<Guarded<LeftoverList>>(Rank::leaf, "Library busy.",
                                                   LeftoverList{std::move(stored), std::move(earlier)});
}

// Without an entry the game has no versions to forget, and only the new folder is listed.
Leftovers folders_of_activation(const library::Entry* entry, const library::InstalledVersion& next) {
    Leftovers folders = {{next.root, {Kind::version}}};
    if (entry)
        for (auto& forgotten : library::versions_to_forget(*entry, next))
            folders[forgotten.root] = {Kind::original, std::move(forgotten.files)};
    return folders;
}

Result<Unfinished> Unfinished::list(Store& store, Leftovers items, std::stop_token stop) {
    for (auto& [path, item] : items) item.listed_at = now_unix_ms();
    // Without a list the work goes on and is still cleared at its end, but not after a kill. A
    // list that is there and cannot be written is an error, and the caller gets no value to work
    // under.
    if (const auto list = list_of(store)) {
        auto listed = TRY(list->lock());
        TRY(listed->stored.change([&](LeftoverDocument& next) {
            // A version that is forgotten may still be listed from when it came.
            for (auto& [path, item] : items) next.items.insert_or_assign(path, item);
        }));
    }
    return Unfinished(store, std::move(items), std::move(stop));
}

void Unfinished::finish() {
    if (!items.empty()) strike_off(*store, storage::finish(*store, items, files::until(stop)));
    // Emptied even when something could not be finished: that stays in the file, and the
    // destructor, which calls this again, finds nothing to do.
    items.clear();
}

Result<Scratch> Scratch::reserve(Store& store, const Path& parent, std::string_view prefix) {
    Path path;
    do path = parent / (std::string(prefix) + random_hex_token().substr(0, 6));
    while (files::kind_of(path) != files::Kind::missing);
    // Listed before anything exists at the path. The empty braces make it `scratch`, the default
    // kind.
    Unfinished listed = TRY(Unfinished::list(store, {{path, {}}}));
    return Scratch(std::move(path), std::move(listed));
}

Result<Scratch> Scratch::make(Store& store, const Path& parent, std::string_view prefix) {
    Scratch folder = TRY(reserve(store, parent, prefix));
    // On failure `folder` ends here, and its entry is finished like any other.
    if (files::make_folders(folder.path)) return fail("Could not create a folder for unfinished work.");
    return folder;
}

void finish_leftovers(Store& store, std::stop_token stop) {
    const auto list = list_of(store);
    if (!list) return;
    auto listed = list->lock();
    if (!listed) return;
    // Taken out, so that a second call finds nothing. The list's lock must be free again before
    // `strike_off`, which takes it too.
    const Leftovers items = std::exchange((*listed)->earlier, {});
    listed->release();
    strike_off(store, finish(store, items, files::until(stop)));
}

}
