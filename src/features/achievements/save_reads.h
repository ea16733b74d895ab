#pragma once
#include "files/files.h"
#include "save_formats/adapters.h"
#include <map>

// Reads saves while games go on writing them. A save that did not change is not opened again.
namespace achievements {

struct FileState {
    std::uint64_t size = 0;
    std::int64_t modified = 0;                                // nanoseconds since 1970
    bool operator==(const FileState&) const = default;
};

struct SaveRead {
    std::string adapter;                                      // that read it
    FileState state;
    std::string sha256;
    Result<save_formats::Readings> readings;
};
using SaveReads = std::map<files::Path, SaveRead>;

// What the save tells, or why it tells nothing. `reads` has what was read before, and takes what is read now.
Result<const SaveRead*> read_found_save(const files::Path& path, const std::string& adapter, SaveReads& reads);

}
