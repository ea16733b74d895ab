/*
 * Keeps the list of added library folders, translates between library ids, folders and installed
 * versions, and takes new folders into the list. `load_locations` reads the list and clears up an
 * addition that was cut short; the other functions work on the `Locations` it returns, where
 * `stored` holds either the document or the reason it could not be read. An added library counts
 * only while the marker in its folder holds its id, which `resolve_location` reads anew on each
 * call. Changes are made to a copy of the document and handed to `save` as the last step, so a
 * refusal before that leaves the list untouched.
 */
#include "storage/locations.h"
#include "base/text.h"
#include "core/core.h"
#include "files/guards.h"
#include "library/document.h"
#include "storage/state.h"
#include "store/state_files.h"
#include <algorithm>

namespace storage {

constinit const json::Record Document::table = {"Document", json::strict, {
    json::defaulted("default", &Document::default_location),
    json::required("folders", &Document::folders)}};

namespace {

// A library that is being added. Between its marker and the list a killed program would leave a folder that nobody
// could ever add: markers of others are refused.
struct NewLibrary {
    std::string id;
    Path root;
    static const json::Record table;
};
constinit const json::Record NewLibrary::table = {"NewLibrary", json::strict, {
    json::required("id", &NewLibrary::id),
    json::required("root", &NewLibrary::root)}};

// The main library is not counted, as it is not in `folders`. The refusal in `add_location` spells
// the number out, so both change together.
constexpr std::size_t most_folders = 32;
// `ensure_connected` recognises an absent disk by this error's code alone, so a failure with that
// meaning has to come from here.
std::unexpected<Error> away() {
    return fail("This Tolvu library folder is unavailable. Reconnect the drive and try again.", "library_away");
}
constexpr const char* no_folder = "Could not create a new Tolvu Library folder here. Choose another folder.";

// The file holds the bare id and nothing else, since readers compare its content with the id.
Path marker_in(const Path& root) { return root / ".tolvu-library"; }

Result<store::Document<Document>> load(const Path& path) {
    const auto kind = files::kind_of(path);
    if (kind == files::Kind::link || kind == files::Kind::unreadable)
        return fail("Tolvu could not read the local library locations.");
    const auto limit = store::storage_locations_file.limit;
    // The document accepts whatever it is given: rules such as the number of folders are kept by
    // `add_location`.
    auto any = [](const Document&) { return Result<>(); };
    return store::Document<Document>(path, limit, any, TRY(store::load_state_file<Document>(path, limit)));
}

// The pointer leads into `locations.stored`, so it is for use before the next `save`. Whoever
// changes the list copies the document first.
Result<const Document*> document(const Locations& locations) {
    if (!locations.stored) return std::unexpected(locations.stored.error());
    return &**locations.stored;
}

// Call it only after `document` has succeeded: `stored` is used here without asking whether it
// holds a value.
Result<> save(Locations& locations, Document next) {
    if (locations.stored->is_redirected()) return fail("Tolvu cannot save library locations to a linked file.");
    return locations.stored->replace(std::move(next));
}

// Which of the known libraries the folder is, that their list has elsewhere; empty when it is none.
std::string moved_library(const Document& known, const Path& folder) {
    // No marker and an id that the list lacks both end at `end()`, and so give the empty answer.
    const auto marker = files::read_whole(marker_in(folder), Uuid().text().size());
    const auto found = marker ? known.folders.find(*marker) : known.folders.end();
    return found != known.folders.end() && found->second != folder ? found->first : "";
}

// The id of a library that its list no longer has: the games that were installed in it tell that it is this player's.
std::string forgotten_library(const library::State& library, const Path& root) {
    // Generic because it runs over the entries of installed and of uninstalled games. One recorded
    // version below `root` is enough.
    const auto lies_there = [&](auto& game) {
        return std::ranges::any_of(recorded_versions(*game.second), [&](auto* version) {
            return files::path_inside(root, version->root).has_value();
        });
    };
    const auto marker = files::read_whole(marker_in(root), Uuid().text().size());
    // The marker's text becomes a key of the list in `add_location`, so only a well-formed id goes
    // on.
    if (!marker || !Uuid::parse(*marker)) return "";
    const bool is_ours = std::ranges::any_of(library.stored->entries, lies_there) ||
                         (library.uninstalled && std::ranges::any_of((*library.uninstalled)->entries, lies_there));
    return is_ours ? *marker : "";
}

// Each call answers with a failure, and `||` stops at the first. The file is flushed before its
// folder, so that content and name are both on disk before the list mentions the library.
Result<> write_marker(files::File& marker, const Path& root, std::string_view id) {
    if (marker.write(std::as_bytes(std::span(id))) || marker.flush() || files::flush_folder(root))
        return fail("Could not save the Tolvu Library folder marker.");
    return {};
}

Result<> mark_and_list(Locations& locations, Document next, const Path& root, const std::string& id) {
    const Path path = marker_in(root);
    // If the marker cannot be created, the refusal carries as its code the id of a known library
    // whose marker lies here, or an empty one.
    auto marker = files::create(path, true);
    if (!marker) return fail("Could not register the new Tolvu Library folder.", {}, moved_library(next, root));
    next.folders[id] = root;
    auto saved = write_marker(*marker, root, id);
    if (saved) saved = save(locations, std::move(next));
    // Without this the folder would keep an id that no list knows, and the next attempt would meet
    // that marker.
    if (!saved) (void)files::remove(path);
    return saved;
}

Result<> register_library(Locations& locations, Document next, const Path& root) {
    const auto& [name, limit] = store::new_storage_location_file;
    // `main_root` is the folder `games` in the data folder, so its parent is where the state files
    // lie.
    const Path note = locations.main_root.parent_path() / name;
    const NewLibrary made{Uuid::random().text(), root};
    // The note has to be on disk before the marker is made and goes only after the list was saved
    // or the marker taken back. A program killed in between leaves it for `take_back_unfinished`.
    TRY(store::write_state_file(note, made, limit));
    auto registered = mark_and_list(locations, std::move(next), root, made.id);
    (void)files::remove(note);
    return registered;
}

// For a library that lost its marker, or its folder: the player has just chosen that place.
Result<> mark_again(const Path& root, const std::string& id) {
    TRY(files::check_library_folder(root));
    if (files::make_folders(root)) return fail(no_folder);
    const Path marker = marker_in(root);
    // `+=` changes its left side, so it works on a copy: `.tolvu-library` stays as it is and the
    // temporary file is `.tolvu-library.tmp`.
    if (files::replace(marker, id, Path(marker) += ".tmp"))
        return fail("Could not save the Tolvu Library folder marker.");
    return {};
}

// Removes the marker of a library that never reached the list. While its disk is away, the note of it stays.
void take_back_unfinished(const Locations& locations) {
    const auto& [name, limit] = store::new_storage_location_file;
    const Path note = locations.main_root.parent_path() / name;
    const auto unfinished = store::read_state_file<NewLibrary>(note, limit);
    // Without a readable list nobody can tell whether the library got into it, so the note and the
    // folder stay.
    if (!unfinished || !locations.stored) return;
    const auto& [id, root] = *unfinished;
    // The parent shows whether the disk is there. The library's own folder may rightly be gone,
    // when an earlier clean-up was stopped just before it removed the note.
    if (files::kind_of(root.parent_path()) != files::Kind::folder) return;
    // An id in the list means that the addition succeeded and only its note was left over, so the
    // library keeps its marker.
    if (!(*locations.stored)->folders.contains(id)) {
        const auto marker = files::read_whole(marker_in(root), id.size());
        // The program may have been killed while it wrote the marker: for the id `3f2a...` a file
        // with `3f`, or an empty one, is still its own. A marker with another id is no beginning
        // of this one and stays.
        if (marker && id.starts_with(*marker)) (void)files::remove(marker_in(root));
        (void)files::remove(root);                            // if it is empty
    }
    (void)files::remove(note);
}

}

// A list that cannot be read does not fail the loading: the error waits in `stored`, and the main
// library still resolves.
Locations load_locations(const Path& data_folder) {
    Locations locations{data_folder / "games", load(data_folder / store::storage_locations_file.name)};
    take_back_unfinished(locations);
    return locations;
}

Result<Path> resolve_location(const Locations& locations, std::string_view id) {
    // The main library needs neither list nor marker, so this comes before `document` can refuse.
    if (id == main_library) {
        TRY(files::check_library_folder(locations.main_root));
        return locations.main_root;
    }
    const Document& known = *TRY(document(locations));
    const auto found = known.folders.find(id);
    if (found == known.folders.end()) return fail("Unknown library location.");
    const Path& root = found->second;
    TRY(files::check_library_folder(root));
    // A missing marker, an unreadable one and one with another id all count as away. So another
    // disk that turns up under the same path is not taken for the library.
    if (files::read_whole(marker_in(root), id.size()) != id) return away();
    return root;
}

Result<std::string> location_of_installation(const Locations& locations, std::string_view game,
                                             const library::InstalledVersion& version) {
    // For `/lib/chess/v1` the game's folder is `/lib/chess` and the library is `/lib`.
    const Path folder = version.root.parent_path(), root = folder.parent_path();
    // A version directly below the root of the file system, such as `/v1`, has a parent without a
    // name, and so no game folder at all.
    if (!folder.has_filename()) return away();
    if (!is_game_id(game) || folder.filename() != game)
        return fail("The installation is outside its registered game folder.");
    // Comes before the list is asked, so games in the main library are found even when the list
    // could not be read.
    if (files::same_folder(root, locations.main_root)) return std::string(main_library);
    for (auto& [id, path] : TRY(document(locations))->folders)
        if (files::same_folder(root, path)) return id;
    return fail("The installation is outside Tolvu's registered library locations.");
}

Result<Path> resolve_installation_root(const Locations& locations, std::string_view game,
                                       const library::InstalledVersion& version) {
    TRY(resolve_location(locations, TRY(location_of_installation(locations, game, version))));
    TRY(files::check_library_folder(version.root));
    return version.root.parent_path().parent_path();
}

Result<> ensure_connected(const Locations& locations, std::string_view game, const library::InstalledVersion& version) {
    auto root = resolve_installation_root(locations, game, version);
    // Success does not mean that the installation can be used, only that its library is not
    // reported as away. Other failures are dropped here.
    if (root || root.error().code != away().error().code) return {};
    return std::unexpected(std::move(root.error()));
}

Result<Path> resolve_install_root(const Core& core, std::string_view game) {
    const Locations& locations = core.storage->locations;
    if (const auto* installed = core.library->installation(game))
        return resolve_installation_root(locations, game, installed->current);
    // The default is read from the list, so with an unreadable list a new game gets that error,
    // even if it would go to the main library.
    return resolve_location(locations, TRY(document(locations))->default_location);
}

Result<> add_location(Locations& locations, const Path& chosen, const library::State* library) {
    Document next = *TRY(document(locations));
    if (next.folders.size() >= most_folders)
        return fail("This Tolvu installation can manage up to 32 additional folders.");
    TRY(files::check_library_folder(chosen));
    // For `/disk` the new library would be `/disk/Tolvu Library`. The loop below tries both paths,
    // since the player may pick the library itself or the folder above it.
    const Path folder = TRY(files::validate_local_folder(chosen)), root = folder / "Tolvu Library";
    // Taken means that the chosen folder lies in the data folder or in a listed library. A library
    // there would be nested in another one.
    bool is_taken =
        files::path_inside(TRY(files::validate_local_folder(locations.main_root.parent_path())), folder).has_value();
    for (auto& [id, path] : next.folders) is_taken = is_taken || files::path_inside(path, folder);
    for (const Path& place : {root, folder}) {
        const auto listed = std::ranges::find(next.folders, place, [](auto& known) { return known.second; });
        if (listed != next.folders.end()) {
            if (files::kind_of(marker_in(place)) == files::Kind::missing) return mark_again(place, listed->first);
            continue;                                         // it is there, or another disk is
        }
        std::string id = moved_library(next, place);
        if (id.empty() && library) id = forgotten_library(*library, place);
        // If the id still resolves where the list has it, this folder is a copy. Listing it would
        // turn the id away from the library that is in use.
        const bool is_copy = resolve_location(locations, id).has_value();
        if (id.empty() || is_copy || is_taken || !files::check_library_folder(place)) continue;
        // The id stays and only its path changes, so a default location that names this id still
        // holds.
        next.folders[id] = place;
        return save(locations, std::move(next));
    }
    // Reached when neither place could be listed again. If the chosen folder holds the marker of a
    // known library, its id goes along as the code.
    const std::string moved = moved_library(next, folder);
    if (is_taken || !moved.empty())
        return fail("Choose a folder outside Tolvu's existing libraries and app storage.", {}, moved);

    // The new library's place is already listed and has a marker: success if that is the right
    // one, otherwise the refusal of `resolve_location`.
    for (auto& [id, path] : next.folders) {
        if (path != root) continue;
        TRY(resolve_location(locations, id));
        return {};
    }
    // There is one note for all additions, and `register_library` is about to overwrite it. What
    // an earlier attempt left is cleared while the note still names it.
    take_back_unfinished(locations);
    TRY(files::check_library_folder(root));                   // a link there would register, and then never resolve
    if (files::make_folders(root)) return fail(no_folder);
    auto registered = register_library(locations, std::move(next), root);
    if (!registered) (void)files::remove(root);               // if it is empty
    return registered;
}

Result<> set_default_location(Locations& locations, const std::string& id) {
    // Comes first, so that an unknown or absent library does not become the default.
    TRY(resolve_location(locations, id));
    Document next = *TRY(document(locations));
    next.default_location = id;
    return save(locations, std::move(next));
}

}
