/*
 * Reads the bundled achievements and judges values of saves by their rules. The tables map JSON
 * names to fields. The registry is read from its document on first use and kept; lookups go from
 * game to series to achievement and give null or false for what is unknown.
 */
#include "catalogue/achievements.h"
#include "catalogue/documents.h"
#include <algorithm>
#include <bit>

namespace catalogue {

using json::defaulted, json::required;

constinit const json::Record Rule::table = {"Rule", json::lenient, {
    required("metric", &Rule::metric),
    defaulted("gte", &Rule::at_least),
    defaulted("allBits", &Rule::all_bits)}};

constinit const json::Record Achievement::table = {"Achievement", json::lenient, {
    required("id", &Achievement::id),
    required("title", &Achievement::title),
    required("description", &Achievement::description),
    defaulted("rule", &Achievement::rule),
    defaulted("spoiler", &Achievement::spoiler)}};

constinit const json::Record Adapter::table = {"Adapter", json::lenient, {
    required("id", &Adapter::id),
    required("version", &Adapter::version),
    required("patterns", &Adapter::patterns),
    required("gameVersion", &Adapter::game_version),
    defaulted("requiresBinding", &Adapter::requires_binding)}};

constinit const json::Record Series::table = {"Series", json::lenient, {
    required("gameId", &Series::game_id),
    required("title", &Series::title),
    defaulted("achievements", &Series::achievements),
    defaulted("legacyAchievements", &Series::legacy_achievements),
    required("adapter", &Series::adapter)}};

constinit const json::Record AchievementRegistry::table = {"Registry", json::lenient, {
    required("series", &AchievementRegistry::series)}};

std::uint64_t rule_value(const Rule& rule, std::uint64_t value) {
    // With all_bits 14 and a value of 7 the common bits are 6, so the progress is 2 of 3.
    return rule.all_bits ? std::popcount(value & *rule.all_bits) : value;
}

bool rule_satisfied(const Rule& rule, std::uint64_t value) {
    // A lower bound decides alone, on the value itself; the bits are looked at only without one.
    if (rule.at_least) return value >= *rule.at_least;
    // An absent or zero mask is never satisfied; without the first test a zero mask would accept
    // every value. With 14, a value of 15 passes and 7 does not, as the bit worth 8 is missing.
    return rule.all_bits.value_or(0) != 0 && (value & *rule.all_bits) == *rule.all_bits;
}

const Achievement* Series::find(std::string_view achievement) const {
    const auto found = std::ranges::find(achievements, achievement, &Achievement::id);
    // Points into the vector, so it holds only while the achievements stay unchanged.
    return found == achievements.end() ? nullptr : &*found;
}

const Series* AchievementRegistry::find(std::string_view game) const {
    const auto found = std::ranges::find(series, game, &Series::game_id);
    return found == series.end() ? nullptr : &*found;
}

const AchievementRegistry& achievement_registry() {
    static const auto read_once =
        catalogue::read_document<AchievementRegistry>("achievements.json", "Bundled achievement registry is valid");
    return read_once;
}

bool has_legacy_achievement(std::string_view game, std::string_view achievement) {
    const Series* series = achievement_registry().find(game);
    return series && std::ranges::find(series->legacy_achievements, achievement, &Achievement::id) !=
                         series->legacy_achievements.end();
}

}
