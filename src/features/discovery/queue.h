#pragma once
#include "discovery/suggestions.h"
#include <optional>

// The player looks at a dozen suggestions, one after the other, and says of each whether it is wanted.
namespace discovery {

enum class Action : std::uint8_t { start, next, back, ignore, follow, wishlist, restore, clear_history };

// After a refusal the document is half changed and of no use.
Result<> apply_action(preferences::PreferencesDocument& document, const GameIds& library, Action action,
                      const std::optional<std::string>& game);

}

template <> inline constexpr json::Spelling json::names<discovery::Action>[] = {
    "start", "next", "back", "ignore", "follow", "wishlist", "restore", "clear-history"};
