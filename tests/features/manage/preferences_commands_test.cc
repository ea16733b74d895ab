/*
 * Sends preference commands as JSON text to a fresh profile and checks both the answer and what
 * the stored document holds afterwards. A refusal is a string that begins with "! ", and a command
 * with nothing to report answers "null". Every case makes its own Library, so nothing carries over
 * between cases. Within a case the order matters, since later checks build on the collections,
 * games and wishlist that earlier commands left.
 */
#include "base/clock.h"
#include "json/read.h"
#include "preferences/document.h"
#include "support/profile.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace preferences;

namespace {

// Both helpers return copies, and the lock taken in document() ends with its return statement. So
// a test holds no lock when it sends the next command, and must call again to see a change.
struct Library : Profile {
    PreferencesDocument document() { return (*store.lock())->preferences->document(); }
    GamePreferences game(const std::string& id) { return document().games.at(id); }
};

struct Case { const char* arguments; const char* answer; };

}

TEST_CASE("collections are made, changed, ordered and deleted") {
    Library library;
    auto made = *json::read<Collection>(library("create_collection", R"({"name":" Evening ","color":"mint"})"));
    CHECK(made.name == "Evening");
    CHECK(made.id.starts_with("collection-"));
    for (auto& [arguments, answer] :
         {Case{R"({"name":"EVENING","color":"mint"})", "! A collection already uses that name."},
          {R"({"name":" ","color":"mint"})", "! Give the collection a name."},
          {R"({"name":"New","color":"Violet"})", "! Choose a collection colour."},
          {R"({"name":"aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa","color":"mint"})",
           "! Use text up to 48 characters, without control characters."}})
        CHECK(library("create_collection", arguments) == answer);
    // Without an id save_collection makes a new collection; with one it replaces a collection that
    // must exist. One bad game refuses the whole list. None of these tries may leave a collection
    // behind, or the count of one after the deletion below would be wrong.
    for (auto& [arguments, answer] :
         {Case{R"({"name":"n","color":"blue","gameIds":["zelda64"],"rules":{"installed":true}})",
               "! Import into a new hand-picked collection."},
          {R"({"id":"collection-1","name":"n","color":"blue"})", "! Collection not found."},
          {R"({"name":"n","color":"blue","gameIds":["zelda64","zelda64"]})",
           "! Choose up to 1,000 distinct Tolvu catalogue games."},
          {R"({"name":"n","color":"blue","gameIds":["gone"]})", "! Choose up to 1,000 distinct Tolvu catalogue games."},
          {R"({"name":"n","color":"blue","rules":{}})", "! Invalid collection in local data."},
          {R"({"name":"éVening","color":"none"})", "! Invalid collection in local data."}})
        CHECK(library("save_collection", arguments) == answer);

    auto imported = *json::read<Collection>(
        library("save_collection", R"({"name":"Picked","color":"blue","gameIds":["zelda64"]})"));
    CHECK(library.game("zelda64").collections == std::vector{imported.id});
    // The same id turns the hand-picked collection into one filled by rules. Doubled braces are
    // how fmt writes a literal brace, so only "{}" takes the id.
    auto smart = *json::read<Collection>(library(
        "save_collection",
        fmt::format(R"({{"id":"{}","name":"Smart","color":"rose","rules":{{"installed":true}}}})", imported.id)));
    CHECK(smart.rules->installed);
    CHECK(library("bulk_library_edit",
                  fmt::format(R"({{"ids":["zelda64"],"action":"collection","value":"{}"}})", smart.id)) ==
          "! Choose a manual collection. Smart collections fill themselves.");

    // Takes four ids: the order the caller believes is stored, then the order wanted. At this
    // point made comes before smart, so the first call is refused for a stale belief and the
    // second for naming made twice; only the third moves anything.
    auto reorder = [&](auto... ids) {
        return library("reorder_collections", fmt::format(R"({{"expected":["{}","{}"],"order":["{}","{}"]}})", ids...));
    };
    CHECK(reorder(smart.id, made.id, made.id, smart.id) ==
          "! Your collections changed. Reopen the editor before reordering.");
    CHECK(reorder(made.id, smart.id, made.id, made.id) == "! Include each collection once.");
    CHECK(reorder(made.id, smart.id, smart.id, made.id) == "null");
    CHECK(library.document().collections[0].id == smart.id);

    // Puts the collection on a home shelf, so that the deletion has a reference to clear in the
    // settings as well.
    CHECK(library("save_settings",
                  fmt::format(R"({{"value":{{"homeShelves":["{}"],"closeToTray":false}}}})", smart.id)) == "null");
    CHECK(library("delete_collection", fmt::format(R"({{"id":"{}"}})", smart.id)) == "null");
    CHECK(library.document().settings.home_shelves.empty());
    CHECK(library.game("zelda64").collections.empty());
    CHECK(library.document().collections.size() == 1);

    // One collection is left, and 39 more make 40. At the limit create_collection has its own
    // words, while save_collection answers with the general refusal of an unsupported document.
    for (int i = 1; i < 40; ++i)
        REQUIRE(library("create_collection", fmt::format(R"({{"name":"n{}","color":"blue"}})", i)).starts_with("{"));
    CHECK(library("create_collection", R"({"name":"last","color":"blue"})") == "! The collection limit is 40.");
    CHECK(library("save_collection", R"({"name":"last","color":"blue"})") ==
          "! Unsupported preferences version or size.");
}

