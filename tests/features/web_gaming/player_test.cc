/*
 * Drives web games through the player's commands and watches the browser from outside, with a
 * scripted service in place of the web. A page reports by asking for /told?TEXT, and the tests
 * read these reports one after the other. What pages cannot tell is read from the service's list
 * of requests, the browser's port for developer tools, the player's snapshot and the folders on
 * disk. One fixture pins the game, starts and stops it and clears its data away at the end.
 * Environment variables for the browser have to be set before that fixture is made.
 */
#include "base/address.h"
#include "json/read.h"
#include "support/player.h"
#include "support/soon.h"
#include <algorithm>
#include <csignal>
#include <curl/curl.h>
#include <doctest/doctest.h>
#include <fmt/format.h>
#include <set>

// Web games in the real browser, without a screen. The community service's host has the game; another host of the same
// service is the rest of the web.
using namespace std::string_literals;

namespace {

// The scripted service records requests to this host too, so a test can tell an address that was
// reached from one that was refused on the way.
constexpr std::string_view elsewhere = "https://updates.tolvu.example";

// Without switches of its own, so that a test can give the browser others.
constexpr auto plain_profile =
    R"({"profile":{"rtxVsr":false,"highPerformanceGpu":false,"webgpuEnabled":false,"backgroundThrottle":false,)"
    R"("autoAttachUpscaler":true,"qualityPreset":"balanced"}})";

// A pinned game whose page runs the given script, together with the player that starts it and the
// service that answers it. Pinning does not start the game, so a test can add further replies or
// save a profile first.
class WebGame {
public:
    explicit WebGame(std::string script) {
        player.service.script("GET /game", {200, "<!doctype html><title>Game</title><script>" + script + "</script>",
                                            {{"Content-Type", "text/html"}}});
        // The body is empty because the query alone carries the message. An answer is still
        // needed: scripts that wait for their fetch go on only when it has come.
        player.service.script("GET /told", {200, ""});
        const std::string pinned = player("web_gaming_pin_game", fmt::format(
            R"({{"title":"Game","url":"{}/game"}})", player.service.endpoints()->community));
        // The id is cut out by position, 25 characters after the first seven, so this holds only
        // while the answer starts with the id.
        id = pinned.substr(7, 25);
    }
    ~WebGame() {
        // A test may have left the pinned game or the gaming browser running. Both are stopped,
        // and their end is awaited, before the folder they write to is removed.
        stop();
        player("stop_game", R"({"gameId":"tolvu-web-browser"})");
        soon([&] { return !is_running(); });
        soon([&] {                                            // a browser that was killed leaves others that still write
            std::error_code busy;
            // A file that is written meanwhile can make the removal fail, so it is repeated until
            // it reports no error.
            std::filesystem::remove_all(player.data() / "browser-games", busy);
            return !busy;
        }, std::chrono::seconds(10));
    }

