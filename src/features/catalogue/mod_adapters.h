#pragma once
#include "base/result.h"
#include "json/table.h"
#include <string>
#include <vector>

// Games that take native mods, and what their mods expect of them.
namespace catalogue {

struct ModAdapter {
    std::string game_id;
    std::string kind;                                         // which adapter a mod package asks for
    std::string mod_game_id;                                  // the game's name inside mod packages
    std::string title;
    std::string community;                                    // the game's section on the mod site
    std::string executable;
    std::string app_folder;
    static const json::Record table;
};

Result<const std::vector<ModAdapter>*> load_mod_adapters();
Result<const ModAdapter*> adapter_for_game(std::string_view game);
Result<const ModAdapter*> adapter_for_kind(std::string_view kind);

}
