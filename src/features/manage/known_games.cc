/*
 * Asks the three sources of games in turn and stops at the first that knows the id.
 */
#include "manage/known_games.h"
#include "catalogue/games.h"
#include "library/document.h"
#include "web_gaming/settings.h"

namespace manage {

Result<> ensure_known_game(const Core& core, std::string_view game) {
    if (!catalogue::find_game(game) && !core.library->find(game) && !core.web_gaming->pinned(game))
        return fail("Unknown game.");
    return {};
}

}
