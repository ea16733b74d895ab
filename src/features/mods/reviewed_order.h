#pragma once
#include "base/result.h"
#include <span>
#include <vector>

namespace mods {

// A reviewed package, as far as others may need it.
struct ReviewedPackage {
    struct Provider { std::string id, least_version; };
    struct Identity {
        std::string mod_id, version;
        std::vector<std::string> dependencies;                // ids of mods, some with ":" and the oldest version
        std::vector<Provider> providers;                      // ids in the catalogue
    };
    std::string id, game;                                     // in the catalogue
    Result<Identity> identity;                                // or why it cannot be installed
};

// The ids of the package and of all that it needs, each after what it needs itself.
Result<std::vector<std::string>> reviewed_install_order(std::string_view id, std::span<const ReviewedPackage> packages);

}
