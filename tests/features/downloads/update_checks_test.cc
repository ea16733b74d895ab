/*
 * Runs UpdateChecks against a local service that stands in for the release host, and looks at what
 * it was asked. The player's library is filled with managed games that update themselves, each
 * tied to a GitHub repository, so the path of a request tells which game was looked at. One test
 * moves the clock on minute by minute to measure the rate; the other sets the stored check times
 * to see which game comes first.
 */
#include "base/clock.h"
#include "catalogue/games.h"
#include "catalogue/official.h"
#include "catalogue/project_links.h"
#include "catalogue/recipes.h"
#include "catalogue/releases.h"
#include "downloads/update_checks.h"
#include "library/document.h"
#include "preferences/document.h"
#include "support/local_service.h"
#include "support/profile.h"
#include <algorithm>
#include <doctest/doctest.h>
#include <list>
#include <set>

using namespace downloads;

namespace {

struct Player : Profile {
    std::vector<std::string> games;                           // that update themselves, by name

    explicit Player(std::size_t many) {
        auto core = store.lock();
        REQUIRE((*core)->preferences->change([](auto& next) { next.settings.offline = false; }));
        for (const auto& game : *catalogue::catalogue_list().value()) {
            if (games.size() == many || !catalogue::github_repository(game.id) ||
                !catalogue::installer_recipe(game.id) || catalogue::is_official_distribution(game.id))
                continue;
            library::Entry entry{
                .game_id = game.id,
                .now = {.sha256 = std::string(64, 'a'), .managed = library::ManagedInstallation()}};
            entry.now.managed->current = {.root = folder / game.id, .version = "?", .release_id = 1, .digest = "old"};
            entry.updates.mode = library::UpdateMode::automatic;
            REQUIRE(library::put_library_entry(*(*core)->library, std::move(entry)));
            games.push_back(game.id);
        }
        std::ranges::sort(games);
    }
    // Declared before the client, which is built from its endpoints; both exist before the
    // constructor's body runs.
    support::LocalService service{{.folder = folder.path, .hosts = {"api.github.com"}}};
    net::Client client{service.endpoints()};
};

std::string place_of(const std::string& game) { return "/repos/" + *catalogue::github_repository(game); }

}

TEST_CASE("however many games update themselves, the release host has answers left for the player") {
    Player player(25);
    std::set<std::string> waiting;
    for (const auto& game : player.games) waiting.insert(place_of(game));
    UpdateChecks checks(player.store, player.client);
    std::list<ClocksAhead> later;
    const auto questions_in = [&](int minutes) {
        const auto before = player.service.asked().size();
        // Each minute has 12 looks, so an hour makes 720 calls of check_next, of which at most 60
        // may lead to a request. The clock shift is added after the minute's looks and kept in the
        // list until the test ends.
        for (int minute = 0; minute < minutes; ++minute, later.emplace_back(std::chrono::minutes(1)))
            for (int look = 0; look < 12; ++look) REQUIRE(checks.check_next());
        return player.service.asked().size() - before;
    };
    CHECK(questions_in(60) <= 60);
    CHECK(questions_in(60) <= 60);
    // Two hours must have reached every repository at least once, so a low rate cannot be had by
    // leaving games out.
    for (const auto& asked : player.service.asked())
        std::erase_if(waiting, [&](auto& repository) { return asked.path.starts_with(repository); });
    CHECK(waiting == std::set<std::string>());
}

TEST_CASE("a start looks first at the game whose turn never came before the last ones ended") {
    Player player(12);
    auto& releases = *(*player.store.lock())->releases;
    // Only the last game by name has no recorded check, so neither the alphabet nor a recent date
    // could put it first.
    for (const auto& game : player.games)
        if (game != player.games.back()) REQUIRE(releases.record({.game_id = game, .checked_at = now_unix_ms()}));
    REQUIRE(UpdateChecks(player.store, player.client).check_next());
    CHECK(player.service.asked().at(0).path.starts_with(place_of(player.games.back())));
}
