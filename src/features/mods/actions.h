#pragma once
#include "mods/change.h"

namespace mods {

// What the player does with a reviewed mod.
enum class Action : std::uint8_t { subscribe, update, repair, rollback, unsubscribe };
Result<> run_source_mod_action(ModChange& change, const Mod& mod, Action action);

}

template <> inline constexpr json::Spelling json::names<mods::Action>[] = {
    "subscribe", "update", "repair", "rollback", "unsubscribe"};
