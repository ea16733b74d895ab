/*
 * Turns the catalogue into a ranked list of suggestions for one player. Titles he has met are
 * gathered first, then the genres and systems of games he cares about. What passes his filters is
 * scored against those interests and sorted, and the best edition of each title is kept. The name
 * sets hold views, not copies, so the catalogue and the preferences must outlive them.
 */
#include "discovery/suggestions.h"
#include "catalogue/games.h"
#include "catalogue/recipes.h"
#include "catalogue/review.h"
#include "preferences/activity.h"
#include "preferences/discovery.h"
#include "preferences/games.h"
#include <algorithm>
#include <fmt/format.h>
#include <tuple>
#include <unordered_set>

namespace discovery {
namespace {

using catalogue::Game;
using preferences::Discovery, preferences::PreferencesDocument;
using Names = std::unordered_set<std::string_view>;

// The titles that the player has, has seen or does not want to see.
Names known_titles(const std::vector<Game>& games, const PreferencesDocument& document, const GameIds& library) {
    const Discovery& record = document.discovery;
    const Names visited(record.visited.begin(), record.visited.end());
    Names known;
    for (const Game& game : games) {
        const auto& choices = game_preferences(document, game.id);
        // One edition that meets a condition rules out its whole title group, so its other
        // editions go too.
        if (choices.ignored || choices.wishlist || choices.library_saved || visited.contains(game.id) ||
            library.contains(game.id) || record.tag_excluded_projects.contains(game.id))
            known.insert(title_group(game));
    }
    return known;
}

// What the games have in common that the player cares about.
struct Interests { Names genres, systems; };

Interests interests_of(const std::vector<Game>& games, const PreferencesDocument& document) {
    Interests interests;
    if (!document.discovery.use_library_interests) return interests;
    for (const Game& game : games) {
        const auto& choices = game_preferences(document, game.id);
        const bool was_played = game_activity(document, game.id).launches > 0;
        // Being in the library alone shows no interest. A followed or favorite game counts here,
        // yet known_titles does not rule it out for that.
        if (!was_played && !choices.favorite && !choices.wishlist && !choices.library_saved && !choices.followed)
            continue;
        // An empty genre in the set would give every game without a genre the points for a match.
        if (!game.genre.empty()) interests.genres.insert(game.genre);
        if (!system_of(game).empty()) interests.systems.insert(system_of(game));
    }
    return interests;
}

bool is_installable(const Game& game) {
    return has_reviewed_distribution(game) && catalogue::installer_recipe(game.id);
}

bool has(const std::vector<std::string>& list, const std::string& value) {
    return std::ranges::find(list, value) != list.end();
}

// Whether the game passes the player's filters.
bool fits(const Game& game, const Discovery& wanted) {
    // The platform counts only while no systems are chosen; with neither set, each game passes.
    const bool fits_system = !wanted.systems.empty() ? has(wanted.systems, system_of(game))
                                                     : wanted.platform.empty() || game.original == wanted.platform;
    // An excluded genre wins even when it is also among the wanted ones.
    return fits_system && (wanted.include_development || game.status == "available") &&
           (!wanted.managed_only || is_installable(game)) &&
           (wanted.genres.empty() || has(wanted.genres, game.genre)) && !has(wanted.excluded_genres, game.genre);
}

// 32-bit FNV-1a.
std::uint32_t shuffled(std::string_view text) {
    std::uint32_t hash = 2'166'136'261;
    // The byte is unsigned because a negative char would flip the upper bits too; the product
    // wraps modulo 2^32.
    for (const unsigned char byte : text) hash = (hash ^ byte) * 16'777'619;
    return hash;
}

struct Candidate {
    const Game* game;
    preferences::DiscoveryMatch match;
    int score;
    std::uint32_t place;                                      // among those of the same score
};

Candidate rate(const Game& game, const Interests& interests, std::string_view seed) {
    const preferences::DiscoveryMatch match{interests.genres.contains(game.genre),
                                            interests.systems.contains(system_of(game))};
    // At most 58. Availability alone (20) outweighs both interests together (12 + 6 = 18).
    const int score = 20 * (game.status == "available") + 20 * is_installable(game) + 12 * match.genre +
                      6 * match.system;
    return {&game, match, score, shuffled(fmt::format("{}:{}", seed, game.id))};
}

}

Result<std::vector<Suggestion>> suggest_games(const PreferencesDocument& document, const GameIds& library,
                                              std::string_view seed) {
    const auto& games = *TRY(catalogue::catalogue_list());
    Names met = known_titles(games, document, library);
    const Interests interests = interests_of(games, document);

    std::vector<Candidate> candidates;
    // Hiding works on one edition only: another edition of the same title may still be suggested.
    for (const Game& game : games)
        if (game.category == "Games" && !game_preferences(document, game.id).hidden &&
            !met.contains(title_group(game)) && fits(game, document.discovery))
            candidates.push_back(rate(game, interests, seed));
    // The negated score puts the highest first, and the id settles equal hashes, so one seed gives
    // one order.
    std::ranges::sort(candidates, {}, [](const Candidate& one) {
        return std::tuple(-one.score, one.place, std::string_view(one.game->id));
    });

    std::vector<Suggestion> best;
    // Sorted order makes the first edition of a title its best: of two with 58 and 40, the second
    // insert fails and the 40 is dropped.
    for (auto& [game, match, score, place] : candidates)
        if (met.insert(title_group(*game)).second) best.push_back({game->id, match});
    return best;
}

}
