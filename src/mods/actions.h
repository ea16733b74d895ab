#pragma once
#include "base/guarded.h"
#include "mods/install.h"
#include "mods/standing.h"
#include <atomic>
#include <variant>

// What the player does with reviewed mods, and how they stay current without him.
namespace mods {

// One change of mods at a time, downloads included. What the schedule does makes way for the player.
struct ChangeLock {
    static constexpr char busy[] = "Another mod change is in progress. Retry shortly.";
    Guarded<std::monostate> player{Rank::feature, busy};      // only tried: of two changes of his the second is refused
    Guarded<Looks> change{Rank::feature, busy};               // held by whoever makes one; what the schedule last saw
    std::atomic<bool> is_wanted = false;                      // by the player
};
// Waits for the schedule at most.
Result<Guarded<Looks>::Locked> take_turn(ChangeLock& lock);

// The action is "subscribe", "update", "repair", "rollback" or "unsubscribe".
Result<> run_source_mod_action(ModChange& change, const Mod& mod, std::string_view action);

// Asked before the game is played: "Go back" may just have brought a copy with mods that the player had left, and they
// go before it starts. Nobody is asked anything, and nobody waits for a download.
void take_out_left_mods(Store& store, net::Client& client, ChangeLock& lock, const std::string& game);

// Where the player has another copy of a game than before, takes out the mods that he had left, and brings back those
// that he keeps. Then gets the mod whose last check is the oldest and more than an hour ago, if there is one. How it
// went stands in the registry, which is all that is read while nothing is due.
void update_due_mods(Store& store, net::Client& client, ChangeLock& lock, std::stop_token stop);

}
