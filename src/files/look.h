#pragma once
#include "files/files.h"
#include <compare>

namespace files {

// What tells a file's content from every other that any file has had. A change always shows in the last time, unless it
// came within the same tick of the clock. So does a new name.
struct Look {
    std::uint64_t disk, number, size;
    std::int64_t written, changed;                            // in ns since 1970
    auto operator<=>(const Look&) const = default;
};

std::optional<Look> look_of(const Path& path);                // reads through links
std::optional<Look> look_of(const File& file);
std::optional<std::uint64_t> written_at(const Path& path);    // Unix ms

}
