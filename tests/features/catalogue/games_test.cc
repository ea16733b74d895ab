/*
 * Checks how games of the catalogue are looked up by their id and read from JSON, either as an
 * object with named fields or as a list by position.
 */
#include "catalogue/games.h"
#include "json/read.h"
#include <doctest/doctest.h>

using namespace catalogue;

TEST_CASE("games are found by their exact id") {
    REQUIRE(catalogue_list());
    CHECK((*catalogue_game("zelda64"))->title == "Zelda 64: Raraduiled");
    // The id is compared as it stands, so another case, a trailing space or an empty text gets the
    // error.
    for (auto id : {"Zelda64", "zelda64 ", "", "no-such-game"})
        CHECK(catalogue_game(id).error() == Error("Unknown PC catalogue project."));
}

TEST_CASE("a game needs id, title and source; as a list also its setup guide") {
    auto game =
        json::read<Game>(R"({"id": "a", "title": "A", "source": "", "gameData": {"deep": [1]}, "setupGuide": null})");
    REQUIRE(game);
    CHECK(game->genre.empty());
    CHECK_FALSE(game->setup_guide);
    CHECK(json::read<Game>(R"({"source": ""})").error() == "missing field `id`");
    // A category that is left out is fine, as above, but null in its place is refused.
    CHECK_FALSE(json::read<Game>(R"({"id": "a", "title": "A", "source": "", "category": null})"));
    // Eleven of the sixteen values are enough in a list, three are not.
    CHECK(json::read<Game>(R"(["a", "A", "", "", "", "", "", null, null, "", null])"));
    CHECK(json::read<Game>(R"(["a", "A", ""])").error() == "invalid length 3, expected struct Game with 16 elements");
}
