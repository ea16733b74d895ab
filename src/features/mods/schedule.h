#pragma once
#include "mods/change.h"

// How the player's mods stay current without him.
namespace mods {

// Asked before the game is played: "Go back" may just have brought a copy with mods that the player had left, and they
// go before it starts. Nobody is asked anything, and nobody waits for a download.
void take_out_left_mods(Store& store, net::Client& client, ChangeLock& lock, const std::string& game);

// Where the player has another copy of a game than before, takes out the mods that he had left, and brings back those
// that he keeps. Then gets the mod whose last check is the oldest and more than an hour ago, if there is one. How it
// went stands in the registry, which is all that is read while nothing is due.
void update_due_mods(Store& store, net::Client& client, ChangeLock& lock, std::stop_token stop);

}
