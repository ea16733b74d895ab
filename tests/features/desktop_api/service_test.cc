/*
 * Connects tools and games to the desktop API through page requests, then talks to the port each
 * one was given: a line of JSON with a token goes in and one line comes back. An access made
 * without a game may list the library, and one made for a game may set that game's overlay panel
 * and ask whether it is in view. Library holds a profile, the service and the game in view, and
 * lets a test edit the core under the store's lock. The last case runs the same exchange with a
 * launcher, a game and an overlay, and then searches the home folder for the token.
 */
#include "desktop_api/service.h"
#include "base/clock.h"
#include "catalogue/recipes.h"
#include "library/document.h"
#include "support/gamer.h"
#include "support/installation.h"
#include "support/profile.h"
#include "support/web_server.h"
#include <doctest/doctest.h>

using desktop_api::Access;

namespace {

struct Library : Profile {
    std::optional<std::string> in_view;                       // below the overlay
    // The service asks through this function each time, so a test changes the game in view by
    // assigning to the field above.
    desktop_api::Service service{store, [this] { return in_view; }};

    Library() { states.add(service); }
    // The lock is held for as long as the edit runs, because the service works on the same store.
    template <class F> void change(F&& edit) {
        auto core = store.lock();
        edit(**core);
    }
    Access connect(std::string_view arguments = "{}") {
        // A refusal such as "! Unknown game edition." is not an Access, so value() fails the test
        // here instead of handing on an empty one.
        return json::read<Access>((*this)("desktop_api_connect", arguments)).value();
    }
};

// `more` are the members after the method's name.
std::string call(const Access& access, std::string_view method, std::string_view more = "") {
    // The extra members are pasted in behind the method, so they begin with a comma:
    // `,"after":"a"` ends up as {"token":"...","method":"library.list","after":"a"}.
    const auto line = fmt::format(R"({{"token":"{}","method":"{}"{}}})", access.token, method, more);
    return support::exchange(access.port, line + "\n");
}

// An empty answer means that nobody replied on the port. It is asked repeatedly because closing
// may take a moment, with the one method that both kinds of access offer.
bool is_closed(const Access& access) { return soon([&] { return call(access, "api.describe").empty(); }); }

library::Entry imported(std::string id, std::string version = "") {
    return {.game_id = id, .title = id, .now = {.sha256 = std::string(64, 'a'), .version_label = std::move(version)}};
}

constexpr std::string_view invalid = "{\"error\":\"invalid_request\"}\n", done = "{\"ok\":true}\n";

}

TEST_CASE("a tool reads the library page by page") {
    Library library;
    const auto tool = library.connect();
    CHECK(call(tool, "api.describe") == R"({"apiVersion":1,"methods":{"api.describe":[],)"
                                        R"("library.list":["after","includeBuild","includeSetupPackage"]}})" "\n");
    CHECK(call(tool, "library.list") == "{\"items\":[],\"nextAfter\":null}\n");
    CHECK(call(tool, "overlay.clear") == "{\"error\":\"method_unavailable\"}\n");

    // Gives "b" a setup mode; the second listing below shows its setup package.
    const catalogue::SupportFor wizard("b", {.mode = "setup"});
    library.change([&](Core& core) {
        auto installed = install(library.folder / "b", "1.2", 7);
        installed.digest = "f00";
        installed.dependency = {.asset_id = 8, .sha256 = "ba5e"};
        REQUIRE(put_game(*core.library, "b", {{installed, {}}}));
        REQUIRE(library::put_library_entry(*core.library, imported("a", " ")));
        REQUIRE(library::put_library_entry(*core.library, imported("c", " 3 ")));
    });
    // A null option counts as left out, so no build is listed. A label of blanks becomes a null
    // version, while " 3 " keeps its blanks. Items come in the order of their ids, not in the
    // order they were added.
    CHECK(call(tool, "library.list", R"(,"includeBuild":null)") ==
          R"({"items":[{"id":"a","kind":"imported","title":"a","version":null},)"
          R"({"id":"b","kind":"managed","title":"b","version":"1.2"},)"
          R"({"id":"c","kind":"imported","title":"c","version":" 3 "}],"nextAfter":null})" "\n");
    // "after" excludes the id it names, so the list starts with "b". Imported entries have no
    // build or setup package and say so with null rather than by leaving the member out.
    CHECK(call(tool, "library.list", R"(,"after":"a","includeBuild":true,"includeSetupPackage":true)") ==
          R"({"items":[{"build":{"archiveSha256":"f00","assetId":7,"dependency":{"archiveSha256":"ba5e","assetId":8}},)"
          R"("id":"b","kind":"managed","setupPackage":{"archiveSha256":"f00","assetId":7,"version":"1.2"},)"
          R"("title":"b","version":"1.2"},)"
          R"({"build":null,"id":"c","kind":"imported","setupPackage":null,"title":"c","version":" 3 "}],)"
          R"("nextAfter":null})" "\n");

    // Adds 247 entries to the three above, 250 in all, which takes more than two pages of a
    // hundred.
    library.change([&](Core& core) {
        std::vector<std::shared_ptr<const library::Entry>> many;
        for (int i = 0; i < 247; ++i)
            many.push_back(std::make_shared<library::Entry>(imported(fmt::format("d-{:03}", i))));
        REQUIRE(library::add_library_entries(*core.library, many));
    });
    std::vector<std::size_t> pages;
    std::set<std::string> games;
    // The first round runs because there are no pages yet, and its empty "after" starts at the
    // beginning. Later rounds pass on "nextAfter", and a null there empties the string and ends
    // the loop.
    for (std::string after; pages.empty() || !after.empty();) {
        const auto page = json::read<json::Value>(call(tool, "library.list", fmt::format(R"(,"after":"{}")", after)));
        const auto& items = *page->find<json::Array>("items");
        pages.push_back(items.size());
        for (auto& item : items) games.insert(*item.find<std::string>("id"));
        const auto* next = page->find<std::string>("nextAfter");
        after = next ? *next : "";
    }
    CHECK(pages == std::vector<std::size_t>{100, 100, 50});
    // The pages add up to 250, and 250 different ids mean that none was repeated or skipped
    // between two pages.
    CHECK(games.size() == 250);
}

