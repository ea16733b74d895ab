#pragma once
#include "mod_folder/pack_slot.h"
#include "mods/change.h"

namespace mods {

// The mod's file among the game's mods.
Result<mod_folder::PackSlot> open_mod_slot(const files::Path& mods, std::string_view mod_id);

// The ids of the mod and of all that it needs, each after what it needs itself.
Result<std::vector<std::string>> plan_source_mod_install(const Reviewed& reviewed, std::string_view id,
                                                         const std::vector<Mod>& mods);

struct InstallFailure {
    InstallFailure(Error error, std::string mod = {}) : error(std::move(error)), mod(std::move(mod)) {}
    Error error;
    std::string mod;                                          // that it was about, where one did not come
};

// Brings a mod and all that it needs to the newest reviewed versions, and answers its own. Each of the others is then
// subscribed to, which is saved at once. Only the mod itself is repaired.
std::expected<std::string, InstallFailure> install_source_mod(ModChange& change, std::string_view id, bool repair,
                                                              std::stop_token stop);

}