TEST_CASE("a game's record is replaced whole, but for what pages may not change") {
    Library library;
    REQUIRE((*library.store.lock())->preferences->change([](auto& next) {
        next.games["zelda64"].achievements = {{"goal-1", 5}};
    }));
    auto set = [&](std::string_view value, std::string_view id = "zelda64") {
        return library("set_game_preferences", fmt::format(R"({{"gameId":"{}","value":{}}})", id, value));
    };
    // Shows four treatments at once: the achievements sent are dropped for the stored ones, notes
    // are trimmed, the time sent gives way to the clock's, and "A" is dropped as a repeat of "a".
    CHECK(set(R"({"achievements":{"goal-2":1},"notes":" n ","wishlist":true,"wishlistAddedAt":1,"tags":["a","A"]})") ==
          "null");
    auto game = library.game("zelda64");
    CHECK(game.achievements == std::map<std::string, std::uint64_t>{{"goal-1", 5}});
    CHECK(game.notes == "n");
    CHECK(game.tags == std::vector<std::string>{"a"});
    CHECK(game.wishlist_added_at > 1);
    {
        // With the clock an hour ahead a new stamp could not equal the old one by chance, as it
        // might within the same millisecond. A game that stays wishlisted keeps its first time.
        ClocksAhead later(std::chrono::hours(1));
        CHECK(set(R"({"wishlist":true})") == "null");
    }
    CHECK(library.game("zelda64").wishlist_added_at == game.wishlist_added_at);
    CHECK(library.document().wishlist_order == std::vector<std::string>{"zelda64"});
    // An empty value is a full replacement too: the wishlist flag falls back to false, which
    // clears the time and the place in the order.
    CHECK(set("{}") == "null");
    CHECK(library.game("zelda64").wishlist_added_at == 0);
    CHECK(library.document().wishlist_order.empty());

    CHECK(set("{}", "gone") == "! Unknown game.");
    CHECK(set(R"({"backlog":"done"})") == "! Choose a known backlog state.");
    CHECK(set(R"({"collections":["x"]})") == "! Choose an existing collection.");
    CHECK(set(R"({"cover":"x.png"})") == "! Invalid local artwork or display title.");
    CHECK(
        set(R"({"offline":1,"hidden":"true"})") ==
        "! invalid args `value` for command `set_game_preferences`: invalid type: string \"true\", expected a boolean");
}

TEST_CASE("one edit changes all chosen games or none") {
    Library library;
    // ids goes in as a raw JSON array, but the value is quoted, so flags travel as the text "true"
    // or "false". The answer is the number of games chosen, even where nothing changes: the second
    // tag differs only in case, and the first spelling stays.
    auto edit = [&](std::string_view ids, std::string_view action, std::string_view value) {
        return library("bulk_library_edit",
                       fmt::format(R"({{"ids":{},"action":"{}","value":"{}"}})", ids, action, value));
    };
    const auto two = R"(["zelda64","freedoom-1"])";
    CHECK(edit(two, "tag", "Co-op") == "2");
    CHECK(edit(two, "tag", "CO-OP") == "2");
    CHECK(library.game("freedoom-1").tags == std::vector<std::string>{"Co-op"});
    CHECK(edit(two, "wishlist", "true") == "2");
    CHECK(edit(two, "wishlist", "false") == "2");
    // Taking games off the wishlist here keeps their time, unlike replacing the record with {}.
    // The order, not the time, tells what is on the list.
    CHECK(library.game("zelda64").wishlist_added_at > 0);
    CHECK(library.document().wishlist_order.empty());
    CHECK(edit(R"(["zelda64","gone"])", "favorite", "true") == "! Unknown game.");
    CHECK(edit(R"(["zelda64","zelda64"])", "favorite", "true") == "! Invalid or repeated game identifier.");
    CHECK_FALSE(library.game("zelda64").favorite);
    CHECK(edit("[]", "favorite", "true") == "! Select between 1 and 500 games.");
    CHECK(edit(two, "favorite", "yes") == "! Choose a favourite state.");
    CHECK(edit(two, "hidden", "TRUE") == "! Choose a shelf visibility.");
    CHECK(edit(two, "wishlist", "") == "! Choose a wishlist state.");
    CHECK(edit(two, "backlog", "done") == "! Invalid game preference.");
    CHECK(edit(two, "other", "") == "! Unknown bulk library action.");
}

