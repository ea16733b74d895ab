#pragma once
#include "files/files.h"
#include <vector>

namespace files {

struct InstalledFile {
    std::string path;                                         // below the installation, "/" between folders
    std::uint64_t bytes = 0;
    std::filesystem::file_time_type modified;
    bool operator==(const InstalledFile&) const = default;
};

// Everything that lies in an installation's folder, except the launcher's own files there. Sorted folder by folder.
struct InstalledListing {
    std::vector<std::string> folders;                         // the first is the installation itself, ""
    std::vector<InstalledFile> files;
    bool operator==(const InstalledListing&) const = default;
};

// Refuses what could not be copied, moved or backed up safely, such as links. Asks before each folder.
Result<InstalledListing> scan_installed_files(const Path& root, const GoOn& go_on = always);

}
