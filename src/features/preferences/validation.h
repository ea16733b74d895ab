#pragma once
#include "base/result.h"
#include "preferences/records.h"

namespace preferences {

inline constexpr std::size_t most_games = 1000;               // of which something is kept
inline constexpr std::uint64_t longest_play = 315'360'000;    // seconds: ten years

// What every document must hold before it is written and after it was read; answers the first fault.
Result<> validate_preferences(const PreferencesDocument& document);

bool is_built_in_shelf(std::string_view id);                  // of the home page; others are collections
// The tags without blanks around them and without repeats in other ASCII case.
Result<std::vector<std::string>> normalize_tags(const std::vector<std::string>& tags);
// Whether pictures are named as the covers folder names them, and the player's title can be shown.
bool has_valid_local_artwork(const GamePreferences& game);
bool has_valid_rules(const CollectionRules& rules);

}
