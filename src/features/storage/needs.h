#pragma once
#include "core/core.h"

namespace storage {

// Who still needs a folder that the launcher filled.
enum class Need : std::uint8_t {
    none,
    player_files,                                             // a game that left the library, when it comes back
    all_files,                                                // a game that has a version in it, starts something there,
};                                                            // or names it in its arguments or a launch profile
// Asked before anything in there goes. What `leaving` needs does not count: it gives the folder up.
Need who_needs(const Core& core, const files::Path& folder, std::string_view leaving = {});

}
