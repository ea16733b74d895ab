#pragma once
#include "mod_formats/source_archive.h"
#include <optional>

namespace mods {

using mod_formats::Package;

// A mod that was reviewed, or one that the update service offers in its place.
struct Mod {
    std::string id;                                           // by which subscriptions know it
    std::string game_id;
    std::string version;
    std::optional<Package> managed;                           // what the launcher installs
    std::optional<std::string> managed_native;                // the policy by which it installs the mod instead
    std::optional<std::string> minimum_client_version;        // of this launcher
    static const json::Record table;
};

}