TEST_CASE("the wishlist has ranks, and a removal can be undone") {
    Library library;
    REQUIRE(library("bulk_library_edit",
                    R"({"ids":["zelda64","freedoom-1","angband"],"action":"wishlist","value":"true"})") == "3");
    using Order = std::vector<std::string>;
    auto rank = [&](const char* id, int place) {
        return library("rank_wishlist", fmt::format(R"({{"gameId":"{}","rank":{}}})", id, place));
    };
    // Ranks count from 1 and name the place after the move: angband goes from third to first, then
    // rank 3 puts it last again. With three games, 0 and 4 are the nearest ranks outside.
    CHECK(rank("angband", 1) == "null");
    CHECK(library.document().wishlist_order == Order{"angband", "zelda64", "freedoom-1"});
    CHECK(rank("angband", 3) == "null");
    CHECK(library.document().wishlist_order == Order{"zelda64", "freedoom-1", "angband"});
    for (int place : {0, 4})
        CHECK(rank("zelda64", place) == "! Choose a wishlisted game and a rank within your wishlist.");
    CHECK(rank("gone", 1) == "! Unknown game.");

    auto restore = [&](const char* id, int place, std::uint64_t at = 5) {
        return library("restore_wishlist", fmt::format(R"({{"gameId":"{}","rank":{},"addedAt":{}}})", id, place, at));
    };
    CHECK(restore("zelda64", 1) == "! This wishlist removal can no longer be restored.");
    REQUIRE(library("bulk_library_edit", R"({"ids":["zelda64"],"action":"wishlist","value":"false"})") == "1");
    CHECK(restore("zelda64", 1, now_unix_ms() + 90'000'000) == "! This wishlist removal can no longer be restored.");
    // Two games remain and the restored one makes three, so rank 3 is the last that fits and 4 is
    // refused. The restored game takes the time that is sent, 5, not the clock's.
    CHECK(restore("zelda64", 4) == "! Choose a rank within the restored wishlist.");
    CHECK(restore("zelda64", 3) == "null");
    CHECK(library.document().wishlist_order == Order{"freedoom-1", "angband", "zelda64"});
    CHECK(library.game("zelda64").wishlist_added_at == 5);
}

TEST_CASE("settings are replaced whole") {
    Library library;
    CHECK(library("save_settings", R"({"value":{"closeToTray":false,"offline":false}})") == "null");
    CHECK(library("save_settings", R"({"value":{"view":"list"}})") == "null");
    // What the second call leaves out is not carried over from the first: both switches read true,
    // though the first call sent false.
    CHECK(library.document().settings.view == "list");
    CHECK(library.document().settings.offline);
    CHECK(library.document().settings.close_to_tray);
    CHECK(library("save_settings", R"({"value":{"downloadStart":1440}})") == "! Unsupported display preference.");
    // Loads the folder afresh instead of asking the running store, so it proves that the list view
    // reached the disk and that the refused save did not.
    CHECK((*load(library.folder.path))->document().settings.view == "list");
}

TEST_CASE("pictures and titles of the player's own") {
    Library library;
    const std::string cover = std::string(64, 'a') + ".png", other = std::string(64, 'b') + ".png";
    std::filesystem::create_directory(library.folder / "covers");
    write_text(library.folder / "covers" / cover, "\x89PNG\r\n\x1a\n.");
    write_text(library.folder / "covers" / other, "\xff\xd8 no such picture");
    REQUIRE((*library.store.lock())->preferences->change([&](auto& next) {
        next.games["zelda64"].cover = cover, next.games["angband"].cover = other;
    }));
    const std::string picture = R"("data:image/png;base64,iVBORw0KGgou")";
    // One cover serves as both card and hero, so resetting the card must leave the hero, though
    // both came from the same file. The other game's file is no PNG inside and is left out without
    // spoiling the answer.
    CHECK(library("local_covers") == R"({"zelda64":{"card":)" + picture + R"(,"hero":)" + picture + "}}");
    CHECK(library("reset_local_artwork", R"({"gameId":"zelda64","role":"card"})") == "null");
    CHECK(library("local_covers") == R"({"zelda64":{"hero":)" + picture + "}}");
    CHECK(library("reset_local_artwork", R"({"gameId":"zelda64","role":"Card"})")
              .contains("unknown variant `Card`, expected one of `card`, `hero`, `background`, `logo`"));

    CHECK(library("set_local_game_title", R"({"gameId":"zelda64","title":" Mine "})") == "null");
    CHECK(library.game("zelda64").artwork->title == "Mine");
    CHECK(library("set_local_game_title", R"({"gameId":"zelda64","title":" "})") == "null");
    CHECK_FALSE(library.game("zelda64").artwork->title);
    // The pictures are still reachable through the link, but a linked covers folder is not read.
    std::filesystem::rename(library.folder / "covers", library.folder / "elsewhere");
    std::filesystem::create_directory_symlink("elsewhere", library.folder / "covers");
    CHECK(library("local_covers") == "{}");
}
