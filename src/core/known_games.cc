/*
 * Asks the catalogue first, and the player's library only for games it does not have.
 */
#include "core/known_games.h"
#include "catalogue/games.h"
#include "core/core.h"
#include "library/document.h"

Result<> ensure_known_game(const Core& core, std::string_view game) {
    if (!catalogue::find_game(game) && !core.library->find(game)) return fail("Unknown game.");
    return {};
}
