/*
 * Builds a small table of commands from plain functions and calls its rows directly, without a
 * dispatcher. The parameters of a function decide what is read from the JSON arguments and what is
 * fetched from the states, and its result is written back as JSON. The table pins the wording of
 * each refusal, and the last checks pin the order in which refusals come.
 */
#include "core/core.h"
#include <doctest/doctest.h>
#include <stdexcept>

using namespace commands;

namespace {

// The table is strict, so an object with a key other than these two is refused and not trimmed.
struct Pick { std::string id; std::uint64_t created_at = 0; static const json::Record table; };
constinit const json::Record Pick::table = {"Pick", json::strict, {json::required("id", &Pick::id), json::required("createdAt", &Pick::created_at)}};

// The game picks the outcome: a refusal, an exception while the library is held, or the place
// returned as it came.
Result<std::uint64_t> rank(Core&, const std::string& game, std::uint64_t place) {
    if (game == "x") return fail("Unknown game.");
    if (game == "boom") throw std::runtime_error("half done");
    return place;
}
// Takes the store itself, not the locked core. A selection that is missing and one that is null
// both arrive as no value.
Result<std::vector<std::string>> control(Store&, std::string action, std::optional<std::vector<Pick>> selection) {
    std::vector<std::string> seen{action};
    if (selection) for (auto& pick : *selection) seen.push_back(pick.id);
    return seen;
}
void close(const Window&) {}
// The parameter type sets the range: 255 fits in eight bits and 256 is refused while reading.
Result<std::uint64_t> mark(std::uint8_t asset) { return asset; }

// Names are given only for parameters that come from the page, in their order; Core, Store and
// Window take none. The tests address rows by index, so a new row belongs at the end.
constexpr Command rows[] = {
    command<rank>("rank_wishlist", Run::at_once, "gameId", "rank").only("main", "Open the main Tolvu window."),
    command<control>("control_downloads", Run::at_once, "action", "selection"),
    command<close>("close_friends_chat", Run::at_once),
    command<mark>("overlay_marker", Run::task, "assetId"),
};

std::string ask(const States& states, int row, std::string_view arguments, std::string window = "main") {
    Window caller{std::move(window)};
    Invocation call{states, caller, arguments};
    auto answer = rows[row].answer(rows[row], call);
    return answer ? answer->content : "! " + answer.error().text;
}

}

TEST_CASE("a command reads its arguments, then looks at the window, then waits for the library") {
    Store store(Rank::core, "Library busy.");
    States states;
    // The store is not in the states yet, so even a call with good arguments is told to try again.
    CHECK(ask(states, 0, R"({"gameId":"y","rank":2})") == "! Tolvu is still starting. Please try again.");
    states.add(store);
    struct Case { int row; const char* arguments; const char* answer; };
    // Arguments are read in the order of the row, so the first bad one is named. With gameId given
    // twice and rank -2, the complaint is about rank. A bytes payload hurts only a command that
    // wants arguments: row 2 still answers null.
    for (auto& [row, arguments, answer] : {
             Case{0, R"({"gameId":"y","rank":2})", "2"},
             Case{0, R"({"gameId":"x","rank":2})", "! Unknown game."},
             Case{0, R"({"gameId":5,"rank":2})", "! invalid args `gameId` for command `rank_wishlist`: invalid type: integer `5`, expected a string"},
             Case{0, R"({"rank":2})", "! invalid args `gameId` for command `rank_wishlist`: command rank_wishlist missing required key gameId"},
             Case{0, R"({"gameId":"x","rank":-2,"gameId":"y"})", "! invalid args `rank` for command `rank_wishlist`: invalid value: integer `-2`, expected u64"},
             Case{0, "MZ", "! invalid args `gameId` for command `rank_wishlist`: command rank_wishlist expected a value for key gameId "
                           "but the IPC call used a bytes payload"},
             Case{2, "MZ", "null"},
             Case{1, R"({"action":"pause_all"})", R"(["pause_all"])"},
             Case{1, R"({"action":"a","selection":null})", R"(["a"])"},
             Case{1, R"({"action":"a","selection":[{"id":"b","createdAt":4}]})", R"(["a","b"])"},
             Case{1, R"({"action":"a","selection":[{"id":"b","createdAt":4,"x":1}]})",
                  "! invalid args `selection` for command `control_downloads`: unknown field `x`, expected `id` or `createdAt`"},
             Case{2, "{}", "null"},
             Case{3, R"({"assetId":255})", "255"},
             Case{3, R"({"assetId":256})", "! invalid args `assetId` for command `overlay_marker`: invalid value: integer `256`, expected u8"},
         }) CHECK(ask(states, row, arguments) == answer);

    // The exception leaves while the library is held, and from then on the store refuses. This has
    // to follow the table, whose first call is repeated next and now gets the busy sentence.
    CHECK_THROWS(ask(states, 0, R"({"gameId":"boom","rank":2})"));
    CHECK(ask(states, 0, R"({"gameId":"y","rank":2})") == "! Library busy.");
    // The library is still unusable here, yet the window's sentence is the answer, so the window
    // is looked at first. The next check lacks an argument as well, and that is reported before
    // the window.
    CHECK(ask(states, 0, R"({"gameId":"y","rank":2})", "friends-chat") == "! Open the main Tolvu window.");
    CHECK(ask(states, 0, R"({"gameId":"y"})", "friends-chat") == "! invalid args `rank` for command `rank_wishlist`: command rank_wishlist missing required key rank");
}
