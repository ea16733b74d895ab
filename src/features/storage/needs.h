#pragma once
#include "core/core.h"
#include "library/records.h"
#include <span>

namespace storage {

// Who still needs a folder that the launcher filled.
enum class Need : std::uint8_t {
    none,
    player_files,                                             // a game that left the library, when it comes back
    all_files,                                                // a game that has a version in it, starts something there,
};                                                            // or names it in its arguments or a launch profile
// Asked before anything in there goes. What `leaving` needs does not count: it gives the folder up.
Need who_needs(const Core& core, const files::Path& folder, std::string_view leaving = {});

// Whether the game's own settings, in those of its versions that the player can play, still name the folder of an
// earlier one. Many programs write down the whole path of their folder when they first start, and go on saving there
// after updates. It reads many small files, so nobody on its thread may hold Core.
Result<bool> is_named_in_settings(const files::Path& earlier, std::span<const library::InstalledVersion* const> present,
                                  const files::GoOn& go_on);

}
