#pragma once
#include "files/files.h"
#include "media/cache_index.h"
#include <future>

namespace media {

// What is written beside a file until it takes its place. Unless it does, it goes: the disk may be full.
struct Draft {
    explicit Draft(files::Path place);
    ~Draft() { if (!is_wanted) (void)files::remove(path); }
    Draft(const Draft&) = delete;
    Result<> open();                                          // written over, if it is there

    const files::Path place, path;
    files::File file;
    bool is_wanted = false;
    std::future<bool> is_flushed;                             // of a section, which another thread writes
};

// The index of the cache, in two files. A long copy writes it often: it is written over the one before the last, and the
// two change their names. So the disk has no room to find and free each time, and the long texts of the pages, which
// both begin with, are written only when one has changed.
//
// No folder is flushed: should a power cut bring back the old state, what is missing is fetched again. It may also bring
// back the old names while one of the two is written over: then the other is whole. Other changes begin a new file, for
// half of a new page in an old index could still be read, and cost the films that the page shows.
class IndexFiles {
public:
    explicit IndexFiles(const files::Path& folder);
    Index read() const;                                       // the latest that is whole
    // A new section is in its place before the index that names it.
    Result<> write(const Index& next, Draft* section = nullptr);

private:
    files::Path latest;
    std::vector<std::string> heads_in_latest, heads_in_draft; // of the pages in the one and the other
};

}
