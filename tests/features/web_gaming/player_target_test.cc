/*
 * Checks which page a web game's name leads to, which addresses a game may visit from there, and
 * what is told when its first page is refused. Targets are either chosen from a name and two
 * environment variables or built by hand, so that one rule at a time can be changed between
 * checks. The environment belongs to the whole process, so the helper that reads it through the
 * chooser first sets or clears both variables. The last case covers the smaller values a game
 * starts with: its render scale and an emulator core's script.
 */
#include "web_gaming/page_script.h"
#include "web_gaming/player_target.h"
#include "web_gaming/refusal_page.h"
#include "web_gaming/variables.h"
#include <doctest/doctest.h>

using namespace web_gaming;

namespace {

constexpr auto playground = "https://community.tolvu.example/web-games/neural-arena";

// What the player would show, or its refusal, with these variables.
std::string shown(std::string_view name, const char* url = nullptr, const char* title = nullptr) {
    // A null value removes the variable, so that nothing set for an earlier check is left for this
    // one.
    for (auto [variable, value] : {std::pair(variables::url, url), {variables::title, title}})
        value ? ::setenv(variable, value, 1) : ::unsetenv(variable);
    const auto target = choose_target(name, playground);
    // A refusal begins with "! ", so one string comparison covers both outcomes.
    return target ? target->storage + " " + target->start.text() + " " + target->title : "! " + target.error().text;
}

bool visits(const Target& target, std::string_view page) { return may_visit(target, *Address::parse(page)); }

}

TEST_CASE("the name and the environment say what is shown") {
    // One more than the 120 that the refusal for a pinned game names as its limit.
    const std::string long_title(121, 'a');
    CHECK(shown("tolvu-web-browser") == std::string("_web-browser-session ") + playground + " Web Gaming Browser");
    // The browser keeps its own title, so the overlong one is no reason to refuse here, while it
    // is one for "web-game-1" below.
    CHECK(shown("tolvu-web-browser", "games.example", long_title.c_str()) ==
          "_web-browser-session https://games.example/ Web Gaming Browser");
    CHECK(shown("web-game-", "https://games.example/a", " \tArena ") == "web-game- https://games.example/a Arena");
    // An empty title falls back to the address's host.
    CHECK(shown("web-game-1", "https://games.example/a", "") == "web-game-1 https://games.example/a games.example");
    CHECK(shown("web-game-1") == "! Pinned web game URL unavailable.");
    CHECK(shown("web-game-1", "https://games.example", long_title.c_str()).starts_with("! Use text up to 120"));
    CHECK(shown("tic-80") == "tic-80 https://tic80.com/create TIC-80");
    // An address in the environment doesn't make up for a name that is not known.
    for (auto unknown : {"", "web-game-Arena", "--private-session"})
        CHECK(shown(unknown, "https://games.example") == "! No reviewed browser edition for this game.");
}

TEST_CASE("a refused first page is named, with the tick where that helps") {
    Target target{.start = *Address::parse("https://games.example/"), .title = "Cats & <dogs>"};
    const auto told = [&](std::string_view page) {
        return percent_decode(refusal_page(target, *Address::parse(page)));
    };
    const std::string_view tick = "tick “It may lead to other sites”";
    CHECK(told("https://www.games.example/play?token=1").contains(tick));
    // The query is left out of the address that is shown, and with it the token. In the title "&"
    // and "<" become numeric entities; ">" can stay, as it opens no tag.
    CHECK(told("https://www.games.example/play?token=1")
              .contains("<h1>Cats &#38; &#60;dogs> wants to go to https://www.games.example/play</h1>"));
    CHECK_FALSE(told("http://games.example/").contains(tick));
    target.rule = Target::Rule::listed_paths;
    CHECK_FALSE(told("https://www.games.example/").contains(tick));
}

TEST_CASE("a page leads as far as the game's rules") {
    using enum Target::Rule;
    Target target{.start = *Address::parse("https://games.example/play/")};
    // Unless another rule is set, the whole origin is allowed, so the start's path /play/ does not
    // keep the page from the root.
    CHECK(visits(target, "https://games.example/?a#b"));
    // The first four differ from the start in scheme, port, user name or host. The blob address is
    // refused although it names the game's own origin.
    for (auto page : {"http://games.example/", "https://games.example:8443/", "https://me@games.example/",
                      "https://other.example/", "data:text/html,x", "blob:https://games.example/1"})
        CHECK_FALSE(visits(target, page));
    target.rule = public_web;
    CHECK(visits(target, "https://other.example/"));
    CHECK(visits(target, "https://8.8.8.8/"));
    for (auto page : {"http://games.example/", "https://router./", "https://127.0.0.1/", "https://me@games.example/"})
        CHECK_FALSE(visits(target, page));
    target.rule = listed_paths;
    // A listed path matches exactly, so /help?a passes and /help/2 does not. The start's path ends
    // in a slash and therefore covers what lies below it, such as /play/level/2.
    target.paths = {"/help"};
    for (auto page : {"https://games.example/play/", "https://games.example/play/level/2",
                      "https://games.example/help?a"})
        CHECK(visits(target, page));
    for (auto page : {"https://games.example/play", "https://games.example/help/2", "https://other.example/play/"})
        CHECK_FALSE(visits(target, page));
    // Without the slash at its end the start's path also matches exactly; a query makes no
    // difference.
    target.start.path = "/play";
    CHECK(visits(target, "https://games.example/play?level=2"));
    CHECK_FALSE(visits(target, "https://games.example/play/level"));
    CHECK(window_title(*Address::parse("https://games.example:8443/x"), "Arena", true) ==
          "https://games.example:8443 · Arena · Private session · Tolvu");
}

TEST_CASE("how large a game draws, and what a player of emulators starts with") {
    // Whole numbers are kept between 50 and 100, so 49 gives 50 and 150 gives 100. Text that is
    // not wholly a number gives 100, and so does -5. The last value is 2^32 + 1, which would
    // become 1, and then 50, if it were cut to 32 bits.
    for (auto [told, scale] : {std::pair("0", 50), {"49", 50}, {"+75", 75}, {"150", 100}, {" 75", 100}, {"-5", 100},
                               {"7.5", 100}, {"", 100}, {"4294967297", 100}})
        CHECK(render_scale(told) == scale);
    CHECK(core_script("https://web.libretro.com/", "mgba").contains("\"mgba\""));
    // Such names give no script at all, so a quote in a name cannot end the string in which the
    // script holds it.
    for (auto core : {"", "m-gba", "a');alert('"}) CHECK(core_script("https://web.libretro.com/", core).empty());
    CHECK(core_script("https://web.libretro.com/x", "mgba").empty());
}