    void start(bool is_private = false) {
        const auto pid = player("launch_browser_game",
                                fmt::format(R"({{"gameId":"{}","privateSession":{}}})", id, is_private));
        // A refusal starts with "!". The test ends here then, as it would otherwise wait for
        // reports from a page that never opened.
        REQUIRE(!pid.starts_with("!"));
    }
    void stop() { player("stop_game", fmt::format(R"({{"gameId":"{}"}})", id)); }
    // What the page told next by asking for "/told?TEXT".
    std::string told() {
        // The service keeps the requests it got, so this waits until there are more than were
        // already read and returns the oldest unread one. If none comes in time the text is
        // "nothing", which no test expects.
        return soon([&] { return player.service.asked("GET /told").size() > heard; })
                   ? player.service.asked("GET /told")[heard++].query : "nothing";
    }
    // The pages of the browser's windows, as it tells them on its port for developer tools.
    std::vector<std::string> windows() {
        // The browser was told to choose a free port and writes it on the first line of this file.
        // atoi stops at the end of that line, and gives 0 while there is no file text to read.
        const std::string port = text_in(player.data() / "browser-games" / id / "DevToolsActivePort");
        std::string answer;
        CURL* request = curl_easy_init();
        const std::string address = fmt::format("http://127.0.0.1:{}/json/list", std::atoi(port.c_str()));
        curl_easy_setopt(request, CURLOPT_URL, address.c_str());
        curl_easy_setopt(request, CURLOPT_WRITEDATA, &answer);
        // libcurl takes a returned number other than the one it passed as a failure, hence the
        // comma: append first, then return the count. The ignored argument is the size of one
        // item, which is always 1.
        const auto take = [](char* bytes, std::size_t, std::size_t count, void* into) {
            return static_cast<std::string*>(into)->append(bytes, count), count;
        };
        // The option is passed as a variadic argument, where a lambda would not turn into a
        // function pointer by itself; the plus does it.
        curl_easy_setopt(request, CURLOPT_WRITEFUNCTION, +take);
        curl_easy_perform(request);
        curl_easy_cleanup(request);
        std::vector<std::string> pages;
        // An answer that cannot be read counts as an empty list, so a caller can ask again until
        // the browser is up. Frames and workers are listed as well, and only entries of type
        // "page" are windows.
        for (auto& target : json::read<json::Array>(answer).value_or(json::Array()))
            if (*target.find<std::string>("type") == "page") pages.push_back(*target.find<std::string>("url"));
        return pages;
    }
    // A list that is not empty goes on with an object, so the brace after the bracket decides. It
    // stands for whichever game is running, which is why the tests of the gaming browser can use
    // it too.
    bool is_running() { return player("snapshot", R"({"includeReleases":false})").contains(R"("running":[{)"); }
    void wait_for_end() {
        CHECK(soon([&] { return !is_running(); }));
    }

    Player player;
    std::string id;

private:
    // Counts on when the game is started again, so that told() never returns a report from an
    // earlier start twice.
    std::size_t heard = 0;
};

// Counts its starts in the two places where games keep what they save, and tells them.
constexpr auto counting = R"(
    const starts = Number(localStorage.starts ?? 0), cookie = document.cookie || 'none';
    localStorage.starts = starts + 1;
    document.cookie = 'starts=' + (starts + 1) + ';max-age=9999';
    fetch('/told?' + starts + '&' + cookie);)";

// A private session has its folder directly in the home folder, outside browser-games, so this
// number shows whether one is still there.
std::size_t private_folders(const TemporaryFolder& home) {
    std::size_t count = 0;
    for (auto& entry : std::filesystem::directory_iterator(home.path))
        count += entry.path().filename().native().starts_with("tolvu-private-player-");
    return count;
}

}

// A report names the starts counted in local storage, then the cookie. "0&none" is a page without
// a past, and "1&starts=1" shows that both places were kept.
TEST_CASE("what a web game saved is there again, however it ended, and a private session leaves nothing") {
    WebGame game(counting);
    game.start();
    CHECK(game.told() == "0&none");
    // Refused because the game is still running, not because of its arguments: privateSession may
    // be left out.
    CHECK(game.player("launch_browser_game", fmt::format(R"({{"gameId":"{}"}})", game.id)) ==
          "! Close the tracked game before changing its files.");
    game.stop();                                              // in the moment in which it saved
    game.wait_for_end();
    game.start();
    CHECK(game.told() == "1&starts=1");

    game.player.start();                                      // the launcher is killed; the game goes on
    CHECK(game.is_running());
    // The player that was started anew has to know the running game again, as it is the one asked
    // to stop it.
    game.stop();
    game.wait_for_end();

    game.start(true);
    // Two starts were counted before, so 0 shows that a private session does not see the ordinary
    // data either.
    CHECK(game.told() == "0&none");
    CHECK(private_folders(game.player.home) == 1);
    game.stop();
    CHECK(soon([&] { return private_folders(game.player.home) == 0; }));
    game.wait_for_end();
    CHECK(game.player("web_gaming_remove_game",
                      fmt::format(R"({{"gameId":"{}","clearSiteData":true}})", game.id)) == "null");
    // Entries beside the game's own folder count as well, so nothing of the game may stay here.
    CHECK(std::filesystem::is_empty(game.player.data() / "browser-games"));
}

