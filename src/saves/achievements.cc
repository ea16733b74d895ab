#include "saves/achievements.h"
#include "catalogue/documents.h"
#include "json/read.h"
#include <algorithm>

namespace saves {
namespace {

struct LegacyAchievement { std::string id; static const json::Record table; };
struct Series {
    std::string game_id;
    std::vector<LegacyAchievement> legacy_achievements;
    static const json::Record table;
};
struct Registry { std::vector<Series> series; static const json::Record table; };

constinit const json::Record LegacyAchievement::table = {
    "LegacyAchievement", json::lenient, {json::required("id", &LegacyAchievement::id)}};
constinit const json::Record Series::table = {"Series", json::lenient, {
    json::required("gameId", &Series::game_id),
    json::defaulted("legacyAchievements", &Series::legacy_achievements)}};
constinit const json::Record Registry::table = {
    "Registry", json::lenient, {json::required("series", &Registry::series)}};

const Registry& registry() {
    static const auto read_once =
        catalogue::read_document<Registry>("achievements.json", "Bundled achievement registry is valid");
    return read_once;
}

}

bool has_legacy_achievement(std::string_view game, std::string_view achievement) {
    auto series = std::ranges::find(registry().series, game, &Series::game_id);
    return series != registry().series.end() &&
           std::ranges::find(series->legacy_achievements, achievement, &LegacyAchievement::id) !=
               series->legacy_achievements.end();
}

}
