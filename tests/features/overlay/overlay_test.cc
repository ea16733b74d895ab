/*
 * Drives the overlay through JSON commands and shortcut presses above a scripted desktop, then
 * reads back its place, its focus, the front window and what the overlay reports. A case launches
 * the sample game, or borrows the test's own process as a program the launcher did not start, and
 * shows a window with that process id. Presses and desktop changes may take effect later, hence
 * soon and press_until; a plain check after a command expects the effect at once. The last case
 * calls the placement functions directly.
 */
#include "overlay/placement.h"
#include "support/gamer.h"
#include <csignal>
#include <doctest/doctest.h>

TEST_CASE("a key opens the overlay over the game, and another press gives the game back") {
    Gamer gamer;
    if (!gamer.install_sample()) return;
    CHECK(gamer.configure(R"({"enabled":true})") ==
          R"({"config":{"enabled":true,"shortcut":"ctrl-shift-k"},"registered":true,"error":null,"supported":true,)"
          R"("awaitingWindow":false,"attachedWindow":null})");
    const auto game = gamer("launch_game", R"({"gameId":"paper-boats"})");
    gamer.show(game);
    gamer.press();
    REQUIRE(soon([&] { return gamer.overlay() == "100,60 1280x720 focused"; }));
    // The overlay took the focus from a game in a window, so no window of the desktop is in front
    // until closing hands it back to window 1.
    CHECK(gamer.front() == "null");
    CHECK(gamer.context().starts_with(R"({"playing":{"gameId":"paper-boats","title":"Paper Boats","seconds":)"));
    CHECK(gamer("overlay_overview", "{}", over_game)
              .contains(R"("planGame":{"id":"paper-boats","title":"Paper Boats"})"));

    CHECK(gamer.press_until([&] { return gamer.overlay().empty(); }));
    CHECK(gamer.front() == "1");

    // Left for another program, it comes back to where the game is now.
    REQUIRE(gamer.press_until([&] { return gamer.overlay() == "100,60 1280x720 focused"; }));
    gamer.show(std::to_string(::getpid()), 3);
    CHECK(gamer.overlay() == "100,60 1280x720");
    // The window reaches from -400 to 400, so the overlay takes the 400 pixels that are on the
    // screen.
    gamer.show(game, 2, "[-400,0,800,600]");
    CHECK(soon([&] { return gamer.overlay() == "0,0 400x600 focused"; }));

    ::kill(-std::stoi(game), SIGKILL);
    // The negative id sent the signal to the game's whole process group. The overlay stays open to
    // tell of the end until it is closed.
    constexpr std::string_view ended = R"({"playing":null,"shortcut":"ctrl-shift-k","preview":false,"ended":true})";
    CHECK(soon([&] { return gamer.context() == ended; }));
    CHECK(gamer("overlay_overview", "{}", over_game) == R"({"ended":true})");
    CHECK(gamer("overlay_close", "{}", over_game) == "null");
    CHECK(gamer.overlay().empty());
    CHECK(gamer.front() == "null");
}

