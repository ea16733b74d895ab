#pragma once
#include "core/core.h"
#include "files/guards.h"
#include "files/owned_file.h"
#include "library/records.h"
#include "store/document.h"
#include <algorithm>
#include <map>

// What a killed program would leave on the disks. Whoever makes something that does not count yet, or is about to leave
// something behind, lists it in `unfinished-v1.json` before anything happens to it. It is finished by the same rules at
// the end of the work and, when that never comes, beside the next start.
namespace storage {

using files::Path;

// What the names of unfinished things begin with; random characters follow. Nothing else is cleared, for the list may
// have been written by anybody.
inline constexpr std::string_view scratch_names[] = {
    "stage-", "stage-testing-", "tolvu-move-", "tolvu-backup-", "tolvu-restore-", "tolvu-portable-",
    "tolvu-portable-restore-", "openttd-delta-", "experimental-pack-", ".tolvu-initial-", ".tolvu-export-",
    ".tmp"};
// One of them. Others do not compile.
struct ScratchName {
    consteval ScratchName(const char* text) : text(text) {
        if (std::ranges::find(scratch_names, this->text) == std::end(scratch_names)) throw "It must stand in the list.";
    }
    std::string_view text;
};
// The same for an add-on on its way out of a game.
inline constexpr std::string_view removed_addon_name = "removed-openmsx-";

struct Leftover {
    enum class Kind : std::uint8_t {
        scratch,                                              // a file or folder whose name is its own: it goes
        version,                                              // a whole copy of a game: goes unless somebody needs it
        original,                                             // one that the library gives up: the player's files stay
    };
    Kind kind = Kind::scratch;
    std::vector<files::OwnedFile> files = {};                 // of an original: what its package brought
    Path program = {};                                        // of an original, below its folder, where that is known
    std::uint64_t restored_at = 0;                            // of an original: see `InstalledVersion`
    std::uint64_t listed_at = 0;                              // Unix ms
    static const json::Record table;
};
using Leftovers = std::map<std::string, Leftover>;            // by path
Leftover given_up(library::InstalledVersion version);         // an original

struct LeftoverDocument {
    std::uint32_t version = 1;
    Leftovers items;
    static const json::Record table;
};
struct LeftoverList {
    store::Document<LeftoverDocument> stored;
    Leftovers earlier;                                        // from before this start
};
// A damaged list is set aside, and what it named stays; a new one begins. One that is out of reach stays as it is:
// nothing is cleared then, and the work goes on without it.
std::shared_ptr<Guarded<LeftoverList>> load_leftovers(const Path& data_folder);

// These folders lie elsewhere now, and what is listed in them too.
void follow_moved_folder(const std::shared_ptr<Guarded<LeftoverList>>& list, const files::RelocatedRoots& moved);

// Whether it is a whole copy of a game that never came to count. It goes sooner or later.
bool is_unfinished_version(Store& store, const Path& folder);

// Whether something in the folder still has to go, if only once its game names it no more.
bool has_leftovers(const Core& core, const Path& folder);

// What must not stay when the next version's activation is broken off: its folder until the library has it, and what
// the package brought of those that the library forgets for it. Of a game that comes back, also what is in it again.
Leftovers folders_of_activation(const library::Entry* entry, const library::UninstalledGame* uninstalled,
                                const library::InstalledVersion& next);

// Things that are listed while this lives. When it ends, nobody on its thread may hold the library lock.
class Unfinished {
public:
    // What is not finished when `stop` is asked for waits for the next start.
    static Result<Unfinished> list(Store& store, Leftovers items, std::stop_token stop = {});
    Unfinished(Unfinished&& other) noexcept
        : store(other.store), items(std::exchange(other.items, {})), stop(std::move(other.stop)) {}
    Unfinished& operator=(Unfinished&&) = delete;
    ~Unfinished() { finish(); }
    // A file that needs no record of the launcher to count, such as an export. When the launcher's own disk is full it
    // may be on its way out of there, so it is made all the same: only a kill would leave it.
    static Result<Unfinished> list_file(Store& store, const Path& path);
    // The library has these versions now: they are no leftovers any more, whatever the player does with the game next.
    void keep(Core& core, const std::vector<Path>& versions);
    // At once, rather than at the end. `hash` may know what files hold that were read already.
    void finish(const files::HashFile& hash = files::sha256_file);

private:
    Unfinished(Store& store, Leftovers items, std::stop_token stop)
        : store(&store), items(std::move(items)), stop(std::move(stop)) {}
    Store* store;
    Leftovers items;
    std::stop_token stop;
};

// A place for what is not finished, free again when the value goes.
class Scratch {
public:
    // For a file, which the caller makes there, as `list_file` tells. Its name ends in six random characters.
    static Result<Scratch> reserve(Store& store, const Path& parent, ScratchName name);
    // A new folder, for what is to come to count: refused at once where the launcher could not write that down. The
    // parent is made where it is missing.
    static Result<Scratch> make(Store& store, const Path& parent, ScratchName name);
    const Path path;

private:
    Scratch(Path path, Unfinished listed) : path(std::move(path)), listed(std::move(listed)) {}
    Unfinished listed;
};

// What an earlier run of the program left. Disks that are away, and games that still run, wait for another start.
void finish_leftovers(Store& store, std::stop_token stop = {});

}

template <>
inline constexpr json::Spelling json::names<storage::Leftover::Kind>[] = {"scratch", "version", "original"};
