#include "storage/clearing.h"
#include "base/clock.h"
#include "base/digest.h"
#include "base/text.h"
#include "files/guards.h"
#include "files/installed_files.h"
#include "files/look.h"
#include "files/version_folders.h"
#include "files/whole_folders.h"
#include "library/document.h"
#include "library/installation.h"
#include "mod_folder/own_files.h"
#include "platform/processes.h"
#include "storage/files_in_use.h"
#include "storage/needs.h"
#include "storage/state.h"
#include <ranges>
#include <sys/stat.h>

namespace storage {
namespace {

using Kind = Leftover::Kind;

// ---- whether something may go

// Where it lies: in a library folder, or else in a folder of the player's.
struct Place { Path root; bool is_library; };

// Nothing while its disk is away.
std::optional<Place> place_of(const Locations& locations, const Path& path) {
    const auto in_library = [&](std::string_view id) -> std::optional<Place> {
        auto root = resolve_location(locations, id);
        return root ? std::optional(Place{std::move(*root), true}) : std::nullopt;
    };
    if (files::path_inside(locations.main_root, path)) return in_library(main_library);
    if (!locations.stored) return std::nullopt;
    for (auto& [id, root] : (*locations.stored)->folders) if (files::path_inside(root, path)) return in_library(id);
    files::Failure away;
    Path folder = std::filesystem::canonical(path.parent_path(), away);
    return away ? std::nullopt : std::optional(Place{std::move(folder), false});
}

// Whether the launcher gives such things such names there.
bool is_ours(const Path& path, Kind kind, const Place& place) {
    const std::string name = path.filename();
    if (kind == Kind::scratch) {
        const std::string_view stem = std::string_view(name).substr(0, name.size() - (name.ends_with(".tmp") ? 4 : 0));
        return std::ranges::any_of(scratch_names, [&](auto given) { return is_temporary_name(stem, given); });
    }
    if (!place.is_library) return false;
    if (kind == Kind::original && is_temporary_name(name, removed_addon_name)) return true;
    return path.parent_path().parent_path() == place.root &&
           (name.starts_with("release-") || name.starts_with("testing-"));
}

bool is_played_in(const Core& core, const Path& version) {
    return core.storage->neighbours.is_running(core, version.parent_path().filename().native()) ||
           platform::find_program_in({version});
}

// A whole copy looks like a game, and somebody may have played it since. One that was listed while the clock was ahead
// has files from that time only.
bool is_used_since(const Path& folder, std::uint64_t time) {
    const std::uint64_t now = now_unix_ms();
    files::Failure failure;
    for (std::filesystem::recursive_directory_iterator entry(folder, failure), end; !failure && entry != end;
         entry.increment(failure)) {
        struct stat file;
        if (::lstat(entry->path().c_str(), &file) < 0) return true;
        const auto changed = std::uint64_t(file.st_ctim.tv_sec) * 1000 + file.st_ctim.tv_nsec / 1'000'000;
        const bool is_since = changed > time || (changed <= now && now < time);
        if (!S_ISDIR(file.st_mode) && is_since) return true;
    }
    return failure && failure != std::errc::no_such_file_or_directory;
}

// ---- how it goes

// False when it was stopped.
bool remove_empty_folders(const Path& root, const FilesInUse& in_use, const files::GoOn& go_on) {
    std::vector<Path> folders = {root};
    for (std::size_t next = 0; next < folders.size(); ++next) {
        files::Failure failure;
        for (std::filesystem::directory_iterator entry(folders[next], failure), end; !failure && entry != end;
             entry.increment(failure))
            if (files::kind_of(entry->path()) == files::Kind::folder) folders.push_back(entry->path());
    }
    for (const Path& folder : std::views::reverse(folders))
        if (go_on(0) && !in_use.have(folder.lexically_relative(root))) (void)files::remove(folder);
    return go_on(0).has_value();
}

// The launcher's notes on a version, such as the log of its setup, stay behind.
void remove_own_files(const Path& root) {
    files::Failure failure;
    std::vector<Path> own;
    for (std::filesystem::directory_iterator entry(root, failure), end; !failure && entry != end;
         entry.increment(failure))
        if (entry->path().filename().native().starts_with(files::own_file_prefix)) own.push_back(entry->path());
    for (auto& path : own) (void)files::remove(path);
}

// What is the same in a version that the player has needs no second copy: mods may be gigabytes. But where a backup was
// restored in between, a folder goes only as a whole: he may want the other world back. False when it was stopped.
bool remove_second_copies(const Path& root, const Leftover& old, const library::InstalledVersion& present,
                          const FilesInUse& in_use, const files::GoOn& go_on) {
    const auto left = files::scan_installed_files(root, go_on, files::Names::any);
    if (!left) return false;
    const Path program = program_in(present);
    const auto folders = files::version_folders(old.program, program);
    struct Copy {
        Path mine, his;
        std::optional<files::Look> my_look = files::look_of(mine), his_look = files::look_of(his);
        bool is_as_before() const { return files::look_of(mine) == my_look && files::look_of(his) == his_look; }
    };
    std::map<Path, Copy> twice;                               // by the file's place in the old version
    files::WholeFolders staying(old.program.empty() ? program : old.program);
    for (const files::InstalledFile& file : left->files) {
        if (!go_on(0)) return false;
        const Copy copy{root / file.path, present.root / files::place_in_next(folders, file.path)};
        const bool may_be = copy.his_look && copy.his_look->size == file.bytes &&
                            !files::leads_through_link(copy.his) && !in_use.have(file.path);
        const auto digest = may_be ? files::sha256_file(copy.mine, go_on) : fail("");
        if (digest && digest == files::sha256_file(copy.his, go_on)) twice.emplace(file.path, copy);
        else if (old.restored_at != present.restored_at) staying.add(file.path);
    }
    for (auto& [place, copy] : twice)
        if (go_on(0) && !staying.have(place) && copy.is_as_before()) (void)files::remove(copy.mine);
    return go_on(0).has_value();
}

// Packs and mods that the launcher installed can be had again, whichever of them today's version has. False when it was
// stopped.
bool remove_installed_mods(const Path& root, const FilesInUse& in_use, const files::GoOn& go_on) {
    const auto left = files::scan_installed_files(root, go_on, files::Names::any);
    if (!left) return false;
    std::vector<Path> own;
    for (const files::InstalledFile& file : left->files)
        if (go_on(0) && !in_use.have(file.path) && mod_folder::is_unchanged_own_file(root / file.path))
            own.push_back(root / file.path);
    // The receipts go last: a kill in between would leave files of which nobody knows any more whose they are.
    std::ranges::stable_partition(own, [](const Path& file) { return file.filename() != "receipt.json"; });
    for (const Path& file : own) if (go_on(0)) (void)files::remove(file);
    return go_on(0).has_value();
}

// ---- each kind in its way: whether nothing is left to do

struct Clearing {
    const Path& path;
    const Leftover& item;
    const Path& disk;
    const files::GoOn& go_on;
    const files::HashFile& hash;
};

// The game's folder, if it is empty.
void remove_parent(const Clearing& work) {
    if (work.path.parent_path() != work.disk) (void)files::remove(work.path.parent_path());
}

bool finish_scratch(const Clearing& work) {
    // A single file may lie anywhere; every folder that is listed lies in its game's, or in the library.
    const bool is_folder = files::kind_of(work.path) == files::Kind::folder;
    if (files::remove_tree(work.path)) return false;
    if (is_folder) remove_parent(work);
    return true;
}

bool finish_version(const Clearing& work, Store::Locked core) {
    if (who_needs(*core, work.path) != Need::none) return true;
    if (is_played_in(*core, work.path)) return false;
    core.release();
    if (is_used_since(work.path, work.item.listed_at)) return true;
    if (files::remove_tree(work.path)) return false;
    remove_parent(work);
    return true;
}

// What the player has in an earlier version and in those that he can still play. What he may take back from there is
// held against the played one only. False when it was stopped.
bool clear_players_files(const Clearing& work, std::span<const library::InstalledVersion* const> present,
                         const FilesInUse& in_use, bool is_remembered) {
    const Path& root = work.path;
    if (present.empty()) return true;
    const auto is_beside = [&](auto* version) { return version->root.parent_path() == root.parent_path(); };
    if (!is_beside(present.front())) return true;
    if (!remove_installed_mods(root, in_use, work.go_on)) return false;
    for (auto* version : present.first(is_remembered ? 1 : present.size()))
        if (is_beside(version) && !remove_second_copies(root, work.item, *version, in_use, work.go_on)) return false;
    return true;
}

// The one way in which a version's files go that the library gave up: what its package brought, and what the player has
// in present versions too. It waits until no other game uses the files and, where the game has left the library, until
// that has a version again.
bool finish_original(const Clearing& work, Store::Locked core) {
    const Path& root = work.path;
    const std::string game = root.parent_path().filename();
    if (who_needs(*core, root) == Need::all_files) return who_needs(*core, root, game) != Need::all_files;
    if (is_played_in(*core, root)) return false;
    const auto entry = core->library->share(game);            // outlasts the lock
    const auto present = entry ? library::recorded_versions(*entry) : std::vector<const library::InstalledVersion*>();
    const auto is_away = [&](auto* version) { return !ensure_connected(core->storage->locations, game, *version); };
    if (std::ranges::any_of(present, is_away)) return false;  // its settings may name this folder
    const bool is_remembered = library::is_remembered(*core->library, root);
    const bool has_left = !entry && library::uninstalled_game(*core->library, game);
    const Path data_folder = core->data_folder;
    core.release();
    if (files::kind_of(root) != files::Kind::missing) {
        // First, for a list of what was opened may name files of the package, too.
        const EarlierVersion earlier[] = {{root, work.item.program}};
        const auto in_use = find_files_in_use(earlier, present, data_folder, work.go_on);
        if (!in_use) return false;
        if (!files::remove_unchanged_owned_files(root, work.item.files, work.disk, work.go_on, work.hash)) return false;
        if (!clear_players_files(work, present, in_use->front(), is_remembered)) return false;
        remove_own_files(root);
        if (!remove_empty_folders(root, in_use->front(), work.go_on)) return false;
        if (!in_use->front().empty()) return false;           // until the game forgets them
    }
    remove_parent(work);
    return !has_left || files::kind_of(root) == files::Kind::missing;
}

bool finish(Store& store, const Path& path, const Leftover& item, const files::GoOn& go_on,
            const files::HashFile& hash) {
    auto core = store.lock();
    if (!core) return false;
    const auto place = place_of((*core)->storage->locations, path);
    if (!place) return false;
    if (!is_ours(path, item.kind, *place) || !files::check_library_folder(path)) return true;            // nor links
    const Clearing work{path, item, place->root, go_on, hash};
    if (item.kind == Kind::version) return finish_version(work, std::move(*core));
    if (item.kind == Kind::original) return finish_original(work, std::move(*core));
    core->release();
    return finish_scratch(work);
}

}

Leftovers clear_leftovers(Store& store, const Leftovers& items, const files::GoOn& go_on,
                          const files::HashFile& hash) {
    Leftovers finished;
    for (auto& item : items)
        if (go_on(0) && finish(store, item.first, item.second, go_on, hash)) finished.insert(item);
    return finished;
}

}
