#pragma once
#include <cstdint>
#include <string>

namespace json { struct Record; }

namespace files {

// A file that an installation brought along and may check, replace and remove again.
struct OwnedFile {
    std::string path;                                         // below the installation, "/" between folders
    std::string sha256;
    std::uint64_t bytes = 0;
    bool operator==(const OwnedFile&) const = default;
    static const json::Record table;
};

}
