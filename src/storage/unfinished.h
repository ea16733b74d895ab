#pragma once
#include "core/core.h"
#include "files/owned_file.h"
#include "library/records.h"
#include "store/document.h"
#include <map>

// What a killed program would leave on the disks. Whoever makes something that does not count yet, or is about to leave
// something behind, lists it in `unfinished-v1.json` before anything happens to it. It is finished by the same rules at
// the end of the work and, when that never comes, beside the next start.
namespace storage {

using files::Path;

struct Leftover {
    enum class Kind : std::uint8_t {
        scratch,                                              // a file or folder whose name is its own: it goes
        version,                                              // a whole copy of a game: goes unless the library has it
        original,                                             // one that the library gives up: the player's files stay
    };
    Kind kind = Kind::scratch;
    std::vector<files::OwnedFile> files = {};                 // of an original: what its package brought
    std::uint64_t listed_at = 0;                              // Unix ms
    static const json::Record table;
};
using Leftovers = std::map<std::string, Leftover>;            // by path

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

// What must not stay when the next version's activation is broken off: its folder until the library has it, and what
// the package brought of those that the library forgets for it.
Leftovers folders_of_activation(const library::Entry* entry, const library::InstalledVersion& next);

// Things that are listed while this lives. When it ends, nobody on its thread may hold the library lock.
class Unfinished {
public:
    // What is not finished when `stop` is asked for waits for the next start.
    static Result<Unfinished> list(Store& store, Leftovers items, std::stop_token stop = {});
    Unfinished(Unfinished&& other) noexcept
        : store(other.store), items(std::exchange(other.items, {})), stop(std::move(other.stop)) {}
    Unfinished& operator=(Unfinished&&) = delete;
    ~Unfinished() { finish(); }
    void finish();                                            // at once, rather than at the end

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
    // For a file, which the caller makes there. Its name is the prefix and six random characters.
    static Result<Scratch> reserve(Store& store, const Path& parent, std::string_view prefix);
    // A new folder. The parent is made where it is missing.
    static Result<Scratch> make(Store& store, const Path& parent, std::string_view prefix);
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
