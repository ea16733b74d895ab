/*
 * Fills the registry from a bundled JSON document by way of tables that tie JSON names to members,
 * and answers lookups in it. Lookups go through a list from the front, so the first of several
 * equal ids counts.
 */
#include "saves/achievements.h"
#include "catalogue/documents.h"
#include <algorithm>

namespace saves {

using json::defaulted, json::required;

// With constinit the tables are ready before any dynamic initialisation, so their use does not
// depend on the order in which source files are initialised.
constinit const json::Record Achievement::table = {"Achievement", json::lenient, {
    required("id", &Achievement::id),
    required("title", &Achievement::title),
    required("description", &Achievement::description)}};

constinit const json::Record Series::table = {"Series", json::lenient, {
    required("gameId", &Series::game_id),
    required("title", &Series::title),
    defaulted("achievements", &Series::achievements),
    defaulted("legacyAchievements", &Series::legacy_achievements)}};

constinit const json::Record Registry::table = {"Registry", json::lenient, {required("series", &Registry::series)}};

const Series* Registry::find(std::string_view game) const {
    const auto found = std::ranges::find(series, game, &Series::game_id);
    return found == series.end() ? nullptr : &*found;
}

const Registry& registry() {
    // Read on the first call and kept until the program ends, so pointers that find gives into it
    // stay valid.
    static const auto read_once =
        catalogue::read_document<Registry>("achievements.json", "Bundled achievement registry is valid");
    return read_once;
}

bool has_legacy_achievement(std::string_view game, std::string_view achievement) {
    const Series* series = registry().find(game);
    return series && std::ranges::find(series->legacy_achievements, achievement, &Achievement::id) !=
                         series->legacy_achievements.end();
}

}
