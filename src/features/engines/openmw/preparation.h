#pragma once
#include "engines/openmw/records.h"

namespace engines::openmw {

// Takes a ZIP or 7z archive apart, into a pending import, and answers what there is to choose from. Whatever fails,
// nothing of it stays.
struct ImportTarget {
    std::string profile_id;
    std::optional<std::string> mod_id;                        // that the import replaces or repairs
    std::uint64_t revision;                                   // of the registry
    std::string package = {};                                 // digest of the files that the mod has now
};
Result<Plan> prepare_pending_import(const Path& storage, const Path& archive, const ImportTarget& target,
                                    const files::GoOn& go_on = files::always);

}