TEST_CASE("a game that fills the screen keeps the focus below the overlay, which steps aside for other programs") {
    Gamer gamer;
    if (!gamer.install_sample()) return;
    gamer.configure(R"({"enabled":true})");
    const auto game = gamer("launch_game", R"({"gameId":"paper-boats"})");
    const auto show_game = [&] { gamer.show(game, 1, "[0,0,1920,1080]", true); };
    constexpr std::string_view over_all = "0,0 1920x1080 focused";
    show_game();
    REQUIRE(gamer.press_until([&] { return gamer.overlay() == over_all; }));
    // Unlike over a window, the overlay has the keys here while window 1 stays in front.
    CHECK(gamer.front() == "1");

    // The screen changes its size, and the game's window with it.
    gamer.show(game, 1, "[0,0,1280,720]", true);
    CHECK(soon([&] { return gamer.overlay() == "0,0 1280x720 focused"; }));
    show_game();
    CHECK(soon([&] { return gamer.overlay() == over_all; }));
    CHECK(gamer.press_until([&] { return gamer.overlay().empty(); }));

    // With the keys it would keep them from whatever comes to the front.
    REQUIRE(gamer.press_until([&] { return gamer.overlay() == over_all; }));
    gamer.show(std::to_string(::getpid()), 3);
    // It stays in its place and gives up just the keys.
    CHECK(soon([&] { return gamer.overlay() == "0,0 1920x1080"; }));
    show_game();
    CHECK(soon([&] { return gamer.overlay() == over_all; }));

    // In the settings it shows how it looks, not what waits for the game.
    gamer.show(std::to_string(::getpid()), 3);
    REQUIRE(soon([&] { return gamer.overlay() == "0,0 1920x1080"; }));
    CHECK(gamer("overlay_preview") == "null");
    CHECK(gamer.overlay().ends_with("focused"));
    CHECK(gamer.overlay() != over_all);
    CHECK(gamer("overlay_preview") == "null");
    show_game();

    // Smaller now, it gets one beside which the player can use other programs; and so it is once more.
    gamer.show(game);
    REQUIRE(gamer.press_until([&] { return gamer.overlay().empty(); }));
    // Opened anew for a game in a window, it takes the focus itself, so front() is null again.
    REQUIRE(gamer.press_until([&] { return gamer.overlay() == "100,60 1280x720 focused"; }));
    CHECK(gamer.front() == "null");
    show_game();                                              // it would minimise itself if that one took the keys
    REQUIRE(gamer.press_until([&] { return gamer.overlay() == over_all; }));
    CHECK(gamer.front() == "1");

    ::kill(-std::stoi(game), SIGKILL);
    gamer.launcher->look(R"("desktop":{"windows":[]})");
    // The window is gone too, and the overlay closes by itself; in the first case the window was
    // still listed when the game died.
    CHECK(soon([&] { return gamer.overlay().empty(); }));
}

TEST_CASE("the overlay closes when its game is stopped, which may ask its player something below it") {
    Gamer gamer;
    if (!gamer.install_sample()) return;
    gamer.configure(R"({"enabled":true})");
    gamer.show(gamer("launch_game", R"({"gameId":"paper-boats"})"));
    REQUIRE(gamer.press_until([&] { return !gamer.overlay().empty(); }));
    CHECK(gamer("stop_game", R"({"gameId":"paper-boats"})") == "null");
    // Checked without waiting, since an overlay still open when stop_game answers could cover the
    // game's question.
    CHECK(gamer.overlay().empty());
}

TEST_CASE("a game that the launcher does not know is attached by the next press, within its time") {
    Gamer gamer;
    const auto pid = std::to_string(::getpid());
    CHECK(gamer("overlay_arm_window") == "! Enable the overlay shortcut before attaching a game window.");
    gamer.configure(R"({"enabled":true,"shortcut":"alt-shift-k"})");
    gamer.show(pid);
    gamer.press("alt-shift-k");
    constexpr std::string_view unknown =
        "Launch a game through Tolvu or attach its running window in Overlay settings.";
    CHECK(soon([&] { return gamer.error() == unknown; }));

    // Arming clears the error of the failed press and waits for a window to attach.
    CHECK(gamer("overlay_arm_window").contains(R"("error":null,"supported":true,"awaitingWindow":true)"));
    REQUIRE(gamer.press_until([&] { return gamer.overlay().ends_with(" focused"); }, "alt-shift-k"));
    CHECK(*gamer.status().find<std::string>("attachedWindow") == "Boats");
    CHECK(gamer("overlay_overview", "{}", over_game) == R"({"attached":true,"title":"Boats"})");

    // Switching off detaches the window within the command, while the overlay may close a little
    // later.
    CHECK(gamer.configure(R"({"enabled":false,"shortcut":"alt-shift-k"})").ends_with(R"("attachedWindow":null})"));
    CHECK(soon([&] { return gamer.overlay().empty(); }));
    gamer.show(pid);
    gamer.press("alt-shift-k");
    CHECK(gamer.overlay().empty());
}

