#pragma once
#include "core/core.h"
#include "mods/reviewed.h"

namespace mods {

using files::Path;

// A game that the launcher installed from its verified release, as it was at one moment.
struct VerifiedInstall {
    Path mods;                                                // where the game looks for them
    Path executable;
    std::string version, executable_sha256;
    bool operator==(const VerifiedInstall&) const = default;
};
// With `create` the mods folder exists afterwards.
Result<VerifiedInstall> find_managed_install(const Core& core, std::string_view game, bool create = false);
// The same before a change: refuses while somebody is busy with the game.
Result<VerifiedInstall> verify_managed_install(const Core& core, std::string_view game, bool create = false);

Result<> ensure_new_enough(const VerifiedInstall& install, const Package& package);
Result<> ensure_new_enough(const VerifiedInstall& install, const Policy& policy);

// Asked right before files of a native mod change: whether the game is what it was and, unless the mod leaves, new
// enough. Reads its program, unless somebody did so since its last change: who holds the library should have done that
// before.
enum class NativeStep : std::uint8_t { install, restore, remove };
Result<> check_native_change_gate(const Core& core, const VerifiedInstall& earlier, const Policy& policy,
                                  NativeStep step);

}
