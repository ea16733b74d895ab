/*
 * Tests the suggestions and the queue's actions directly on a preferences document held in memory,
 * without store or commands. One helper turns the suggestions into a plain list of ids, another
 * applies an action and gives its refusal as text. The tests name real entries of the catalogue,
 * such as the two halves of Freedoom, and rely on their genres, systems and titles.
 */
#include "base/clock.h"
#include "catalogue/games.h"
#include "discovery/queue.h"
#include "preferences/discovery.h"
#include "support/spelled.h"
#include <algorithm>
#include <doctest/doctest.h>

using namespace discovery;
using preferences::PreferencesDocument;

namespace {

// All that is suggested, best first.
std::vector<std::string> suggested(const PreferencesDocument& document, const GameIds& library = {},
                                   std::string_view seed = "2026-12-25:7") {
    // With the seed fixed by default, two calls differ only through the document and the library
    // they are given.
    const auto found = suggest_games(document, library, seed);
    std::vector<std::string> games;
    for (auto& one : *found) games.push_back(one.game);
    return games;
}

bool has(const std::vector<std::string>& games, std::string_view game) {
    return std::ranges::find(games, game) != games.end();
}

// "" or the refusal.
std::string act(PreferencesDocument& document, std::string_view action, std::optional<std::string> game = {}) {
    // The action works on a copy, so one that is refused halfway leaves the caller's document as
    // it was.
    PreferencesDocument next = document;
    if (auto done = apply_action(next, {}, spelled<Action>(action), game); !done) return done.error().text;
    // This assigns into the same object, so a reference to document.discovery that a test holds
    // shows the new state.
    document = std::move(next);
    return "";
}

}

TEST_CASE("of each title one edition is suggested, and none once the player has met any of them") {
    PreferencesDocument document;
    const auto all = suggested(document);
    std::set<std::string> titles;
    for (auto& id : all) {
        CHECK(catalogue::find_game(id)->category == "Games");
        // The insertion fails when a title is already in the set, which would mean two editions of
        // it.
        CHECK(titles.insert(title_group(*catalogue::find_game(id))).second);
    }
    // Unequal means exactly one of the two, whichever the seed brings forward.
    CHECK(has(all, "freedoom-1") != has(all, "freedoom-2"));  // two halves of one

    document.games = {{"freedoom-2", {.hidden = true}}};      // hides itself only
    CHECK(has(suggested(document), "freedoom-1"));
    document.games.clear();

    // From here on something is known of freedoom-2 alone, and freedoom-1 has to go with it.
    CHECK_FALSE(has(suggested(document, {"freedoom-2"}), "freedoom-1"));
    document.discovery.visited = {"freedoom-2"};
    CHECK_FALSE(has(suggested(document), "freedoom-1"));
    document.discovery = {.excluded_tags = {"Retro"}, .tag_excluded_projects = {"freedoom-2"}};
    CHECK_FALSE(has(suggested(document), "freedoom-1"));
    document.discovery = {};
    for (auto mark : {&preferences::GamePreferences::ignored, &preferences::GamePreferences::wishlist,
                      &preferences::GamePreferences::library_saved}) {
        // The entry is made anew for each mark, so that one mark alone must keep the title out.
        document.games = {{"freedoom-2", {}}};
        document.games["freedoom-2"].*mark = true;
        CHECK_FALSE(has(suggested(document), "freedoom-1"));
    }
}

TEST_CASE("filters keep games out; the player's interests bring others forward") {
    PreferencesDocument document;
    // A reference into the document, so each assignment below counts for the next suggestions. It
    // also puts the fields it does not name back to their defaults.
    auto& wanted = document.discovery;
    const auto all_are = [&](auto&& fits) {
        const auto games = suggested(document);
        // An empty list would pass all_of whatever the filter does.
        CHECK_FALSE(games.empty());
        return std::ranges::all_of(games, [&](auto& id) { return fits(*catalogue::find_game(id)); });
    };
    wanted = {.include_development = false};
    CHECK(all_are([](auto& game) { return game.status == "available"; }));
    wanted = {.managed_only = true};
    CHECK(all_are([](auto& game) { return game.id != "sonic-the-hedgehog-rsdkv4"; }));
    wanted = {.platform = "Nintendo 64"};
    CHECK(all_are([](auto& game) { return game.original == "Nintendo 64"; }));
    wanted.systems = {"Macintosh"};                           // counts in place of the platform
    CHECK(all_are([](auto& game) { return game.original == "Macintosh"; }));
    // Shooter is both wanted and excluded, and the exclusion wins.
    wanted = {.genres = {"Roguelike", "Shooter"}, .excluded_genres = {"Shooter"}};
    CHECK(all_are([](auto& game) { return game.genre == "Roguelike"; }));

    wanted = {};
    // The position of umoria in the list, where a smaller number is better. Were it missing, this
    // would be the length of the list.
    const auto place = [&] {
        const auto games = suggested(document, {"angband"});
        return std::ranges::find(games, "umoria") - games.begin();
    };
    const auto before = place();
    // Angband is in the library from the start. It is the launch that moves umoria forward.
    document.activity["angband"].launches = 1;                // a roguelike, too
    CHECK(place() < before);
    wanted.use_library_interests = false;
    // The place is the old one again although the launch is still recorded.
    CHECK(place() == before);
}

