#pragma once
#include "discovery/suggestions.h"
#include <optional>

// The player looks at a dozen suggestions, one after the other, and says of each whether it is wanted.
namespace discovery {

// "start", "next", "back", "ignore", "follow", "wishlist", "restore" or "clear-history". After a refusal the document
// is half changed and of no use.
Result<> apply_action(preferences::PreferencesDocument& document, const GameIds& library, std::string_view action,
                      const std::optional<std::string>& game);

}
