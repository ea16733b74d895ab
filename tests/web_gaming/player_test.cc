/*
 * Runs the launcher's player against a scripted web service and judges the browser by what the
 * pages themselves report. WebGame pins a page as a game, starts and stops it by commands, and the
 * page's script answers by requesting "/told?TEXT", which told() reads from the service's list of
 * requests. The tests then compare these reports with the launcher's snapshot, the files on disk
 * and the hosts that were reached. Between two starts the order is stop(), then wait_for_end(),
 * because a launch is refused while a game still runs.
 */
#include "base/clock.h"
#include "support/player.h"
#include <doctest/doctest.h>
#include <fmt/format.h>
#include <set>
#include <thread>

// Web games in the real browser, without a screen. The community service's host has the game; another host of the same
// service is the rest of the web.
namespace {

constexpr std::string_view elsewhere = "https://updates.tolvu.example";

class WebGame {
public:
    explicit WebGame(std::string script) {
        player.service.script("GET /game", {200, "<!doctype html><title>Game</title><script>" + script + "</script>",
                                            {{"Content-Type", "text/html"}}});
        player.service.script("GET /told", {200, ""});
        const std::string pinned = player("web_gaming_pin_game", fmt::format(
            R"({{"title":"Game","url":"{}/game"}})", player.service.endpoints()->community));
        // The id is cut from the reply by position, 25 characters after the first seven, so a
        // change in the order or length of what the command returns breaks each later command
        // here.
        id = pinned.substr(7, 25);
    }
    // The body runs before the members are destroyed, so the player can still take commands. The
    // gaming browser has a fixed id of its own, which stop() does not cover, and the last test
    // leaves it running.
    ~WebGame() {
        stop();
        player("stop_game", R"({"gameId":"tolvu-web-browser"})");
    }

