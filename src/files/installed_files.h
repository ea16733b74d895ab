#pragma once
#include "files/files.h"
#include <stop_token>
#include <vector>

namespace files {

struct InstalledFile {
    std::string path;                                         // below the installation, "/" between folders
    std::uint64_t bytes = 0;
    std::uint64_t modified = 0;                               // in 100 ns since 1601
    bool operator==(const InstalledFile&) const = default;
};

// Everything that lies in an installation's folder, except the launcher's own files there. Sorted folder by folder.
struct InstalledListing {
    std::vector<std::string> folders;                         // the first is the installation itself, ""
    std::vector<InstalledFile> files;
};

// Refuses what could not be copied, moved or backed up safely, such as links. `cancel` counts before each folder.
Result<InstalledListing> scan_installed_files(const Path& root, std::stop_token cancel = {});

}
