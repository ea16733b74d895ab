#pragma once
#include "files/look.h"
#include "mods/installation.h"
#include "mods/reviewed.h"
#include "mods/subscriptions.h"

// The player's mods as the games have them now. An update, "Go back" or a new install may bring a copy of the game with
// other mods than the launcher last saw there.
namespace mods {

// The registry, with the versions that are in the games. A subscribed mod that is not as it was there is due at once.
Result<Registry> load_present_registry(Store& store, const Reviewed& reviewed, const Subscriptions& subscriptions);

// The same as long as nobody touched the player's mods and the games have the copies that they had. Reads no file.
using Looks = std::vector<std::optional<files::Look>>;
Looks look_at_mods(Store& store, const Reviewed& reviewed, const Registry& registry);

// Such a mod came back with an earlier copy of the game, after the player had left it.
bool is_left_over(const Subscription& entry);

// Whether the game, as it is installed, is one for which the mod was made.
Result<> ensure_game_fits(const Reviewed& reviewed, const VerifiedInstall& install, const Mod& mod);

}
