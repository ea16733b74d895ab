#pragma once
#include "base/guarded.h"
#include "catalogue/records.h"
#include "catalogue/release_feed.h"
#include "files/files.h"
#include "net/client.h"
#include <future>
#include <memory>
#include <mutex>

// The newest release that the launcher knows of each game.
namespace catalogue {

using KnownRelease = std::shared_ptr<const ReleaseInfo>;      // never changed, only replaced

// Any thread may ask it at any time. Nobody waits for its file but those who record releases.
class ReleaseCache {
public:
    // Begins to read what was stored, together with the releases that were reviewed for this build where it knows
    // better. A file that cannot be read counts as empty.
    explicit ReleaseCache(files::Path file);

    std::shared_ptr<const Releases> releases() const;
    KnownRelease find(std::string_view game) const;           // or nothing

    // Stores a release that was just fetched, and answers what is known of the game now: one without any package never
    // takes the place of one with. Writes the file, so the library must not be held meanwhile; that a release was looked
    // up once more and is the same reaches the file once a day.
    Result<KnownRelease> record(ReleaseInfo release);

private:
    struct File {
        files::Path path;
        // When it has that a game was looked up, where a later look is known here alone.
        std::map<std::string, std::uint64_t> older_dates = {};
    };
    Guarded<File> file;                                       // whoever holds it writes
    std::shared_future<std::shared_ptr<const Releases>> stored;          // the start goes on while they are read
    mutable std::mutex moment;                                // guards the pointer only
    std::shared_ptr<const Releases> newer;                    // once something was recorded
};

// Reads the documents that start-up needs, side by side. Others are read when they are first asked for.
void read_documents();

// Asks for the game's newest release. Where there is none, or it holds no package, and no other is known, the release
// that was reviewed for this build takes its place. Blocks, and stores nothing.
Result<ReleaseInfo> look_up_release(const ReleaseCache& cache, net::Client& client, std::string_view game,
                                    Deadline end = Deadline::max());

// Whether it was checked in the last five minutes.
bool is_fresh(const ReleaseInfo& release);

}
