/*
 * Brings recorded paths back in line after library folders have moved. It looks at the installed
 * and the uninstalled games for recorded versions that cannot be located, and searches the
 * libraries that are present for a folder of the same game and name. What it finds collects in one
 * `Moved`, which is then applied to the saves, the leftovers, the neighbours and last to the two
 * library documents. Those documents are also what the search reads, so they may change only after
 * everything else has followed.
 */
#include "storage/moved_data.h"
#include "library/document.h"
#include "library/relocation.h"
#include "library/slot_owner.h"
#include "storage/state.h"
#include <algorithm>

namespace storage {
namespace {

using files::RelocatedRoots;

struct Moved {
    RelocatedRoots libraries;                                 // from where they lay; with the main one, the data folder
    // By game: the folders that a library has of it, from where they lay. Launch profiles may name any of them.
    std::map<std::string, RelocatedRoots, std::less<>> games;
};

std::vector<Path> present_libraries(const Locations& locations) {
    std::vector<Path> roots = {locations.main_root};
    if (locations.stored)
        for (auto& [id, root] : (*locations.stored)->folders) if (resolve_location(locations, id)) roots.push_back(root);
    return roots;
}

// With the main library at `/new/data/games`, a game folder recorded as `/old/data/games/chess`
// maps `/old/data` to the data folder, because both libraries are called `games`. When the names
// differ, or another library has the game, only the library folder itself is mapped.
void add_game(Moved& moved, const Core& core, const std::string& game, const Path& old_folder, const Path& library) {
    const Path old_library = old_folder.parent_path();
    const bool is_main = library == core.storage->locations.main_root;
    if (is_main && old_library.filename() == library.filename())
        moved.libraries[old_library.parent_path()] = core.data_folder;
    else moved.libraries[old_library] = library;
    // Errors land in `failure` instead of being thrown: a folder that cannot be read ends the
    // loop, and what was mapped until then stays.
    files::Failure failure;
    for (std::filesystem::directory_iterator folder(library / game, failure), end; !failure && folder != end;
         folder.increment(failure))
        moved.games[game][old_folder / folder->path().filename()] = folder->path();
}

void add_games(Moved& moved, const Core& core, const auto& games) {
    const Locations& locations = core.storage->locations;
    std::vector<Path> libraries;                              // asked for once, and only when a version is missing
    for (auto& [game, known] : games.entries)
        for (auto* version : library::recorded_versions(*known)) {
            if (location_of_installation(locations, game, *version)) continue;
            if (libraries.empty()) libraries = present_libraries(locations);
            // The search goes on after a hit. When two libraries have the folder, the later one
            // overwrites the subfolders that both contain.
            for (const Path& library : libraries)
                if (files::kind_of(library / game / version->root.filename()) == files::Kind::folder)
                    add_game(moved, core, game, version->root.parent_path(), library);
        }
}

template <class T> void follow(store::Document<library::Games<T>>& games, const Moved& moved) {
    const auto is_known = [&](auto& game) { return games->entries.contains(game.first); };
    // Spares the document a write when it has none of the moved games.
    if (std::ranges::none_of(moved.games, is_known)) return;
    (void)games.change([&](library::Games<T>& next) {
        for (auto& [game, folders] : moved.games)
            if (auto known = next.entries.find(game); known != next.entries.end()) {
                // The record is shared, so a copy is changed and then put in its place; whoever
                // still holds the old one sees it unchanged.
                auto present = std::make_shared<T>(*known->second);
                library::move_versions(*present, folders);
                known->second = std::move(present);
            }
    });
}

}

void follow_moved_libraries(Core& core) {
    Moved moved;
    add_games(moved, core, *core.library->stored);
    if (core.library->uninstalled) add_games(moved, core, **core.library->uninstalled);
    if (moved.games.empty()) return;
    library::take_saves_along(core.data_folder, moved.libraries);
    follow_moved_folder(core.storage->leftovers, moved.libraries);
    core.storage->neighbours.follow_moved_folders(core, moved.libraries);
    // What tells of the move comes last: so a start that was broken off is made up for.
    if (core.library->uninstalled) follow(*core.library->uninstalled, moved);
    follow(core.library->stored, moved);
}

}
