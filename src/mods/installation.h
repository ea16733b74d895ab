#pragma once
#include "core/core.h"
#include "mod_formats/native_archive.h"

namespace mods {

using files::Path;

// A game that the launcher installed from its verified release, as it was at one moment.
struct VerifiedInstall {
    Path mods;                                                // where the game looks for them
    Path executable;
    std::string version, executable_sha256;
    bool operator==(const VerifiedInstall&) const = default;
};
// Refuses while somebody is busy with the game. With `create` the mods folder exists afterwards.
Result<VerifiedInstall> verify_managed_install(const Core& core, std::string_view game, bool create = false);

// Asked right before files of a native mod change: whether the game is what it was, and new enough. Reads its program,
// unless somebody did so since its last change: who holds the library should have done that before.
Result<> check_native_change_gate(const Core& core, const VerifiedInstall& earlier, const mod_formats::Policy& policy);

}
