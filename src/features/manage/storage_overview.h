#pragma once
#include "files/files.h"
#include "json/table.h"
#include <vector>

struct Core;

namespace manage {

struct LibraryView {
    std::string id;
    files::Path path;
    bool available = false;
    std::optional<std::uint64_t> free_bytes, total_bytes;     // of its disk
    std::uint64_t recorded_bytes = 0;                         // what was installed there took
    static const json::Record table;
};

struct Overview {
    std::string default_location;
    std::vector<LibraryView> locations;                       // the main library comes first
    std::uint64_t download_cache_bytes = 0;
    std::uint64_t clearable_cache_bytes = 0; // of finished downloads, and a package that is kept for updates
    std::uint64_t finished_downloads = 0;
    static const json::Record table;
};

Result<std::vector<LibraryView>> library_views(const Core& core);
Result<Overview> storage_overview(const Core& core);

}
