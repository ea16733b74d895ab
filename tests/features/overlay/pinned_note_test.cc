/*
 * Follows a note that is pinned over a game through its life: set from the overlay, hidden while
 * the overlay is open, shown above the game once it closes, and removed with the game, the
 * overlay's switch or the account. Writer brings a case to the point where the sample game is in
 * front and the overlay open, since a note can be pinned and arranged only from there; the cases
 * then send commands as one window or the other and read the note's state from the scripted shell.
 * The last two cases check the limits and the placement without a shell.
 */
#include "overlay/pinned_note.h"
#include "overlay/placement.h"
#include "support/gamer.h"
#include <doctest/doctest.h>

namespace {

constexpr std::string_view pin = "game-pin";
constexpr std::string_view note =
    R"({"panel":{"gameId":"paper-boats","title":"Door","body":"4711","timer":{"minutes":5},"opacity":80}})";

// Somebody who has the sample game in front and the overlay open over it.
struct Writer : Gamer {
    std::string game;
    // False when the sample cannot be installed or the overlay does not open over it, in which
    // case the callers end early.
    bool is_playing() {
        if (!install_sample()) return false;
        configure(R"({"enabled":true})");
        game = (*this)("launch_game", R"({"gameId":"paper-boats"})");
        show(game);
        return press_until([&] { return overlay().ends_with(" focused"); });
    }
    std::string set(std::string_view arguments) { return (*this)("overlay_pin_set", arguments, over_game); }
    // The word goes into the JSON as it stands, so it has to be true or false. The window is the
    // one that asks, as the overlay and the note have different rights.
    std::string arrange(std::string_view on, std::string_view window = over_game) {
        return (*this)("overlay_pin_arrange", fmt::format(R"({{"arranging":{}}})", on), window);
    }
    std::string snapshot() { return (*this)("overlay_pin_snapshot", "{}", pin); }
    // "shown", "hidden", and whether clicks reach it; nothing while there is no such window.
    std::string panel() {
        const auto windows = json::read<std::vector<json::Value>>(launcher->look(R"("windows":true)")).value();
        for (auto& it : windows)
            if (*it.find<std::string>("label") == pin)
                return fmt::format("{}{}", *it.find<bool>("visible") ? "shown" : "hidden",
                                   *it.find<bool>("acceptsClicks") ? ", takes clicks" : "");
        return "";
    }
    // For changes that follow the desktop or the overlay and so may come a little later; after a
    // command that changes the note itself, panel() is compared directly.
    bool becomes(std::string_view state) { return soon([&] { return panel() == state; }); }
};

}

TEST_CASE("a pinned note follows its game: it hides with it, lets clicks through and goes when the game ends") {
    Writer player;
    CHECK(player.set(note) == "! Launch a game through Tolvu or attach its running window before pinning a note.");
    if (!player.is_playing()) return;
    CHECK(player.arrange("true") == "! Pin a note first.");
    REQUIRE(player.set(note) == "null");
    // The overlay is still open, so the new note exists but waits out of sight.
    CHECK(player.panel() == "hidden");
    // The timer comes back as it was sent, whatever JSON it holds.
    CHECK(player.snapshot() == R"({"panel":{"gameId":"paper-boats","title":"Door","body":"4711",)"
                               R"("timer":{"minutes":5},"opacity":80},"arranging":false})");
    CHECK(player("overlay_close", "{}", over_game) == "null");
    CHECK(player.becomes("shown"));
    CHECK(player.front() == "1");                             // the game kept the focus

    // Window 7 of the test's own process comes to the front while the game's window 1 stays on the
    // desktop: being there is not enough for the note to show.
    player.launcher->look(fmt::format(
        R"("desktop":{{"front":7,"windows":[{{"id":7,"pid":{}}},{{"id":1,"pid":{}}}]}})", ::getpid(), player.game));
    CHECK(player.becomes("hidden"));
    player.show(player.game);
    CHECK(player.becomes("shown"));
    player("stop_game", R"({"gameId":"paper-boats"})");
    CHECK(player.becomes(""));
    // The end of the game removes the content with the window, so nothing returns at the next
    // start.
    CHECK(player.snapshot() == "null");
}

