#pragma once
#include "core/core.h"
#include "workshop/subscriptions.h"

// The one game whose packs the Workshop serves, as it is installed.
namespace workshop {

inline constexpr std::string_view game_id = "zelda64";

// Taken under the library lock. Work that goes on without it compares a fresh one before it changes files.
struct WorkshopGame {
    struct Release { std::string version, sha256; bool operator==(const Release&) const = default; };
    Path executable;
    std::optional<Path> install_root;
    Path mods;                                                // where the game looks for them
    std::optional<Release> release;                           // that was installed; none: the player's own copy
};
bool same_installation(const WorkshopGame& a, const WorkshopGame& b);

// With `create` the mods folder exists afterwards.
Result<WorkshopGame> find_workshop_game(const Core& core, bool create = false);
// The same before a change: refuses while somebody is busy with the game.
Result<WorkshopGame> resolve_workshop_game(const Core& core, bool create = false);
// What subscriptions are opened with.
Result<Folders> folders_of(Store& store);
// Those of the versions that "Go back" can bring.
Result<std::vector<Path>> retained_mods_folders(Store& store);

// The installed version, when the program still is the one that came with it. Reads the program.
std::optional<std::string> verified_game_version(const WorkshopGame& game);

}
