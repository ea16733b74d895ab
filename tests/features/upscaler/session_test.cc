/*
 * Follows the upscaled picture from the game's window to the screen. Spectator starts the sample
 * game, describes the desktop to the launcher with look_at and paints the frame that the game's
 * window shows. With sees it reads back where the result lies and how light one pixel has become,
 * which tells both whether a picture is drawn and how strongly it is sharpened. The tests attach
 * it from the overlay, by itself at Play, and from the library.
 */
#include "base/base64.h"
#include "support/gamer.h"
#include "support/pictures.h"
#include <doctest/doctest.h>

namespace {

constexpr const char* state_file = "exe-rtx-v1.json";

// Somebody in the sample game, whose picture is one light pixel on a dark ground.
struct Spectator : Gamer {
    std::string game, pid;

    explicit Spectator(bool by_itself = false) {
        install_sample();
        const auto now = wait_for([](auto&) { return true; });
        game = *now.find<json::Array>("entries")->at(0).find<std::string>("gameId");
        if (by_itself) {
            // The state file is written while no launcher runs, and read at the next start. The
            // sharpness of 250 lies above the limit of 100.
            launcher->finish();
            constexpr const char* wanted = R"({{"autoAttachUpscaler":true,"qualityPreset":"performance","sharpness":250}})";
            // The inner text is formatted too, which turns its doubled braces into single ones
            // before it is put into the outer one.
            write_text(data() / state_file, fmt::format(R"({{"games":{{"{}":{}}}}})", game, fmt::format(wanted)));
            start();
        }
        paint(204);
        pid = (*this)("launch_game", fmt::format(R"({{"gameId":"{}"}})", game));
        configure(R"({"enabled":true})");
    }
    void paint(std::uint8_t dot) {
        images::Image picture = plain_picture(320, 200, {102, 102, 102, 255});
        // Row 100, column 200, with four bytes for a pixel. Three of them are set, so the alpha
        // value stays. A dot of 102 equals the ground and cannot be seen.
        std::fill_n(&picture.pixels[4 * (100 * 320 + 200)], 3, dot);
        write_text(home / "frame.png", *images::encode_png(picture));
    }
    // In front: the game, its dialog 3, or another program.
    void look_at(int front, int id = 1, std::string_view place = "[100,60,320,200]") {
        launcher->look(fmt::format(
            R"("desktop":{{"front":{},"windows":[{{"id":{},"pid":{},"title":"Boats","place":{},"picture":"{}"}},)"
            R"({{"id":3,"pid":{},"title":"Save?","place":[150,100,90,60]}},{{"id":9,"pid":{},"title":"Mail"}}]}})",
            front, id, pid, place, (home / "frame.png").native(), pid, ::getpid()));
    }
    // Where the picture lies and how light its dot is; "" while there is none.
    std::string sees() {
        const auto drawn = json::read<json::Value>(launcher->look(R"("upscaled":true)")).value();
        const auto* picture = drawn.find<std::string>("picture");
        if (!picture) return "";
        const auto image = images::decode(*from_base64(*picture), {2'000, 100'000'000}).value();
        // The same row and column as in paint, but with the width of the picture that was drawn.
        const std::size_t dot = 100 * image.size.width + 200;
        return fmt::format("{} {}", json::compact(*drawn.find("place")), image.pixels[4 * dot]);
    }
    // Keeps the last answer, so that a failure shows what was seen instead and not just that the
    // time ran out.
    bool comes(const std::string& wanted) {
        std::string last;
        const bool came = soon([&] { return (last = sees()) == wanted; });
        CHECK(last == wanted);
        return came;
    }
    json::Value overlay_says(std::string_view command, std::string_view arguments = "{}") {
        const auto said = (*this)(command, arguments, over_game);
        INFO(said);
        REQUIRE_FALSE(said.starts_with("!"));
        return json::read<json::Value>(said).value();
    }
};

}

TEST_CASE("the picture is drawn anew over the game that the player looks at, as the overlay is told to") {
    Spectator player;
    player.look_at(1);
    const auto is_on = [&] { return !player.overlay().empty(); };
    CHECK(player("overlay_upscaler_toggle", R"({"enabled":true})", over_game) ==
          "! Launch a game through Tolvu or attach its running window before enabling super-resolution.");
    REQUIRE(player.press_until(is_on));
    CHECK(player.overlay_says("overlay_upscaler_status").has("attachedToCurrent", false));
    const auto now = player.overlay_says("overlay_upscaler_toggle", R"({"enabled":true,"sharpness":10})");
    CHECK(now.has("attachedToCurrent", true));
    CHECK(*now.at("/upscaler/active/sharpness")->whole() == 10);
    CHECK(player.sees() == "");                               // the overlay is open

    REQUIRE(player.press_until([&] { return !is_on(); }));
    // Sharpening lifts the dot from 204 to 223 at sharpness 10; at 100 it reaches 255. A dot like
    // its ground stays at 102.
    REQUIRE(player.comes("[100,60,320,200] 223"));
    player.paint(102);
    player.look_at(1, 1, "[0,0,320,200]");                    // moved, with another picture
    CHECK(player.comes("[0,0,320,200] 102"));
    player.look_at(3);
    CHECK(player.comes(""));                                  // it may lie below the picture
    player.look_at(1);
    CHECK(player.comes("[100,60,320,200] 102"));
    player.look_at(9);
    CHECK(player.comes(""));
    // The picture is gone, but the upscaler stays attached and waits for the game to be in front
    // again.
    CHECK(soon([&] {
        return player.overlay_says("overlay_upscaler_status").at("/upscaler/active")->has("foregroundActive", false);
    }));

    player.paint(204);
    // The new window has another id and the same process, which is enough to follow it; targetHwnd
    // below is then 2.
    player.look_at(2, 2);                                     // the game made another window
    REQUIRE(player.comes("[100,60,320,200] 223"));
    // Without another picture of the game.
    const auto tuned = player.overlay_says("overlay_upscaler_tune", R"({"sharpness":250})");
    CHECK(*tuned.at("/profile/sharpness")->whole() == 100);
    CHECK(player.comes("[100,60,320,200] 255"));
    CHECK(*player.overlay_says("overlay_upscaler_status").at("/upscaler/active/targetHwnd")->whole() == 2);

    player("web_gaming_upscaler_stop");
    CHECK(player.sees() == "");
    CHECK(player.overlay_says("overlay_upscaler_status").at("/upscaler/active")->index() == 0);
}

TEST_CASE("a game that is to have it gets its picture by itself at Play, once its window shows") {
    Spectator player(true);
    // The game runs already, but no window of it has been shown yet.
    CHECK(player.sees() == "");
    player.look_at(1);
    CHECK(player.comes("[100,60,320,200] 255"));
    const auto active = json::read<json::Value>(player("web_gaming_probe_hardware")).value();
    CHECK(active.at("/active")->has("gameId", player.game));
    CHECK(active.at("/active")->has("qualityPreset", "performance"));
    // The performance preset renders at half the scale, and the 250 from the file has become 100.
    CHECK(*active.at("/active/renderScalePercent")->whole() == 50);
    CHECK(*active.at("/active/sharpness")->whole() == 100);
    // The game's own sharpness stays while the player changes something else.
    CHECK(*player.overlay_says("overlay_upscaler_tune", R"({"neuralPreset":"natural"})")
               .at("/upscaler/active/sharpness")->whole() == 100);
    // The general profile is saved without a sharpness. The running game must keep its own.
    player("web_gaming_save_profile", R"({"profile":{"webgpuEnabled":false}})");
    CHECK(*player.overlay_says("overlay_upscaler_status").at("/upscaler/active/sharpness")->whole() == 100);
    // The runtime cannot be replaced while a picture is attached.
    CHECK(player("web_gaming_install_streamline").contains("Detach the active"));
    CHECK(player.launcher->finish() == 0);                    // also while it draws
}

TEST_CASE("the library attaches the picture to the game that runs, and says why it cannot") {
    Spectator player;
    player.look_at(1);
    CHECK(player("web_gaming_upscaler_start", R"({"gameId":"tolvu-web-browser"})") ==
          "! That game or browser session is not currently running.");
    // Without a gameId the running game is taken.
    CHECK(player("web_gaming_upscaler_start").contains(R"("targetHwnd":1)"));
    CHECK(player.comes("[100,60,320,200] 255"));
    player("stop_game", fmt::format(R"({{"gameId":"{}"}})", player.game));
    // The launcher may notice the end of the game a little later, so the request is repeated until
    // it is refused.
    CHECK(soon([&] { return player("web_gaming_upscaler_start") ==
                            "! Launch a web game or library game first to attach GPU super-resolution."; }));
}
