#pragma once
#include "catalogue/records.h"
#include "files/files.h"
#include <future>
#include <memory>

// The newest release that the launcher knows of each game.
namespace catalogue {

struct ReleaseCache {
    using Known = std::shared_ptr<const Releases>;            // never changed, only replaced

    files::Path file;
    std::shared_future<Known> known;                          // the start goes on while they are read

    const Known& releases() const { return known.get(); }
    const ReleaseInfo* find(std::string_view game) const;
};

// Reads the documents that start-up needs, side by side. Others are read when they are first asked for.
void read_documents();

// What was stored, with the releases that were reviewed for this build where it knows better. A file that cannot be
// read counts as empty.
ReleaseCache load_release_cache(files::Path file);

// Whether it was checked in the last five minutes.
bool is_fresh(const ReleaseInfo& release);

// Stores a release that was just fetched. One without any file that can be installed never takes the place of one with.
Result<> record_release(ReleaseCache& cache, ReleaseInfo release);

}