TEST_CASE("a busy page keeps no browser open, and one that is killed leaves nothing") {
    // After its report the page never gives its thread back, so it cannot take part in being
    // closed.
    WebGame game("fetch('/told?busy').then(() => { for (;;); })");
    const auto left = [&] {
        const auto in_home = std::filesystem::directory_iterator(game.player.home.path);
        return std::ranges::count_if(in_home, [](auto& entry) {
            return entry.path().filename().native().starts_with("org.chromium.");
        });
    };
    // The same game runs twice, first stopped through the player and then killed. Each round needs
    // the count to be back at 0, or the next would find 2.
    for (bool is_killed : {false, true}) {
        game.start();
        CHECK(game.told() == "busy");
        CHECK(left() == 1);
        // The lock is a symbolic link whose target is no file but a text, so it is read and not
        // followed. A computer's name may have hyphens of its own: in "my-pc-4321" only the part
        // after the last one is the process.
        const std::string mark = std::filesystem::read_symlink(       // "COMPUTER-PID"
            game.player.data() / "browser-games" / game.id / "SingletonLock");
        // SIGKILL cannot be caught, so the browser has no chance to remove its temporary entry
        // itself.
        if (is_killed) ::kill(std::stoi(mark.substr(mark.rfind('-') + 1)), SIGKILL);
        else game.stop();
        game.wait_for_end();
        CHECK(left() == 0);
    }
}

