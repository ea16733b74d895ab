/*
 * Checks how a rule of an achievement judges a number, and then walks the whole registry to see
 * that each entry is complete and its adapter exists.
 */
#include "catalogue/achievements.h"
#include "save_formats/adapters.h"
#include <doctest/doctest.h>
#include <set>

using namespace catalogue;

TEST_CASE("a rule wants a value that is large enough, or all of its bits") {
    const Rule level{.metric = "level", .at_least = 10}, remains{.metric = "questItems", .all_bits = 15};
    CHECK_FALSE(rule_satisfied(level, 9));
    CHECK(rule_satisfied(level, 10));
    CHECK(rule_value(level, 9) == 9);
    // 7 has three of the four bits in 15, so the value shown is 3. 31 has all four, and its fifth
    // bit is not counted.
    CHECK_FALSE(rule_satisfied(remains, 7));
    CHECK(rule_value(remains, 7) == 3);
    CHECK(rule_satisfied(remains, 31));
    CHECK(rule_value(remains, 31) == 4);
    // A rule that asks for no bits, or has no condition, is never satisfied, so an empty entry
    // cannot hand out an achievement.
    CHECK_FALSE(rule_satisfied({.metric = "none", .all_bits = 0}, 1));
    CHECK_FALSE(rule_satisfied({.metric = "none"}, 1));
}

TEST_CASE("every achievement of the registry can be reached") {
    std::size_t achievements = 0;
    for (auto& series : achievement_registry().series) {
        INFO(series.game_id);
        CHECK(series.has_reader() == (series.game_id != "devilutionx"));
        CHECK((!series.adapter || save_formats::find_adapter(series.adapter->id)));
        std::set<std::string> ids;
        for (auto& [id, title, description, rule, spoiler] : series.achievements) {
            CHECK((ids.insert(id).second && title && description));
            // Exactly one of the two conditions must be set.
            CHECK((!rule.metric.empty() && rule.at_least.has_value() != rule.all_bits.has_value()));
        }
        achievements += ids.size();
    }
    // These totals change with the registry and have to be adjusted along with it.
    CHECK(achievement_registry().series.size() == 25);
    CHECK(achievements == 161);
    CHECK_FALSE(achievement_registry().find("OpenMW"));
    CHECK(has_legacy_achievement("devilutionx", "goal-4"));
    CHECK_FALSE(has_legacy_achievement("openenroth", "goal-1"));
}
