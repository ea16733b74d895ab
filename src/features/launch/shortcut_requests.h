#pragma once
#include "base/guarded.h"
#include "base/uuid.h"
#include <deque>
#include <vector>

namespace launch {

// The token of a game's shortcut, when the launcher was started by one.
std::optional<Uuid> parse_shortcut_arguments(const std::vector<std::string>& arguments);

// Shortcuts that the player used and that no page has played yet, oldest first.
class ShortcutRequests {
public:
    void add(const Uuid& token);                              // not twice, and no more than 16 at a time
    Result<std::optional<Uuid>> take();

private:
    Guarded<std::deque<Uuid>> waiting{Rank::leaf, "The shortcut request is unavailable."};
};

}