TEST_CASE("no link, script, form, redirect, frame or new window leads out of a game's rules") {
    const TemporaryFolder programs;                           // that addresses can start
    // Copied into a string, since the text that getenv returns may not outlast the setenv below.
    const std::string path = std::getenv("PATH");
    for (auto name : {"xdg-open", "xdg-email"}) {
        // A script that is started leaves a file beside itself, so the folder keeps exactly two
        // entries as long as no address starts a program.
        write_text(programs / name, "#!/bin/sh\n: > \"$0.started\"");
        std::filesystem::permissions(programs / name, std::filesystem::perms::owner_all);
    }
    ::setenv("PATH", (programs.path.native() + ":" + path).c_str(), 1);
    // Else only a click opens windows.
    ::setenv("WEBVIEW2_ADDITIONAL_BROWSER_ARGUMENTS", "--disable-popup-blocking --remote-debugging-port=0", 1);
    // Tries the ways out one after the other, with 400 ms for each to begin or be refused before
    // the next one takes its place. Then the page has to be there still: it asks for /look, so
    // that the test can list the windows, reports what it sees and closes itself. Braces are
    // doubled because the text goes through fmt::format.
    WebGame game(fmt::format(R"js(
        const elsewhere = '{}', wait = time => new Promise(done => setTimeout(done, time));
        const add = (what, members) =>
            document.documentElement.appendChild(Object.assign(document.createElement(what), members));
        let opened;
        onload = async () => {{
            const ways = [
                () => (location = elsewhere + '/script'),
                () => (location = 'mailto:a@b.example'),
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
            await fetch('/look');
            const {{version}} = TolvuNeural;
            await fetch('/told?' + [
                !!opened, location.pathname, version, __TOLVU_RENDER_SCALE, devicePixelRatio, navigator.webdriver]);
            window.close();
        }};)js", elsewhere));
    auto& service = game.player.service;
    std::vector<std::string> windows;
    const std::string frame = fmt::format("GET {}/frame", elsewhere);
    // Runs while the page waits for the answer, so the windows are listed after the last attempt
    // and before window.close(). The frame is awaited first because its own script tries to lead
    // the top window away.
    service.script("GET /look", [&](auto&) {
        soon([&] { return !service.asked(frame).empty(); });
        return windows = game.windows(), support::Reply{};
    });
    // This address is on the game's own host, so the request itself is allowed and the refusal has
    // to come at the place it leads to.
    service.script("GET /redirect", {302, "", {{"Location", std::string(elsewhere) + "/redirected"}}});
    service.script(frame, {200, fmt::format("<script>top.location = '{}/top'</script>", elsewhere),
                           {{"Content-Type", "text/html"}}});
    game.player("web_gaming_save_profile", plain_profile);
    game.start();
    // In order: open() returned an object, the page is still the game's, the version, then the
    // scale as the script and as the browser give it, and no sign of automation although the port
    // for developer tools is open. The scale is below 1 with the profile saved above, whose preset
    // is "balanced".
    CHECK(game.told() == "true,/game,1,0.58,0.58,false");
    std::set<std::string> reached;
    for (auto& asked : service.asked()) if ("https://" + asked.host == elsewhere) reached.insert(asked.path);
    // The frame may load, but neither its attempt on the top window nor another way out got as far
    // as a request.
    CHECK(reached == std::set<std::string>{"/frame"});
    CHECK_FALSE(service.asked("GET /redirect").empty());
    // The page was given a window object, as "true" told above, yet that window never asked for
    // its address.
    CHECK(service.asked("GET /own").empty());
    CHECK(std::distance(std::filesystem::directory_iterator(programs.path), {}) == 2);
    ::setenv("PATH", path.c_str(), 1);
    ::unsetenv("WEBVIEW2_ADDITIONAL_BROWSER_ARGUMENTS");
    game.wait_for_end();                                      // by its own window.close()
    // One window is left, with the game in it, so none of the attempts kept a second one open.
    CHECK(windows == std::vector{service.endpoints()->community + "/game"});
    CHECK(game.player("snapshot").contains(R"("exitCode":0)"));
}

TEST_CASE("a page saves no file of its own accord in a private session") {
    // The reply to /save is an attachment, so the browser does not leave the page and the timer
    // can still report. By then the download has had a second to begin.
    WebGame game("location = '/save'; setTimeout(() => fetch('/told?later'), 1000)");
    game.player.service.script("GET /save", {200, "level 9", {{"Content-Type", "application/octet-stream"},
                                                              {"Content-Disposition", "attachment; filename=save"}}});
    const auto saved = game.player.home / "Downloads/save";
    for (bool is_private : {false, true}) {
        game.start(is_private);
        CHECK(game.told() == "later");
        // Only the ordinary session waits for the file. For the private one the removal below
        // shows that there is none.
        CHECK((is_private || soon([&] { return std::filesystem::exists(saved); })));
        game.stop();
        game.wait_for_end();
        // remove() returns whether there was a file: true after the ordinary session, false after
        // the private one. It also takes the first round's file away, so that the second cannot
        // mistake it for its own.
        CHECK(std::filesystem::remove(saved) != is_private);
    }
}

// It takes a screenshot. The browser would open its tools over the game.
TEST_CASE("F12 is kept from the browser, also in frames of other sites and in theirs") {
    WebGame game("");
    auto& service = game.player.service;
    // Another host than the game's, so the frame is a page of another site and can reach the top
    // page only by a message.
    const std::string outer = service.endpoints()->blobs + "/outer";
    const auto show = [&](std::string_view address, std::string content) {
        service.script(fmt::format("GET {}", address),
                       {200, "<!doctype html>" + std::move(content), {{"Content-Type", "text/html"}}});
    };
    // The event can be cancelled, so defaultPrevented turns true if something in the frame took
    // the key before the script looks. The text has no double quotes because one copy of it stands
    // inside an src attribute that uses them.
    const auto press = [](std::string_view name) {
        return fmt::format("<script>const key = new KeyboardEvent('keydown', {{key: 'F12', cancelable: true}});"
                           "dispatchEvent(key); top.postMessage('{}-' + key.defaultPrevented, '*')</script>", name);
    };
    show("/game", fmt::format("<script>onmessage = told => fetch('/told?' + told.data)</script>"
                              "<iframe src='{}'></iframe>", outer));
    // The inner page comes from a data address in a sandbox and has an origin of its own, so no
    // request to the service could be used to change it.
    show(outer, press("outer") + fmt::format("<iframe sandbox=allow-scripts src=\"data:text/html,{}\"></iframe>",
                                             press("inner")));
    game.start();
    // The two frames report in no fixed order, so the reports are compared as a set.
    CHECK(std::set{game.told(), game.told()} == std::set<std::string>{"inner-true", "outer-true"});
}

TEST_CASE("a game whose first page lies elsewhere says so") {
    ::setenv("WEBVIEW2_ADDITIONAL_BROWSER_ARGUMENTS", "--remote-debugging-port=0", 1);
    WebGame game("");
    game.player.service.script("GET /game", {302, "", {{"Location", std::string(elsewhere) + "/moved"}}});
    game.player("web_gaming_save_profile", plain_profile);
    game.start();
    CHECK(soon([&] {                                          // in a page of its own, not only on the way there
        const auto windows = game.windows();
        // The page is a data address, whose text is percent-encoded, so it is decoded before the
        // search.
        return windows.size() == 1 && windows[0].starts_with("data:") &&
               percent_decode(windows[0]).contains(std::string(elsewhere) + "/moved");
    }));
    // The address is named to the player without having been asked for.
    CHECK(game.player.service.asked(fmt::format("GET {}/moved", elsewhere)).empty());
    ::unsetenv("WEBVIEW2_ADDITIONAL_BROWSER_ARGUMENTS");
}

TEST_CASE("a browser that ends at once is told apart from a game that was closed; features are switched off together") {
    const TemporaryFolder programs;
    // Takes the browser's place: it writes its arguments beside itself, one on each line, and
    // fails at once without a window.
    write_text(programs / "chromium", "#!/bin/sh\nprintf '%s\n' \"$@\" > \"$0.told\"\nexit 1\n");
    ::setenv("WEBVIEW2_ADDITIONAL_BROWSER_ARGUMENTS", "--disable-features=Translate --mute-audio", 1);
    std::filesystem::permissions(programs / "chromium", std::filesystem::perms::owner_all);
    const std::string path = std::getenv("PATH");
    ::setenv("PATH", fmt::format("{}:{}", programs.path.native(), path).c_str(), 1);
    // The changed PATH is needed only while the fixture is made. It is put back before the start,
    // which finds the script all the same.
    WebGame game("");
    ::setenv("PATH", path.c_str(), 1);
    game.player("web_gaming_save_profile", plain_profile);
    game.start();
    ::unsetenv("WEBVIEW2_ADDITIONAL_BROWSER_ARGUMENTS");
    game.wait_for_end();
    const std::string told = text_in(programs / "chromium.told");
    // The browser takes the last of several switches with the same name, so a second list would
    // replace the first. The features from the environment therefore join the player's own in one
    // switch at the end.
    CHECK(told.ends_with("--mute-audio\n--disable-features=HttpsFirstDialogUi,Translate\n"));
    // First and last place are the same only if the switch is there once.
    CHECK(told.find("--disable-features") == told.rfind("--disable-features"));
    // This is not the 1 with which the script ended, nor the 0 of a page that closed itself.
    CHECK(soon([&] { return game.player("snapshot", "{}").contains(R"("exitCode":69)"); }));
    CHECK(game.player("snapshot", "{}").contains(R"("noWindowAt":)"));
}

TEST_CASE("a form sends files with any bytes") {
    // A script cannot give a file input a path, but it can hand over files from a DataTransfer.
    // The bytes are not valid UTF-8 and have a zero among them, so a body treated as text on its
    // way would arrive changed or cut short.
    WebGame game(R"(onload = () => {
        const files = new DataTransfer();
        const [form, input] = ['form', 'input'].map(name => document.createElement(name));
        files.items.add(new File([new Uint8Array([0xed, 0xa0, 0x80, 0, 0xff])], 'save'));
        Object.assign(input, {type: 'file', name: 'save', files: files.files});
        Object.assign(form, {method: 'post', action: '/upload', enctype: 'multipart/form-data'}).append(input);
        document.body.append(form);
        form.submit();
    };)");
    game.player.service.script("POST /upload", {200, "<script>fetch('/told?sent')</script>",
                                                {{"Content-Type", "text/html"}}});
    game.start();
    CHECK(game.told() == "sent");
    // The suffix s keeps the whole literal; without it the text would end at the zero. The empty
    // line before the bytes ends the headers of the form's part, and the line break after them
    // belongs to the boundary.
    CHECK(game.player.service.asked("POST /upload").at(0).body.contains("\r\n\r\n\xed\xa0\x80\0\xff\r\n"s));
}

// Pages can have others loaded ahead, and these are shown without a request that the player could refuse.
TEST_CASE("what came without a request leads back to the game, and nothing is loaded ahead") {
    // The first load leaves a mark and goes to about:blank, for which no request is made. Only a
    // page that was brought back finds the mark and reports.
    WebGame game("if (localStorage.left) fetch('/told?back'); else localStorage.left = 1, location = 'about:blank';");
    game.start();
    CHECK(game.told() == "back");
    game.stop();
    game.wait_for_end();
    const auto kept = game.player.data() / "browser-games" / game.id / "Default/Preferences";
    // Read after the game's end and with patience, as the browser may still be writing its
    // preferences.
    CHECK(soon([&] { return text_in(kept).contains(R"("network_prediction_options":2)"); }));
}

TEST_CASE("the gaming browser remembers where the player was, unless in private") {
    WebGame game(counting);
    // The address is given without a scheme, so the player has to add it. The text in "more" goes
    // inside the JSON object and must start with a comma.
    const auto open = [&](std::string_view more) {
        return game.player("web_gaming_open_url", fmt::format(R"({{"url":"community.tolvu.example/game"{}}})", more));
    };
    const std::string arguments = R"(,"title":" Arena ","privateSession":true)";
    CHECK(game.player("web_gaming_open_url", R"({"url":"https://games.example"})", "game-overlay").starts_with("!"));
    REQUIRE(!open(arguments).starts_with("!"));
    CHECK(game.told() == "0&none");
    // The browser is running, but a private visit is not entered in the history.
    CHECK(game.player("snapshot").contains(R"("history":[],"browserRunning":true)"));
    CHECK(open("") == "! Close the tracked game before changing its files.");
    // Clearing is refused while the browser runs, just as a second opening is.
    CHECK(game.player("web_gaming_clear_data", R"({"clearHistory":true,"clearSessionStorage":true})") ==
          "! Close the tracked game before changing its files.");
    game.player("stop_game", R"({"gameId":"tolvu-web-browser"})");
    game.wait_for_end();
    REQUIRE(!open("").starts_with("!"));
    // The count starts at 0, so the private session before left nothing for this one.
    CHECK(game.told() == "0&none");
    // No title was given this time, so the history shows the host.
    CHECK(game.player("snapshot").contains(R"("title":"community.tolvu.example")"));
    game.player("stop_game", R"({"gameId":"tolvu-web-browser"})");
    game.wait_for_end();
    // The browser may need a moment more than its player.
    CHECK(game.player("web_gaming_clear_data", R"({"clearHistory":true,"clearSessionStorage":true})")
              .contains(R"("history":[],"browserRunning":false)"));
    REQUIRE(!open("").starts_with("!"));
    // The ordinary session before had counted its start, so 0 shows that the clearing reached the
    // saved data and not just the history.
    CHECK(game.told() == "0&none");
}
