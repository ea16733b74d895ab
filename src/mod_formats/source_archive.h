#pragma once
#include "base/result.h"
#include "json/table.h"
#include <string>
#include <vector>

// Mods that come as one file, the payload, in an archive of the mod host. Only what was reviewed gets through.
namespace mod_formats {

struct ProviderDependency {
    std::string id;                                           // of another reviewed mod
    std::string minimum_version;
    bool operator==(const ProviderDependency&) const = default;
    static const json::Record table;
};

// The archive and the payload that were reviewed.
struct Package {
    std::string kind;                                         // which adapter it is for
    std::string minimum_game_version;
    std::string archive_url;
    std::uint64_t archive_bytes = 0;
    std::string archive_sha256;
    std::string payload_path;                                 // inside the archive
    std::uint64_t payload_bytes = 0;
    std::string payload_sha256;
    std::string nrm_id;                                       // as the payload calls itself
    std::string version;
    std::vector<std::string> dependencies;                    // as the payload declares them
    std::vector<ProviderDependency> provider_dependencies;    // what has to be installed with it
    static const json::Record table;
};

// Answers the payload. `mod_game_id` is what mods for its game say that they are for.
Result<std::string> verify_mod_download(const Package& package, std::string_view archive, std::string_view mod_game_id);

}
