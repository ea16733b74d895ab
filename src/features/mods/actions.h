#pragma once
#include "mods/change.h"

namespace mods {

// What the player does with a reviewed mod: "subscribe", "update", "repair", "rollback" or "unsubscribe".
Result<> run_source_mod_action(ModChange& change, const Mod& mod, std::string_view action);

}