TEST_CASE("a seed always gives the same order, and another one another") {
    const PreferencesDocument document;
    CHECK(suggested(document) == suggested(document));
    CHECK(suggested(document, {}, "2026-12-25:8") != suggested(document));
}

TEST_CASE("the player goes through a queue, decides, and starts the next") {
    const std::string moved = "The discovery queue has moved. Open the current game to continue.",
                      complete = "This discovery queue is complete.";
    PreferencesDocument document;
    // The one favourite makes its genre the player's interest, so below a match by genre must mean
    // "Action adventure" and nothing else.
    document.games["zelda64"].favorite = true;
    auto& record = document.discovery;
    // In an empty queue the cursor is already at the end, so "next" finds it complete.
    CHECK(act(document, "next") == complete);
    CHECK(act(document, "back") == "You are at the beginning of this queue.");
    CHECK(act(document, "start") == "");
    REQUIRE(record.queue.size() == 12);
    CHECK(record.batch == 1);
    CHECK_FALSE(record.matches.empty());
    for (auto& [id, match] : record.matches) {
        CHECK(has(record.queue, id));
        CHECK(match.genre == (catalogue::find_game(id)->genre == "Action adventure"));
    }
    const auto first = record.queue;

    CHECK(act(document, "ignore") == moved);                  // must say which
    // The cursor is at first[0], so a request that names first[1] comes from an outdated view and
    // is refused.
    CHECK(act(document, "next", first[1]) == moved);
    // Each decision also goes on by one game, so these three take the cursor from 0 to 3.
    CHECK(act(document, "ignore", first[0]) == "");
    CHECK(act(document, "follow", first[1]) == "");
    CHECK(act(document, "wishlist", first[2]) == "");
    CHECK(act(document, "start") == "Finish your current queue before starting another.");
    CHECK(document.games[first[0]].ignored);
    CHECK(document.games[first[1]].followed);
    CHECK(document.wishlist_order == std::vector{first[2]});
    const auto wished_at = document.games[first[2]].wishlist_added_at;
    CHECK(wished_at > 0);

    // From 3 back to 2, where the game just wished for stands.
    CHECK(act(document, "back") == "");
    {
        // With the clock an hour ahead, a second stamp would differ clearly from the first.
        // Without it both could fall into the same millisecond.
        const ClocksAhead later(std::chrono::hours(1));
        CHECK(act(document, "wishlist", first[2]) == "");     // changes nothing, and goes on
    }
    CHECK(document.games[first[2]].wishlist_added_at == wished_at);
    CHECK(document.wishlist_order.size() == 1);
    while (record.cursor < 12) REQUIRE(act(document, "next") == "");
    CHECK(act(document, "next") == complete);
    // The game that was passed twice is recorded once, and the order is that of the queue.
    CHECK(record.visited == first);

    CHECK(act(document, "start") == "");
    for (auto& id : record.queue) CHECK_FALSE(has(first, id));
    // The cursor is put at the end by hand, since an unfinished queue would be refused for that
    // reason before the limit shows.
    record.cursor = 12;
    record.batch = 1'000'000;
    CHECK(act(document, "start") == "Discovery queue limit reached.");
    CHECK(act(document, "clear-history") == "");
    // One sum for four values: the three lists are empty and the cursor is back at 0.
    CHECK(record.queue.size() + record.visited.size() + record.matches.size() + record.cursor == 0);
    // Clearing the history does not start the count of queues again.
    CHECK(record.batch == 1'000'000);
}

TEST_CASE("what was not wanted can be brought back, with all editions of its title") {
    PreferencesDocument document;
    document.games = {{"freedoom-1", {.ignored = true}}, {"freedoom-2", {.ignored = true}}};
    document.discovery.visited = {"freedoom-1", "openttd", "freedoom-2"};
    CHECK(act(document, "restore") == "Choose an ignored project.");
    CHECK(act(document, "restore", "gone") == "Unknown PC catalogue project.");
    // It was visited but not ignored, and "restore" is for ignored games only.
    CHECK(act(document, "restore", "openttd") == "This project is no longer ignored.");
    CHECK(act(document, "restore", "freedoom-2") == "");
    CHECK_FALSE(document.games["freedoom-1"].ignored);
    // Both editions leave the visited games, so that the title can be suggested again, while
    // openttd stays.
    CHECK(document.discovery.visited == std::vector<std::string>{"openttd"});
}