TEST_CASE("whoever has no token, or asks in another form, learns nothing") {
    Library library;
    const auto tool = library.connect(), other = library.connect();
    CHECK(tool.port != other.port);
    // A token is valid on its own port alone; the other tool's token is real, but refused here.
    CHECK(call({tool.id, tool.port, other.token}, "library.list") == invalid);
    CHECK(call({tool.id, tool.port, ""}, "library.list") == invalid);
    // An unknown member, a repeated one, a wrong type and text after the object are all answered
    // with the same error, as is a wrong token, so the caller is not told which it was.
    for (auto more : {R"(,"more":1)", R"(,"method":"library.list")", R"(,"includeBuild":"true")", R"(,"after":1)", "}"})
        CHECK_MESSAGE(call(tool, "library.list", more) == invalid, more);
    CHECK(support::exchange(tool.port, fmt::format("{{\"token\":\"{}\"}}\n", tool.token)) == invalid);
    // The values may also come as a list in a fixed order, with null for options left out, and the
    // line may end with a carriage return before the newline.
    const auto listed = fmt::format("[\"{}\",\"library.list\",null,null,null,null]\r\n", tool.token);
    CHECK(support::exchange(tool.port, listed) == "{\"items\":[],\"nextAfter\":null}\n");
}

TEST_CASE("a game keeps its last good panel, and knows whether the player looks at it") {
    Library library;
    library.change([](Core& core) { REQUIRE(library::put_library_entry(*core.library, imported("a"))); });
    const auto game = library.connect(R"({"gameId":"a"})");
    CHECK(call(game, "api.describe") ==
          R"({"apiVersion":1,"methods":{"api.describe":[],"overlay.clear":[],)"
          R"("overlay.set":["title","body","conversationHandle"],"overlay.status":[]}})" "\n");
    // An access for a game has no library methods, just as a tool has no overlay methods.
    CHECK(call(game, "library.list") == "{\"error\":\"method_unavailable\"}\n");
    // Reads the panels directly from the service, with the core locked, to see what is stored
    // rather than what the game is told.
    const auto panels = [&](std::string_view of = "a") {
        std::vector<desktop_api::Panel> shown;
        library.change([&](Core& core) { shown = library.service.integration_panels_for_game(core, of); });
        return json::compact(shown);
    };
    // An empty handle leaves the member out, because an empty one in the request would be judged
    // as a handle.
    const auto set = [&](const std::string& title, const std::string& body, const std::string& handle) {
        return call(game, "overlay.set", fmt::format(R"(,"title":"{}","body":"{}"{})", title, body,
            handle.empty() ? "" : fmt::format(R"(,"conversationHandle":"{}")", handle)));
    };
    auto times = [](int count, std::string_view one) {
        std::string all;
        for (int i = 0; i < count; ++i) all += one;
        return all;
    };
    CHECK(set(" Wind ", "Light", "") == done);
    CHECK(panels() == R"([{"body":"Light","title":" Wind "}])");
    // The limits are 100 characters for a title and 4000 for a body, counted as characters: each
    // "ö" takes two bytes, so this title is 200 bytes long and still accepted.
    CHECK(set(times(100, "ö"), times(4'000, "ö"), "kim-0") == done);
    const auto good = panels();
    CHECK(good.contains(R"("conversationHandle":"kim-0")"));
    // One character over each limit, then texts with nothing visible in them. The escaped "\\n"
    // reaches the service as a JSON newline and counts as blank.
    for (auto& [title, body] : std::initializer_list<std::pair<std::string, std::string>>{
             {times(101, "x"), "x"}, {"x", times(4'001, "x")}, {" ", "x"}, {"x", "\\n"}, {"", "x"}})
        CHECK(set(title, body, "") == "{\"error\":\"invalid_panel\"}\n");
    // Refused are a capital letter, nothing after the hyphen, a digit at the start, and no hyphen
    // at all, short or long.
    for (auto handle : {"Kim-0", "kim-", "0kim", "kim", "k12345678901234567890123456789012"})
        CHECK_MESSAGE(set("x", "x", handle) == "{\"error\":\"invalid_handle\"}\n", handle);
    // None of the refused panels replaced the good one.
    CHECK(panels() == good);
    CHECK(panels("b") == "[]");
    CHECK(call(game, "overlay.clear") == done);
    CHECK(call(game, "overlay.clear") == done);
    CHECK(panels() == "[]");

    CHECK(call(game, "overlay.status") == "{\"active\":false}\n");
    // Another game in view does not make this one active; the id has to be its own.
    library.in_view = "b";
    CHECK(call(game, "overlay.status") == "{\"active\":false}\n");
    library.in_view = "a";
    CHECK(call(game, "overlay.status") == "{\"active\":true}\n");
}

TEST_CASE("a line ends with the player's word or sign-in, and eight are enough") {
    Library library;
    const auto& ask = library;
    CHECK(ask("desktop_api_connect", R"({"gameId":"nothing"})") == "! Unknown game edition.");
    std::vector<Access> tools;
    for (int i = 0; i < 8; ++i) tools.push_back(library.connect());
    CHECK(ask("desktop_api_connect") == "! Disconnect a tool before adding another (maximum eight).");
    // An unknown id is not an error, and it must not end any of the lines that exist.
    CHECK(ask("desktop_api_disconnect", R"({"id":"nobody"})") == "null");
    CHECK(ask("desktop_api_disconnect", fmt::format(R"({{"id":"{}"}})", tools[0].id)) == "null");
    CHECK(is_closed(tools[0]));
    CHECK(call(tools[1], "library.list").starts_with("{\"items\""));
    // Fills the place that was freed, so that eight lines are open again when the player changes.
    tools[0] = library.connect();

    // A renewed session keeps them, another player does not.
    library.change([](Core& core) { core.sessions->account->token = std::string(64, 'c'); });
    CHECK(call(tools[0], "library.list").starts_with("{\"items\""));
    // A new identity stands for another player. Connecting still works although eight lines were
    // open, so those of the previous player no longer take up places.
    library.change([](Core& core) { ++core.sessions->identity; });
    const auto next = library.connect();
    for (auto& tool : tools) CHECK(is_closed(tool));
    CHECK(call(next, "library.list").starts_with("{\"items\""));

    const auto last = library.connect();
    // Without an id, all lines of the player are ended at once.
    CHECK(ask("desktop_api_disconnect") == "null");
    CHECK(is_closed(next));
    CHECK(is_closed(last));

    const auto forgotten = library.connect();
    // Signing out has to close an open line by itself; the refused connect that follows does not
    // add one.
    library.change([](Core& core) { core.sessions->account.reset(); });
    CHECK(ask("desktop_api_connect") == "! Sign in again to connect a tool.");
    CHECK(is_closed(forgotten));
}

TEST_CASE("the overlay shows what the game below it tells, and no token stays anywhere") {
    Gamer gamer;
    // Where the sample cannot be installed there is nothing to launch, so the case ends without
    // checks.
    if (!gamer.install_sample()) return;
    gamer.configure(R"({"enabled":true})");
    const auto game = json::read<Access>(gamer("desktop_api_connect", R"({"gameId":"paper-boats"})")).value();
    // The panel is set before the game is launched and has to be there once the overlay opens;
    // until then the game is told that it is not in view.
    CHECK(call(game, "overlay.set", R"(,"title":"Wind","body":"From the west")") == done);
    CHECK(call(game, "overlay.status") == "{\"active\":false}\n");
    gamer.show(gamer("launch_game", R"({"gameId":"paper-boats"})"));
    gamer.press();
    REQUIRE(soon([&] { return gamer.overlay().ends_with(" focused"); }));
    CHECK(gamer("overlay_overview", "{}", over_game)
              .contains(R"("pluginPanels":[{"body":"From the west","title":"Wind"}])"));
    CHECK(soon([&] { return call(game, "overlay.status") == "{\"active\":true}\n"; }));
    CHECK(gamer.press_until([&] { return gamer.overlay().empty(); }));
    CHECK(call(game, "overlay.status") == "{\"active\":false}\n");

    // The launcher finishes before the search, so files written on its way out are searched as
    // well.
    gamer.launcher->finish();
    CHECK(call(game, "overlay.status").empty());
    CHECK_FALSE(gamer.launcher->errors().contains(game.token));
    for (auto& file : std::filesystem::recursive_directory_iterator(gamer.home.path))
        if (file.is_regular_file()) CHECK_FALSE_MESSAGE(text_in(file.path()).contains(game.token), file.path());
}
