#pragma once
#include "core/core.h"
#include <optional>

// What stands between the player's wish to install a game and its place in the queue.
namespace downloads {

using files::Path;

// Queues a file of the newest release that the launcher knows. With `adopted`, a folder that already has the game is
// taken over; `remote_request` came from the website. Answers the new job's id.
Result<std::string> queue_game_install(Core& core, const std::string& game, std::uint64_t asset_id,
                                       std::optional<Path> adopted = {}, std::optional<Uuid> remote_request = {});
// Queues exactly the package that the installed version came from.
Result<std::string> repair_recorded_package(Core& core, const std::string& game);

// Where the game's files lie, or will: in the library folder that has them, or else in the one for new games.
Result<Path> game_install_folder(const Core& core, std::string_view game);

}
