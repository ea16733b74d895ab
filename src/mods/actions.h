#pragma once
#include "base/guarded.h"
#include "mods/install.h"
#include <variant>

// What the player does with reviewed mods, and how they stay current without him.
namespace mods {

// One change of mods at a time: it is only tried, and held all along, downloads included.
using ChangeLock = Guarded<std::monostate>;

// The action is "subscribe", "update", "repair", "rollback" or "unsubscribe".
Result<> run_source_mod_action(ModChange& change, const Mod& mod, std::string_view action);

// Gets the subscribed mod whose last check is the oldest and more than an hour ago, if there is one and downloads may
// run. How it went stands in the registry.
void update_due_mod(Store& store, net::Client& client, ChangeLock& lock, std::stop_token stop);

}
