/*
 * Reads the catalogue on first use into one static object and answers lookups by id from an index
 * over it. A failed read is kept as well: catalogue_list then returns its error at each call, and
 * find_game finds nothing.
 */
#include "catalogue/games.h"
#include "catalogue/documents.h"
#include <unordered_map>

namespace catalogue {
namespace {

struct Games {
    Result<std::vector<Game>> list = try_document<std::vector<Game>>("catalogue.json");
    // Keys and values point into `list`, which must therefore not change after the constructor. Of
    // two games with one id, emplace keeps the first.
    std::unordered_map<std::string_view, const Game*> by_id;

    Games() {
        if (!list) return;
        by_id.reserve(list->size());
        for (const Game& game : *list) by_id.emplace(game.id, &game);
    }
};

const Games& games() {
    static const Games read_once;
    return read_once;
}

}

Result<const std::vector<Game>*> catalogue_list() {
    if (!games().list) return fail("Bundled catalogue unavailable.");
    return &*games().list;
}

const Game* find_game(std::string_view id) {
    auto found = games().by_id.find(id);
    return found == games().by_id.end() ? nullptr : found->second;
}

Result<const Game*> catalogue_game(std::string_view id) {
    // Asked first, so that an unreadable document is not reported as an unknown id.
    TRY(catalogue_list());
    if (const Game* game = find_game(id)) return game;
    return fail("Unknown PC catalogue project.");
}

const std::string& system_of(const Game& game) {
    return game.discovery_system ? *game.discovery_system : game.original;
}
const std::string& title_group(const Game& game) {
    return game.discovery_title ? *game.discovery_title : game.id;
}

}
