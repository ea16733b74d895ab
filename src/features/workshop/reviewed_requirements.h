#pragma once
#include "core/core.h"
#include "workshop/requirements.h"

namespace net { class Client; }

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

// Whether exactly that archive would fit the game and its mods as they are now.
Result<> check_workshop_requirements(Store& store, net::Client& client, std::string listing_id,
                                     std::string publication_id, std::string archive_sha256);

}