TEST_CASE("a change of the overlay's settings that fails leaves the old ones at work") {
    Gamer gamer;
    const auto file = gamer.data() / "game-overlay-v1.json";
    constexpr std::string_view taken =
        "! That overlay shortcut is unavailable or used by another app. Choose a different shortcut.";
    gamer.configure(R"({"enabled":true,"shortcut":"ctrl-shift-k"})");
    const auto saved = text_in(file);
    CHECK(saved == "{\n  \"enabled\": true,\n  \"shortcut\": \"ctrl-shift-k\"\n}");
    gamer.launcher->look(R"("taken":["ctrl-shift-o"])");
    CHECK(gamer.configure(R"({"enabled":true,"shortcut":"ctrl-shift-o"})") == taken);
    // A failed change must neither drop the old key nor leave the new one registered beside it.
    CHECK(gamer.launcher->look(R"("desktop":true)") == R"({"front":null,"keys":["ctrl-shift-k"]})");
    CHECK("! " + gamer.error() == taken);
    CHECK(text_in(file) == saved);

    std::filesystem::remove(file);
    // The link leads to a file that does not exist. Saving has to refuse it, as following it would
    // create that file; and since nothing was saved, the shortcut stays registered although
    // switching off was asked for.
    std::filesystem::create_symlink(gamer.home / "elsewhere", file);
    CHECK(gamer.configure(R"({"enabled":false})") == "! Overlay settings could not be saved safely.");
    CHECK(*gamer.status().find("registered") == json::Value(true));
    CHECK_FALSE(std::filesystem::exists(gamer.home / "elsewhere"));

    const auto after_start = [&](std::string_view content) {
        // The link has to go first, so that the content lands in the settings file itself.
        std::filesystem::remove(file);
        write_text(file, content);
        gamer.start();
        return gamer("overlay_status");
    };
    // Settings stored as an array are read in the order of the fields, here enabled and then
    // shortcut.
    CHECK(after_start(R"([true,"ctrl-shift-o"])")
              .starts_with(R"({"config":{"enabled":true,"shortcut":"ctrl-shift-o"},"registered":true,"error":null)"));
    CHECK(after_start(R"({"enabled":true,"shortcut":"k"})").contains(
        R"("registered":false,"error":"Local data could not be read. Keep a copy before repairing it.")"));
}

TEST_CASE("the overlay lies over what shows of the game, and a preview in the middle of the screen") {
    using overlay::place_over_game, overlay::place_preview;
    // The first monitor's work area ends 40 pixels above its bottom edge; the second scales by
    // 1.5.
    const std::vector<shell::Monitor> monitors = {{{0, 0, 1920, 1080}, {0, 0, 1920, 1040}, 1, true},
                                                  {{1920, 0, 1280, 720}, {1920, 0, 1280, 720}, 1.5, false}};
    CHECK(*place_over_game({0, 0, 1920, 1080}, monitors) == Rectangle{0, 0, 1920, 1080});
    // Only a game that fills the monitor may cover more than the work area: this one would end at
    // 1080, so 540 of its 580 pixels remain above 1040.
    CHECK(*place_over_game({0, 500, 1000, 580}, monitors) == Rectangle{0, 500, 1000, 540});
    // Most of the game, 880 pixels from 1920 on, is on the second monitor. The least height of 420
    // becomes 630 at scale 1.5, more than the game's 600.
    CHECK(*place_over_game({1800, 0, 1000, 600}, monitors) == Rectangle{1920, 0, 880, 630});
    // The least size is centred on a small game: 800 - (380 - 154) / 2 = 687, and 400 - 109 = 291
    // with the half pixel dropped.
    CHECK(*place_over_game({800, 400, 154, 201}, monitors) == Rectangle{687, 291, 380, 420});
    // Centred, it would hang over the edges, so it moves back to 1920 - 380 and 1040 - 420.
    CHECK(*place_over_game({1800, 1000, 100, 40}, monitors) == Rectangle{1540, 620, 380, 420});
    CHECK(place_over_game({5000, 0, 800, 600}, monitors).error().text ==
          "Bring the game onto the display to open the overlay.");
    CHECK_FALSE(place_over_game({0, 0, 800, 600}, {}));
    // A width of 560 becomes 840 at scale 1.5, which leaves 220 on either side. The monitor in the
    // next check is narrower than that, and at scale 9 the width would be 5040 of 1920.
    CHECK(*place_preview(monitors[1]) == Rectangle{1920 + 220, 12, 840, 696});
    CHECK_FALSE(place_preview({{0, 0, 560, 1000}, {0, 0, 560, 1000}, 1.5}));
    CHECK_FALSE(place_preview({{0, 0, 1920, 1080}, {0, 0, 1920, 1080}, 9}));
}
