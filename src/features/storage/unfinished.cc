/*
 * Keeps a list on disk of what has to be cleared when work is broken off. An `Unfinished` enters
 * its items before the caller acts; when it ends, it clears them and strikes off what
 * `clear_leftovers` returns, unless `keep` took them out before. What the list held when it was
 * loaded stands apart in `earlier`, for `finish_leftovers`. The list has a lock of its own, which
 * is let go before anything is cleared.
 */
#include "storage/unfinished.h"
#include "base/clock.h"
#include "base/digest.h"
#include "library/installation.h"
#include "storage/clearing.h"
#include "storage/state.h"
#include "store/state_files.h"

namespace storage {

constinit const json::Record Leftover::table = {"Leftover", json::lenient, {
    json::required("kind", &Leftover::kind),
    json::defaulted("files", &Leftover::files).unless_empty(),
    json::defaulted("program", &Leftover::program).unless_empty(),
    json::defaulted("restoredAt", &Leftover::restored_at).unless_empty(),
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

// Holds the library lock just long enough to copy the pointer, so the caller must not hold it
// already. Null means that there is no list or that the lock was refused.
std::shared_ptr<Guarded<LeftoverList>> list_of(Store& store) {
    auto core = store.lock();
    return core ? (*core)->storage->leftovers : nullptr;
}

// When the list cannot be locked or written, the entries stay listed and a later start finds them
// again.
void strike_off(const std::shared_ptr<Guarded<LeftoverList>>& list, const Leftovers& items) {
    if (!list || items.empty()) return;
    if (auto listed = list->lock())
        (void)(*listed)->stored.change([&](LeftoverDocument& next) {
            for (auto& [path, item] : items) next.items.erase(path);
        });
}

}

Leftover given_up(library::InstalledVersion version) {
    return {.kind = Kind::original,
            .files = std::move(version.files),
            .program = program_in(version),
            .restored_at = version.restored_at};
}

std::shared_ptr<Guarded<LeftoverList>> load_leftovers(const Path& data_folder) {
    const auto& [name, limit] = store::unfinished_file;
    const Path file = data_folder / name;
    auto document = store::load_or_begin_anew<LeftoverDocument>(file, limit, validate);
    if (!document) return nullptr;
    // Copied before the document is moved away. From here on the two differ: new work enters
    // `stored` alone.
    Leftovers earlier = document->items;
    store::Document<LeftoverDocument> stored(file, limit, validate, std::move(*document));
    return std::make_shared<Guarded<LeftoverList>>(Rank::leaf, "Library busy.",
                                                   LeftoverList{std::move(stored), std::move(earlier)});
}

// The paths are the keys, so each map is built anew. Both maps have to follow: `finish_leftovers`
// clears by the paths in `earlier` and strikes the same paths off `stored`.
void follow_moved_folder(const std::shared_ptr<Guarded<LeftoverList>>& list, const files::RelocatedRoots& moved) {
    const auto follow = [&](Leftovers& items) {
        Leftovers present;
        for (auto& [path, item] : items) present[files::rebase_relocated_path(moved, path)] = std::move(item);
        items = std::move(present);
    };
    if (!list || moved.empty()) return;
    auto listed = list->lock();
    if (!listed) return;
    (void)(*listed)->stored.change([&](LeftoverDocument& next) { follow(next.items); });
    follow((*listed)->earlier);
}

bool is_unfinished_version(Store& store, const Path& folder) {
    const auto list = list_of(store);
    if (!list) return false;
    const auto listed = list->lock();
    if (!listed) return false;
    const Leftovers& items = (*listed)->stored->items;
    const auto found = items.find(folder);
    return found != items.end() && found->second.kind == Kind::version;
}

bool has_leftovers(const Core& core, const Path& folder) {
    const auto& list = core.storage->leftovers;
    if (!list) return false;
    const auto listed = list->lock();
    // A list that exists but cannot be locked counts as a yes here, while `is_unfinished_version`
    // says no.
    if (!listed) return true;
    const Leftovers& items = (*listed)->stored->items;
    // The empty part adds a separator. For `/lib/chess` the search starts at `/lib/chess/`, behind
    // the folder itself and behind `/lib/chess-2`, as `-` sorts before `/`. If anything inside is
    // listed, it comes first.
    const auto first = items.lower_bound(folder / "");
    return first != items.end() && files::path_inside(folder, first->first);
}

Leftovers folders_of_activation(const library::Entry* entry, const library::UninstalledGame* uninstalled,
                                const library::InstalledVersion& next) {
    // Entered first on purpose: when a version that is given up below has the same root, its entry
    // replaces this one, and the folder counts as an original whose player's files stay.
    Leftovers folders = {{next.root, {Kind::version}}};
    if (entry)
        for (auto& forgotten : library::versions_to_forget(*entry, next)) folders[forgotten.root] = given_up(forgotten);
    if (uninstalled)
        for (auto* old : library::recorded_versions(*uninstalled)) folders[old->root] = given_up(*old);
    return folders;
}

Result<Unfinished> Unfinished::list(Store& store, Leftovers items, std::stop_token stop) {
    for (auto& [path, item] : items) item.listed_at = now_unix_ms();
    // Without a list the work goes on, and its items are still cleared at the end. A list that is
    // there but refuses the lock or the write fails the call.
    if (const auto list = list_of(store)) {
        auto listed = TRY(list->lock());
        TRY(listed->stored.change([&](LeftoverDocument& next) {
            // A version that is forgotten may still be listed from when it came.
            for (auto& [path, item] : items) next.items.insert_or_assign(path, item);
        }));
    }
    return Unfinished(store, std::move(items), std::move(stop));
}

Result<Unfinished> Unfinished::list_file(Store& store, const Path& path) {
    const Leftovers item = {{path, {}}};
    auto listed = list(store, item);
    // Only a failed write is forgiven. The value returned then still clears the path when it ends,
    // though the list does not name it.
    if (listed || listed.error().code != store::not_written) return listed;
    return Unfinished(store, item, {});
}

// Extracted items are out of reach of `finish`, so these folders survive the destructor. Versions
// that were not among the items change nothing. The caller holds the library lock, hence the list
// comes from `core` and not from `list_of`.
void Unfinished::keep(Core& core, const std::vector<Path>& versions) {
    Leftovers kept;
    for (const Path& version : versions) kept.insert(items.extract(version));
    strike_off(core.storage->leftovers, kept);
}

// A second call, the destructor after an early finish and a value that was moved from find no
// items and do nothing. What could not be cleared stays listed.
void Unfinished::finish(const files::HashFile& hash) {
    if (!items.empty()) strike_off(list_of(*store), clear_leftovers(*store, items, files::until(stop), hash));
    items.clear();
}

// Gives a name such as `stage-3fa91c` that is not taken at this moment. Nothing is created, so the
// name is not held.
static Path free_place(const Path& parent, ScratchName name) {
    Path path;
    do path = parent / (std::string(name.text) + random_hex_token().substr(0, 6));
    while (files::kind_of(path) != files::Kind::missing);
    return path;
}

Result<Scratch> Scratch::reserve(Store& store, const Path& parent, ScratchName name) {
    Path path = free_place(parent, name);
    Unfinished listed = TRY(Unfinished::list_file(store, path));
    return Scratch(std::move(path), std::move(listed));
}

Result<Scratch> Scratch::make(Store& store, const Path& parent, ScratchName name) {
    Path path = free_place(parent, name);
    Unfinished listed = TRY(Unfinished::list(store, {{path, {}}}));
    // Listed before it is made: a kill in between leaves an entry without a folder, never a folder
    // without an entry. On failure `listed` goes out of scope and clears what was begun.
    if (files::make_folders(path)) return fail("Could not create a folder for unfinished work.");
    return Scratch(std::move(path), std::move(listed));
}

void finish_leftovers(Store& store, std::stop_token stop) {
    const auto list = list_of(store);
    if (!list) return;
    auto listed = list->lock();
    if (!listed) return;
    // Taken out, so that a second call finds nothing to do.
    const Leftovers items = std::exchange((*listed)->earlier, {});
    // `strike_off` locks the list again, so this lock has to go first.
    listed->release();
    strike_off(list, clear_leftovers(store, items, files::until(stop)));
}

}
