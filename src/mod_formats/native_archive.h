#pragma once
#include "base/result.h"
#include "json/table.h"
#include <string>
#include <vector>

// Mods that bring a library of native code beside the payload. Only the one archive that was reviewed gets through.
namespace mod_formats {

// A file of the archive.
struct Member {
    std::string path;
    std::uint64_t bytes = 0;
    std::string sha256;
    static const json::Record table;
};

// The terms under which such a mod may be installed.
struct Policy {
    std::string id;                                           // of the mod
    std::string provider_package;                             // its name on the mod host
    std::string game_id;
    std::string game_code;                                    // the game as the mod names it
    std::string nrm_id;                                       // the mod as it names itself
    std::string version;
    std::string minimum_game_version, minimum_client_version;
    std::string host;                                         // the platform that the library is for
    std::uint32_t native_api_version = 0;
    std::string module;                                       // the library's name
    std::vector<std::string> exports;                         // its functions
    std::string archive_url;
    std::uint64_t archive_bytes = 0;
    std::string archive_sha256;
    Member payload, library;
    std::vector<std::string> allowed_members;                 // the only files that the archive may have
    bool enabled = false;
    bool native_qualified = false;                            // the library passed its review
    static const json::Record table;
};

struct ReviewedBundle { std::string payload, library; };
Result<ReviewedBundle> verify_native_archive(const Policy& policy, std::string_view archive);

}
