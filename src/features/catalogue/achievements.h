#pragma once
#include "json/table.h"
#include <string>
#include <string_view>
#include <vector>

// What can be achieved in each game, and how its saves tell.
namespace catalogue {

// What a value of a save must be: at least so much, or have all of these bits.
struct Rule {
    std::string metric;                                       // the value's name
    std::optional<std::uint64_t> at_least, all_bits;
    static const json::Record table;
};
// How far the player is: the value itself, or how many of the bits are there.
std::uint64_t rule_value(const Rule& rule, std::uint64_t value);
bool rule_satisfied(const Rule& rule, std::uint64_t value);

struct Achievement {
    std::string id;
    std::optional<std::string> title, description;
    Rule rule;
    bool spoiler = false;                                     // it would tell too much to whoever has not reached it
    static const json::Record table;
};

// How the saves of a game are found and read.
struct Adapter {
    std::string id;                                           // of the reader
    std::uint32_t version = 1;
    std::vector<std::string> patterns;                        // names of saves, with at most one "*"
    std::optional<std::uint64_t> game_version;                // which of several games with the same format it is
    bool requires_binding = false;                            // a save does not tell from which game it comes
    static const json::Record table;
};

struct Series {
    std::string game_id;
    std::optional<std::string> title;                         // the game's
    std::vector<Achievement> achievements;                    // found in its saves
    std::vector<Achievement> legacy_achievements;             // once ticked off by hand
    std::optional<Adapter> adapter;
    bool has_reader() const { return adapter && !achievements.empty(); }
    const Achievement* find(std::string_view achievement) const;                 // in its saves
    static const json::Record table;
};

struct AchievementRegistry {
    std::vector<Series> series;
    const Series* find(std::string_view game) const;
    static const json::Record table;
};
const AchievementRegistry& achievement_registry();

// Whether the game once had this achievement for the player to tick off by hand.
bool has_legacy_achievement(std::string_view game, std::string_view achievement);

}