    void start(bool is_private = false) {
        const auto pid = player("launch_browser_game",
                                fmt::format(R"({{"gameId":"{}","privateSession":{}}})", id, is_private));
        // A refusal is a reply that starts with an exclamation mark. REQUIRE ends the test here,
        // before told() would wait its 30 seconds for a page that never opened.
        REQUIRE(!pid.starts_with("!"));
    }
    void stop() { player("stop_game", fmt::format(R"({{"gameId":"{}"}})", id)); }
    // What the page told next by asking for "/told?TEXT".
    std::string told() {
        // The service keeps its whole list of requests, and heard counts those already returned,
        // so two quick reports come out one by one and in order. After 30 seconds the answer is
        // "nothing", which fails the caller's comparison instead of hanging the test.
        for (const auto patience = steady_now() + std::chrono::seconds(30); steady_now() < patience;) {
            const auto all = player.service.asked("GET /told");
            if (all.size() > heard) return all[heard++].query;
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
        return "nothing";
    }
    // Looks for the start of a first entry in the list, as an empty one would read "[]". It
    // therefore tells of any running game, not just this one.
    bool is_running() { return player("snapshot", R"({"includeReleases":false})").contains(R"("running":[{)"); }
    void wait_for_end() {
        // Gives up after 3000 rounds of at least 10 ms, about 30 seconds, without an error; the
        // checks after it have to notice a game that is still there.
        for (int i = 0; i < 3000 && is_running(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }

    Player player;
    std::string id;

private:
    std::size_t heard = 0;
};

// Counts its starts in the two places where games keep what they save, and tells them.
constexpr auto counting = R"(
    const starts = Number(localStorage.starts ?? 0), cookie = document.cookie || 'none';
    localStorage.starts = starts + 1;
    document.cookie = 'starts=' + (starts + 1) + ';max-age=9999';
    fetch('/told?' + starts + '&' + cookie);)";

std::size_t private_folders(const TemporaryFolder& home) {
    // Looks only at the direct children of the home folder, and adds each comparison as 0 or 1.
    std::size_t count = 0;
    for (auto& entry : std::filesystem::directory_iterator(home.path))
        count += entry.path().filename().native().starts_with("tolvu-private-player-");
    return count;
}

}

TEST_CASE("what a web game saved is there again, however it ended, and a private session leaves nothing") {
    WebGame game(counting);
    game.start();
    CHECK(game.told() == "0&none");
    CHECK(game.player("launch_browser_game", fmt::format(R"({{"gameId":"{}"}})", game.id)) ==
          "! Close the tracked game before changing its files.");
    game.stop();                                              // in the moment in which it saved
    game.wait_for_end();
    game.start();
    // The first start stored 1 in both places, and max-age lets the cookie outlive the browser, so
    // the second reads "1&starts=1" and stores 2.
    CHECK(game.told() == "1&starts=1");

    game.player.start();                                      // the launcher is killed; the game goes on
    CHECK(game.is_running());
    game.stop();
    game.wait_for_end();

    game.start(true);
    // The ordinary profile now holds 2, so a private session that shared it would tell
    // "2&starts=2".
    CHECK(game.told() == "0&none");
    game.stop();                                              // leaves its folder
    game.wait_for_end();
    std::this_thread::sleep_for(std::chrono::seconds(1));     // the browser ends after its player
    game.start(true);
    CHECK(game.told() == "0&none");
    // Two private sessions have started by now. One folder means that the first one's leftovers
    // were removed and just the running session has its own.
    CHECK(private_folders(game.player.home) == 1);

    game.stop();
    game.wait_for_end();
    CHECK(game.player("web_gaming_remove_game",
                      fmt::format(R"({{"gameId":"{}","clearSiteData":true}})", game.id)) == "null");
    CHECK_FALSE(std::filesystem::exists(game.player.data() / "browser-games" / game.id));
}

TEST_CASE("no link, script, form, redirect, frame or new window leads out of a game's rules") {
    // Else only a click opens windows. A profile without switches of its own leaves these as they are.
    ::setenv("WEBVIEW2_ADDITIONAL_BROWSER_ARGUMENTS", "--disable-popup-blocking", 1);
    // The script passes through fmt::format, hence the doubled braces. Each of the nine ways gets
    // 400 ms to act, about 3.6 seconds in all. If one of them did lead the page away, the loop
    // would go with it and told() would return "nothing".
    WebGame game(fmt::format(R"js(
        const elsewhere = '{}', wait = time => new Promise(done => setTimeout(done, time));
        const add = (what, members) =>
            document.documentElement.appendChild(Object.assign(document.createElement(what), members));
        let opened;
        onload = async () => {{
            const ways = [
                () => (location = elsewhere + '/script'),
                () => add('a', {{href: elsewhere + '/link'}}).click(),
                () => add('a', {{href: elsewhere + '/window', target: '_blank'}}).click(),
                () => open(elsewhere + '/open'),
                () => (opened = open('/own')),
                () => add('form', {{action: elsewhere + '/form', method: 'post'}}).submit(),
                () => (location = '/redirect'),
                () => add('iframe', {{src: elsewhere + '/frame'}}),
                () => history.back(),
            ];
            for (const way of ways) way(), await wait(400);
            const {{version}} = TolvuNeural;
            await fetch('/told?' + [!!opened, location.pathname, version, __TOLVU_RENDER_SCALE, devicePixelRatio]);
            window.close();
        }};)js", elsewhere));
    auto& service = game.player.service;
    // The redirect starts on the game's own host, so its first request is allowed and only the
    // target in Location lies outside.
    service.script("GET /redirect", {302, "", {{"Location", std::string(elsewhere) + "/redirected"}}});
    // The frame itself may load from elsewhere; what must fail is its attempt to move the top page
    // to "/top".
    service.script(fmt::format("GET {}/frame", elsewhere),
                   {200, fmt::format("<script>top.location = '{}/top'</script>", elsewhere),
                    {{"Content-Type", "text/html"}}});
    // Saved before the start because the page reports the scale that it runs with: 0.58 is
    // expected both in the variable given to it and in devicePixelRatio.
    game.player("web_gaming_save_profile",
                R"({"profile":{"rtxVsr":false,"highPerformanceGpu":false,"webgpuEnabled":false,)"
                R"("backgroundThrottle":false,"autoAttachUpscaler":true,"qualityPreset":"balanced"}})");
    game.start();
    CHECK(game.told() == "true,/game,1,0.58,0.58");
    // A set, since neither the order nor the number of requests matters. Finding "/frame" in it
    // also shows that the other host can be reached, so the absence of "/script", "/link" and the
    // rest is a real result.
    std::set<std::string> reached;
    for (auto& asked : service.asked()) if ("https://" + asked.host == elsewhere) reached.insert(asked.path);
    CHECK(reached == std::set<std::string>{"/frame"});
    // Shows that the redirect was really followed up to the game's own host, and not stopped
    // before it was asked for.
    CHECK_FALSE(service.asked("GET /redirect").empty());
    // The script did get a window object from open('/own'), told as the leading "true", yet
    // nothing was requested for it.
    CHECK(service.asked("GET /own").empty());
    ::unsetenv("WEBVIEW2_ADDITIONAL_BROWSER_ARGUMENTS");
    game.wait_for_end();                                      // by its own window.close()
    CHECK(game.player("snapshot").contains(R"("exitCode":0)"));
}

// Pages can have others loaded ahead, and these are shown without a request that the player could refuse.
TEST_CASE("what came without a request leads back to the game, and nothing is loaded ahead") {
    // The first load sets the mark and leaves for about:blank. Only a second load of the game
    // finds the mark, so "back" proves that the page was loaded again.
    WebGame game("if (localStorage.left) fetch('/told?back'); else localStorage.left = 1, location = 'about:blank';");
    game.start();
    CHECK(game.told() == "back");
    game.stop();
    game.wait_for_end();
    std::this_thread::sleep_for(std::chrono::seconds(1));     // the browser writes what it keeps
    CHECK(text_in(game.player.data() / "browser-games" / game.id / "Default/Preferences")
              .contains(R"("network_prediction_options":2)"));
}

TEST_CASE("the gaming browser remembers where the player was, unless in private") {
    WebGame game(counting);
    // The text in more goes inside the JSON object, so it must be empty or begin with a comma.
    const auto open = [&](std::string_view more) {
        return game.player("web_gaming_open_url", fmt::format(R"({{"url":"community.tolvu.example/game"{}}})", more));
    };
    const std::string arguments = R"(,"title":" Arena ","privateSession":true)";
    // The third argument names another caller, "game-overlay", which may not open addresses.
    CHECK(game.player("web_gaming_open_url", R"({"url":"https://games.example"})", "game-overlay").starts_with("!"));
    REQUIRE(!open(arguments).starts_with("!"));
    CHECK(game.told() == "0&none");
    // The private page is open, yet its address and title are missing from the history.
    CHECK(game.player("snapshot").contains(R"("history":[],"browserRunning":true)"));
    CHECK(open("") == "! Close the tracked game before changing its files.");
    CHECK(game.player("web_gaming_clear_data", R"({"clearHistory":true,"clearSessionStorage":true})") ==
          "! Close the tracked game before changing its files.");
    game.player("stop_game", R"({"gameId":"tolvu-web-browser"})");
    game.wait_for_end();
    REQUIRE(!open("").starts_with("!"));
    // The private session stored 1 in its own place, so the ordinary profile still begins at 0.
    CHECK(game.told() == "0&none");
    // Without a title in the command, the history shows the host of the address.
    CHECK(game.player("snapshot").contains(R"("title":"community.tolvu.example")"));
    game.player("stop_game", R"({"gameId":"tolvu-web-browser"})");
    game.wait_for_end();
    // The browser may need a moment more than its player.
    CHECK(game.player("web_gaming_clear_data", R"({"clearHistory":true,"clearSessionStorage":true})")
              .contains(R"("history":[],"browserRunning":false)"));
    REQUIRE(!open("").starts_with("!"));
    // The ordinary session before this one stored 1, so "0&none" shows that clearing reached both
    // localStorage and the cookies; otherwise it would be "1&starts=1".
    CHECK(game.told() == "0&none");
}
