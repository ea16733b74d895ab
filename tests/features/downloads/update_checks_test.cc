#include "catalogue/games.h"
#include "catalogue/official.h"
#include "catalogue/project_links.h"
#include "catalogue/recipes.h"
#include "downloads/update_checks.h"
#include "library/document.h"
#include "preferences/document.h"
#include "support/local_service.h"
#include "support/profile.h"
#include <doctest/doctest.h>
#include <list>
#include <set>

using namespace downloads;

TEST_CASE("however many games update themselves, the release host has answers left for the player") {
    Profile player;
    std::set<std::string> waiting;
    {
        auto core = player.store.lock();
        REQUIRE((*core)->preferences->change([](auto& next) { next.settings.offline = false; }));
        for (const auto& game : *catalogue::catalogue_list().value()) {
            const auto repository = catalogue::github_repository(game.id);
            if (waiting.size() == 25 || !repository || !catalogue::installer_recipe(game.id) ||
                catalogue::is_official_distribution(game.id))
                continue;
            library::Entry entry{
                .game_id = game.id,
                .now = {.sha256 = std::string(64, 'a'), .managed = library::ManagedInstallation()}};
            entry.now.managed->current = {.root = player.folder / game.id, .version = "?", .release_id = 1, .digest = "old"};
            entry.updates.mode = library::UpdateMode::automatic;
            REQUIRE(library::put_library_entry(*(*core)->library, std::move(entry)));
            waiting.insert("/repos/" + *repository);
        }
    }
    support::LocalService service({.folder = player.folder.path, .hosts = {"api.github.com"}});
    net::Client client(service.endpoints());
    UpdateChecks checks(player.store, client);
    std::list<ClocksAhead> later;
    const auto questions_in = [&](int minutes) {
        const auto before = service.asked().size();
        for (int minute = 0; minute < minutes; ++minute, later.emplace_back(std::chrono::minutes(1)))
            for (int look = 0; look < 12; ++look) REQUIRE(checks.check_next());
        return service.asked().size() - before;
    };
    CHECK(questions_in(60) <= 60);
    CHECK(questions_in(60) <= 60);
    for (const auto& asked : service.asked())
        std::erase_if(waiting, [&](auto& repository) { return asked.path.starts_with(repository); });
    CHECK(waiting == std::set<std::string>());
}
