#pragma once
#include "files/files.h"
#include <vector>

namespace files {

struct InstalledFile {
    std::string path;                                         // below the installation, "/" between folders
    std::uint64_t bytes = 0;
    std::filesystem::file_time_type modified;
    bool operator==(const InstalledFile&) const = default;
    bool operator<(const InstalledFile& other) const;         // folder by folder: "a/b" comes before "a-b"
};

// What lies in an installation's folder, sorted folder by folder.
struct InstalledListing {
    std::vector<std::string> folders;                         // the first is the installation itself, ""
    std::vector<InstalledFile> files;
    std::vector<std::string> others;                          // links, devices and what cannot be read
    bool operator==(const InstalledListing&) const = default;
};

// Which names count.
enum class Names : std::uint8_t {
    windows,                                                  // as Windows allows them, but for the launcher's own files
    any,
};

// Refuses what could not be copied, moved or backed up safely, other names and `others` too. With any name allowed it
// refuses nothing: whoever asks decides about the others. Asks before each folder.
Result<InstalledListing> scan_installed_files(const Path& root, const GoOn& go_on = always,
                                              Names names = Names::windows);

}
