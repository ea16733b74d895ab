#include "support/launcher.h"
#include <doctest/doctest.h>

TEST_CASE("the launcher opens its window, refuses strangers and ends quietly") {
    TemporaryFolder home;
    Launcher launcher(home);
    CHECK(launcher.look(R"("windows":true)") ==
          R"([{"label":"main","visible":true,"focused":true,"x":0,"y":0,"width":1280,"height":840,"page":"/index.html"}])");
    for (auto [window, command] : {std::pair("main", "snapshot"), std::pair("main", "no_such_command"), std::pair("game-overlay", "quit_launcher"),
                                   std::pair("tolvu-tray-menu", "open_privacy")})
        CHECK(launcher.ask(command, "{}", window) == "! Sign in to Tolvu before using your library.");

    CHECK(launcher.ask("plugin:window|title") == R"("Tolvu Rarozuv · Games, creators & good company.")");
    CHECK(launcher.ask("plugin:window|close", "{}", "game-pin") == "! Command plugin:window|close not allowed by ACL");
    CHECK(launcher.ask("plugin:dialog|open") == "! Command plugin:dialog|open not allowed by ACL");
    CHECK(launcher.ask("plugin:opener|open_url", R"({"url":"https://example.org/x"})") == "null");
    CHECK(launcher.ask("plugin:opener|open_url", R"({"url":"mailto:a@example.org"})") == "! Not allowed to open url mailto:a@example.org");
    CHECK(launcher.look(R"("opened":true)") == R"(["https://example.org/x"])");

    launcher.say(R"({"close":"main"})");
    CHECK(launcher.look(R"("windows":true)") != "[]");
    CHECK(launcher.ask("close_launcher_window") == "! The system tray is unavailable. Keep Tolvu open or choose Quit in Settings.");
    CHECK(launcher.ask("quit_launcher") == "null");
    CHECK(launcher.wait() == 0);
    CHECK(launcher.errors() == "");
}

TEST_CASE("a second start hands its link to the first") {
    TemporaryFolder home;
    Launcher first(home);
    first.look(R"("windows":true)");                          // now it has the folder
    Launcher second(home, {"tolvu-rarozuv://library/play-next"});
    CHECK(second.wait() == 0);
    CHECK(first.event("tolvu-library-navigation") == "null");

    Launcher third(home, {"--play-library-shortcut", "0b7c1f4e-8a51-4d0e-9c3b-2f6a7d8e9a10"});
    CHECK(first.event("tolvu-library-shortcut") == "null");
    CHECK(third.wait() == 0);
}

TEST_CASE("a second start brings the first one's window forward") {
    TemporaryFolder home;
    Launcher first(home);
    first.say(R"({"focus":""})");
    CHECK(first.look(R"("windows":true)").find(R"("focused":false)") != std::string::npos);
    Launcher second(home);
    CHECK(second.wait() == 0);
    while (first.look(R"("windows":true)").find(R"("focused":true)") == std::string::npos) {}

    CHECK(first.finish() == 0);
    Launcher third(home);                                     // the folder is free again
    CHECK(third.finish() == 0);
}