TEST_CASE("the player arranges a pinned note while the overlay is open, and no longer") {
    Writer player;
    if (!player.is_playing()) return;
    player.set(note);
    // The note's own window may end the arranging, as further down, but not begin it.
    CHECK(player.arrange("true", pin) == "! Arrange the panel from the overlay.");
    CHECK(player.arrange("true") == "null");
    CHECK(player.panel() == "shown, takes clicks");
    CHECK(player.set(note) == "null");                        // written on meanwhile
    // New content must not end the arranging, or the note would vanish under the player's hand.
    CHECK(player.panel() == "shown, takes clicks");
    CHECK(player.arrange("false", pin) == "null");
    CHECK(player.becomes("hidden"));

    player.arrange("true");
    player("overlay_close", "{}", over_game);
    CHECK(player.becomes("shown"));
    // Closing the overlay ended the arranging, so the note lets clicks through again instead of
    // keeping them from the game.
    CHECK(player.snapshot().ends_with(R"("arranging":false})"));
    CHECK(player.arrange("true") == "! Open the overlay to arrange your panel.");
    // Arguments without a panel take the note away, window included.
    CHECK(player.set("{}") == "null");
    CHECK(player.panel().empty());
}

TEST_CASE("a pinned note covers no button of the overlay over a game that fills the screen") {
    Writer player;
    if (!player.is_playing()) return;
    // Closed and opened again, so that the overlay is the one for a full screen, which leaves the
    // game in front.
    player("overlay_close", "{}", over_game);
    player.show(player.game, 1, "[0,0,1920,1080]", true);
    REQUIRE(player.press_until([&] { return player.overlay().ends_with(" focused"); }));
    CHECK(player.front() == "1");
    player.set(note);
    player.arrange("true");
    CHECK(player.panel() == "shown, takes clicks");
    player.arrange("false");
    CHECK(player.becomes("hidden"));
    player("overlay_close", "{}", over_game);
    CHECK(player.becomes("shown"));

    player("overlay_preview");                                // lies over no game
    CHECK(player.becomes("hidden"));
    player.show(player.game, 1, "[0,0,1920,1080]", true);
    CHECK(player.becomes("shown"));
}

TEST_CASE("a pinned note goes on above the next window of its game") {
    Writer player;
    if (!player.is_playing()) return;
    player.set(note);
    // Window 2 replaces window 1 for the same process. The note belongs to the game and not to one
    // window, so it outlasts even the moment without any and shows above window 3.
    player.launcher->look(fmt::format(R"("desktop":{{"windows":[{{"id":2,"pid":{},"place":[0,0,800,600]}}]}})", player.game));
    CHECK(player.set(note) == "null");                        // the overlay is still open
    player.launcher->look(R"("desktop":{"front":0,"windows":[]})");
    player("overlay_close", "{}", over_game);
    player.show(player.game, 3);
    CHECK(player.becomes("shown"));
}

TEST_CASE("a pinned note shows above the game that it is for, and is found again when its monitor is gone") {
    Writer player;
    if (!player.is_playing()) return;
    const auto stands_at = [&](std::string_view place) { return player.launcher->look(R"("windows":true)").contains(place); };
    player.set(note);
    // The game lies at 100,60 and is 1280 wide: 1380 - 320 - 16 = 1044, and 60 + 32 = 92.
    CHECK(stands_at(R"("x":1044,"y":92,)"));
    // Where the player moved it, the note stays, as long as that place is on a monitor; at 5000 it
    // is not, and the corner of the game counts again.
    player.launcher->look(R"("window":"game-pin","place":[300,300,320,260])");
    player.arrange("true");
    CHECK(stands_at(R"("x":300,"y":300,)"));
    player.launcher->look(R"("window":"game-pin","place":[5000,300,320,260])");
    player.arrange("true");
    CHECK(stands_at(R"("x":1044,"y":92,)"));

    player("overlay_close", "{}", over_game);
    constexpr std::string_view screen = R"("monitors":[{{"x":0,"y":0,"width":{0},"height":900,"work":[0,0,{0},900],)"
                                        R"("scale":1,"primary":true}}])";
    player.launcher->look(fmt::format(screen, 1100));         // of which its left edge would be all that shows
    // The corner at 1044 would leave 56 of 320 pixels on a screen of 1100, so the note moves left
    // to 1100 - 320 - 8 = 772.
    CHECK(soon([&] { return stands_at(R"("x":772,"y":92,)"); }));
    player.launcher->look(fmt::format(screen, 1920));
    // Attaches a second program, whose game id is made by the launcher and so has to be read from
    // the context. A note for it stands at its own corner, 600 - 336 = 264 and 400 + 32 = 432.
    player("overlay_arm_window");
    player.show(std::to_string(::getpid()), 2, "[0,400,600,400]");
    REQUIRE(player.press_until([&] { return player.overlay().ends_with(" focused"); }));
    const auto context = json::read<json::Value>(player.context()).value();
    const auto& other = *context.find("playing")->find<std::string>("gameId");
    constexpr std::string_view panel = R"({{"panel":{{"gameId":"{}","title":"","body":"x","timer":null,"opacity":80}}}})";
    CHECK(player.set(fmt::format(panel, other)) == "null");
    CHECK(stands_at(R"("x":264,"y":432,)"));
}

