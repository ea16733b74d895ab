#pragma once
#include "mod_folder/pack_slot.h"
#include "storage/busy.h"

namespace workshop {

// Keeps the game from being started or changed until the answer is destroyed. The library is not locked meanwhile, but
// while `check` is asked whether the game may be held: without one, unless somebody is busy with it.
using GameCheck = std::function<Result<>(const Core&)>;
Result<std::unique_ptr<storage::BusyGame>> hold_game(Store& store, std::string_view game,
                                                     const GameCheck& check = {});

// A moment in which a pack comes or leaves. It has the pack, the folder of all mods and the game to itself. Everybody
// takes them in this order, also who needs only some: two changes would wait for each other otherwise.
struct ModsChange {
    mod_folder::PackSlot slot;
    files::File folder;                                       // `lock_activation`
    std::unique_ptr<storage::BusyGame> game;

    static Result<ModsChange> begin(Store& store, std::string_view game, mod_folder::PackSlot slot,
                                    const GameCheck& check = {});
};

}
