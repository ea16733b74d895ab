#pragma once
#include "base/result.h"
#include "catalogue/records.h"
#include <string_view>

// What there is to play: every project that the launcher knows.
namespace catalogue {

// All games in the document's order, or "Bundled catalogue unavailable.". They live as long as the program.
Result<const std::vector<Game>*> catalogue_list();
// The game, or a sentence for the player.
Result<const Game*> catalogue_game(std::string_view id);
// The game, or nothing when the catalogue does not know the id.
const Game* find_game(std::string_view id);

// What suggestions go by: the game's system, and its title. Editions and ports of one title are one to them.
const std::string& system_of(const Game& game);
const std::string& title_group(const Game& game);

}