TEST_CASE("a pinned note goes with the overlay's switch and with the player's account") {
    Writer player;
    if (!player.is_playing()) return;
    player.set(note);
    player.configure(R"({"enabled":false})");
    CHECK(player.becomes(""));

    player.configure(R"({"enabled":true})");
    player.show(player.game);
    REQUIRE(player.press_until([&] { return player.overlay().ends_with(" focused"); }));
    REQUIRE(player.set(note) == "null");
    player("native_auth_sign_out");
    CHECK(player.becomes(""));
}

TEST_CASE("a note is pinned when it is no larger than its window can show") {
    const auto with = [](auto change) {
        // Valid as it stands, with the lowest opacity allowed, so that each check fails or passes
        // by its one change.
        overlay::Panel panel{.game_id = "boats", .opacity = 35};
        change(panel);
        return overlay::validate_panel(panel);
    };
    // The letter takes two bytes in UTF-8, so 80 of them pass only if the limit counts characters.
    const auto long_title = [](int characters) {
        std::string title;
        while (characters--) title += "ü";
        return title;
    };
    CHECK(with([&](auto& it) { it.title = long_title(80); }));
    CHECK_FALSE(with([&](auto& it) { it.title = long_title(81); }));
    CHECK(with([](auto& it) { it.game_id = std::string(180, 'a'); }));
    CHECK_FALSE(with([](auto& it) { it.game_id = std::string(181, 'a'); }));
    CHECK_FALSE(with([](auto& it) { it.game_id.clear(); }));
    CHECK_FALSE(with([](auto& it) { it.body = std::string(12'001, 'a'); }));
    // With its quotes this text is 512 bytes of JSON, and one letter more is too much.
    CHECK(with([](auto& it) { it.timer = std::string(510, 'a'); }));
    CHECK_FALSE(with([](auto& it) { it.timer = std::string(511, 'a'); }));
    CHECK_FALSE(with([](auto& it) { it.opacity = 34; }));
    CHECK_FALSE(with([](auto& it) { it.opacity = 101; }));

    constexpr std::string_view without_timer = R"({"gameId":"boats","title":"","body":"","opacity":80})";
    // The timer may be null, but it may not be left out.
    CHECK_FALSE(json::read<overlay::Panel>(without_timer));
}

TEST_CASE("a note shows in the upper right corner of the game, and always whole") {
    using overlay::place_note;
    const std::vector<shell::Monitor> monitors = {{{0, 0, 1920, 1080}, {0, 0, 1920, 1040}, 1, true},
                                                  {{1920, 0, 1280, 720}, {1920, 0, 1280, 720}, 1.5, false}};
    CHECK(place_note({100, 60, 1280, 720}, 320, 260, monitors) == Rectangle{1380 - 336, 92, 320, 260});
    CHECK(place_note({0, 0, 1920, 1080}, 320, 260, monitors) == Rectangle{1920 - 336, 32, 320, 260});
    // The game reaches past the right and lower edge, so the note keeps 8 pixels from the work
    // area: 1920 - 8 - 320 and 1040 - 8 - 260.
    CHECK(place_note({1000, 900, 1200, 720}, 320, 260, monitors) == Rectangle{1920 - 328, 1040 - 268, 320, 260});
    // The note grows with the scale of 1.5 to 480 by 390, while its distances of 16 and 32 from
    // the game's edges stay the same.
    CHECK(place_note({2000, 100, 600, 400}, 320, 260, monitors) == Rectangle{2600 - 480 - 16, 132, 480, 390});
    CHECK(place_note({-500, -100, 600, 400}, 320, 260, monitors) == Rectangle{8, 8, 320, 260});
    CHECK_FALSE(place_note({0, 0, 800, 600}, 320, 260, {}));
}
