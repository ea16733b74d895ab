#pragma once
#include "json/table.h"
#include <string>
#include <string_view>
#include <vector>

// What can be achieved in each game.
namespace saves {

struct Achievement {
    std::string id;
    std::optional<std::string> title, description;
    static const json::Record table;
};

struct Series {
    std::string game_id;
    std::optional<std::string> title;                         // the game's
    std::vector<Achievement> achievements;                    // found in its saves
    std::vector<Achievement> legacy_achievements;             // once ticked off by hand
    static const json::Record table;
};

struct Registry {
    std::vector<Series> series;
    const Series* find(std::string_view game) const;
    static const json::Record table;
};
const Registry& registry();

// Whether the game once had this achievement for the player to tick off by hand.
bool has_legacy_achievement(std::string_view game, std::string_view achievement);

}
