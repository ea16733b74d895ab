#include "core/known_games.h"
#include "catalogue/games.h"

Result<> ensure_known_game(const Core&, std::string_view game) {
    if (!catalogue::find_game(game)) return fail("Unknown game.");
    return {};
}
