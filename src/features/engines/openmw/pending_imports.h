#pragma once
#include "engines/openmw/records.h"

// Archives that were taken apart and wait for the player's choice. Each has a folder of its own below "imports" in the
// mod storage folder, named by a token: `plan.json`, written last, and the archive's members in "files".
namespace engines::openmw {

struct PendingImport {
    std::string token;
    std::optional<Plan> plan;                                 // none when it was cut short; it can only be removed
    std::uint64_t revision = 0;                               // of the registry: it can be finished only in this one
    static const json::Record table;
};
std::vector<PendingImport> list_pending_imports(const Path& storage);

Result<Path> pending_import_folder(const Path& storage, std::string_view token);      // which may lack
Result<> remove_pending_import(const Path& storage, std::string_view token);

inline constexpr std::size_t most_pending_imports = 4;

}
