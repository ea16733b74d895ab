#pragma once
#include "core/core.h"
#include "mods/reviewed.h"
#include "mods/subscriptions.h"
#include "net/client.h"
#include "workshop/pack_slot.h"
#include <atomic>

namespace mods {

// What a change of the player's mods works with.
struct ModChange {
    Store& store;
    net::Client& client;
    const Reviewed& reviewed;
    std::stop_token stop;
    files::Path data_folder;
    Registry registry;                                        // as `load_present_registry` answers it
    // Whether the player waits for his turn: then this change makes way.
    const std::atomic<bool>* gives_way = nullptr;
    std::string installing = {};                              // the mod that was last looked after
};

// The mod's file among the game's mods.
Result<workshop::PackSlot> open_mod_slot(const files::Path& mods, std::string_view mod_id);

// The ids of the mod and of all that it needs, each after what it needs itself.
Result<std::vector<std::string>> plan_source_mod_install(const Reviewed& reviewed, std::string_view id,
                                                         const std::vector<Mod>& mods);

// Brings a mod and all that it needs to the newest reviewed versions, and answers its own. Each of the others is then
// subscribed to, which is saved at once. Only the mod itself is repaired.
Result<std::string> install_source_mod(ModChange& change, std::string_view id, bool repair);

}
