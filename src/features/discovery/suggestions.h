#pragma once
#include "base/result.h"
#include "preferences/records.h"
#include <set>

// Which games of the catalogue the player may like and has not met yet.
namespace discovery {

using GameIds = std::set<std::string>;

struct Suggestion {
    std::string game;
    preferences::DiscoveryMatch match;
};

// Best first, and of each title one edition only. `library` are the games that the player has; the seed decides among
// those that are equally good.
Result<std::vector<Suggestion>> suggest_games(const preferences::PreferencesDocument& document, const GameIds& library,
                                              std::string_view seed);

}
