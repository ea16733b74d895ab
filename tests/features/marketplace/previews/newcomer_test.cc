/*
 * Walks one player through two previews by way of the launcher's commands. The library's answer
 * supplies both targets. The older preview is installed and played so that its game writes a save,
 * then stopped. The newer one is installed, and the save plan's first entry becomes the selection
 * that is copied into it. Each step relies on the one before, and the case ends with the launcher
 * finishing while the newer preview still runs.
 */
#include "catalogue/games.h"
#include "support/gamer.h"
#include <doctest/doctest.h>

TEST_CASE("a newcomer tries a preview, and takes his boats along into the next one") {
    if (!catalogue::find_game("paper-boats")) return;         // a build for players
    Gamer gamer;
    const auto ask = [&](std::string_view command, const json::Value& target, std::string_view more = "") {
        return gamer(command, fmt::format(R"({{"target":{}{}}})", json::compact(target), more));
    };
    const auto library = json::read<json::Value>(
        gamer("marketplace_request", R"({"action":"preview-library","data":{}})")).value();
    REQUIRE(library.find<json::Array>("previews"));
    // The older preview, at index 1, is played first, so that the one at index 0 can take over its
    // save.
    const json::Value newer = *library.at("/previews/0/target"), older = *library.at("/previews/1/target");
    CHECK(ask("marketplace_preview_local_status", older) == R"("available")");
    CHECK(ask("install_marketplace_preview", older).contains(R"("state":"installed")"));
    CHECK(gamer.launcher->event("marketplace-preview-progress").contains(R"("phase":"downloading")"));

    gamer.play_with("echo 5 > boats.sav; sleep 0.1");
    REQUIRE(ask("marketplace_preview_play", older) == "null");
    const auto boats = gamer.data() / "marketplace-previews-v1" / *older.find<std::string>("accountKey") /
                       *older.find<std::string>("publicationId") / "game/boats.sav";
    // The game runs as a process of its own and may write after the command has answered, so the
    // file is polled. The newline comes from echo.
    CHECK(soon([&] { return text_in(boats) == "5\n"; }));
    CHECK(ask("marketplace_preview_running", older) == "true");
    CHECK(ask("marketplace_preview_stop", older) == "null");
    CHECK(soon([&] { return ask("marketplace_preview_running", older) == "false"; }));

    CHECK(ask("install_marketplace_preview", newer).contains(R"("state":"installed")"));
    const auto source = fmt::format(R"(,"source":{})", json::compact(*older.find("publicationId")));
    const std::string plan = ask("marketplace_preview_save_plan", newer, source);
    const auto saves = json::read<json::Value>(plan).value();
    const auto* save = saves.at("/0");
    // On failure this prints the raw plan, which shows why there was no first entry.
    REQUIRE_MESSAGE(save, plan);
    const json::Value chosen = json::Array{json::Object{
        {"path", *save->find("path")}, {"bytes", *save->find("bytes")}, {"sha256", *save->find("sha256")}}};
    CHECK(ask("marketplace_preview_copy_saves", newer, source + R"(,"selection":)" + json::compact(chosen)) ==
          R"({"copied":1,"kept":0})");

    REQUIRE(ask("marketplace_preview_play", newer) == "null");
    const auto running = json::read<json::Value>(gamer("snapshot")).value();
    // The pid has to be read while the launcher can still be asked. After finish() it is the only
    // handle left on the game, and its folder under /proc disappears once the process is gone.
    const auto pid = running.at("/running/0")->whole("pid");
    REQUIRE(pid);
    gamer.launcher->finish();
    CHECK(soon([&] { return !std::filesystem::exists(fmt::format("/proc/{}", *pid)); }));
}
