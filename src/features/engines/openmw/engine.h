#pragma once
#include "files/files.h"
#include "platform/runner.h"
#include <vector>

// What a profile needs from outside the launcher: the player's Morrowind and the engine.
namespace engines::openmw {

using files::Path;

// Names as they are on disk, in the order in which the game came out.
struct GameData { std::vector<std::string> masters, archives; };
Result<GameData> scan_game_data(const Path& folder);

struct Engine {
    Path resources;
    std::optional<Path> morrowind_resources;                  // a data folder of the engine's own, since 0.49
    platform::Runner runner;                                  // tells how the engine reads our paths
    bool needs_builtin_scripts() const { return !morrowind_resources; }          // as content, until then
};
Result<Engine> check_engine(const Path& program, std::string_view version, platform::Runner runner);

}
