#pragma once
#include "workshop/requirements.h"

namespace workshop {

// What the review of a published pack recorded, so that it can be checked before it is downloaded.
struct ReviewedRequirements {
    struct Dependency {
        std::string mod_id;
        std::optional<std::string> minimum_version;
        static const json::Record table;
    };
    std::string mod_id, mod_version, minimum_game_version;
    std::vector<Dependency> required, optional;
    static const json::Record table;
};
std::optional<CheckedManifest> manifest_from_requirements(const ReviewedRequirements& reviewed);

}
