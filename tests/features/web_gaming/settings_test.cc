/*
 * Checks what is kept and decided for web games before a browser starts: which addresses are
 * taken, which switches and values a profile gives, and how pinned games and visits are stored.
 * The first cases call the functions directly. The later ones use commands and go through a
 * restart, a disk without room and a file filled up to its limit, and each time what is on disk
 * has to stay readable. Refusals are compared word for word, since they are shown to the player.
 */
#include "files/files.h"
#include "json/read.h"
#include "support/player.h"
#include "support/profile.h"
#include "web_gaming/addresses.h"
#include "web_gaming/settings.h"
#include "web_gaming/tuning.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace web_gaming;

TEST_CASE("the gaming browser opens public, encrypted addresses only") {
    const auto answer = [](std::string_view text) {
        const auto address = check_web_address(text);
        return address ? address->text() : "! " + address.error().text;
    };
    // Blanks around the text are dropped, the scheme is added and the host is put in lower case.
    CHECK(answer("  Games.Example/arena ") == "https://games.example/arena");
    CHECK(answer("https://games.example./") == "https://games.example./");
    const std::string invalid = "! That web address is invalid or too long.",
                      only_https = "! Only encrypted https:// web games and portals can open in Tolvu.",
                      local = "! Local, private-network, and internal addresses are blocked in the gaming browser.";
    // A no-break space counts as a blank too, so this text is empty and not invalid.
    CHECK(answer(" \u00a0") == "! Enter an https:// web game or cloud gaming address.");
    CHECK(answer("https://games.example/\u0085x") == invalid);
    // 14 + 1011 = 1025 characters as typed, without the scheme that would be added.
    CHECK(answer("games.example/" + std::string(1011, 'a')) == invalid);
    CHECK(answer("/x") == "! Enter a valid https:// web address.");
    // This gets the answer for a wrong scheme, not the one for local addresses.
    CHECK(answer("localhost:8080") == only_https);
    CHECK(answer("http://games.example") == only_https);
    CHECK(answer("https://me:it@games.example") == "! Web addresses cannot include embedded credentials.");
    // Refused are names of a single label, also with a dot at the end, names under .local, the
    // IPv6 address and the private range. 0x7f.1 is another way to write 127.0.0.1.
    for (auto host : {"https://router", "https://router./", "printer.local", "https://[2a00::1]/", "172.31.0.1",
                      "https://0x7f.1/"})
        CHECK(answer(host) == local);
    CHECK(answer("172.32.0.1") == "https://172.32.0.1/");
}

TEST_CASE("the profile's switches, in their order") {
    GpuProfile profile;
    CHECK(browser_flags_for_profile(profile) ==
          "--force_high_performance_gpu --enable-gpu-rasterization --enable-zero-copy --enable-unsafe-webgpu "
          "--enable-features=NvidiaVpSuperResolution,CanvasOopRasterization,UiGpuRasterization,"
          "CalculateNativeWinOcclusion,IntensiveWakeUpThrottling");
    profile.high_performance_gpu = profile.webgpu_enabled = profile.background_throttle = false;
    profile.upscaler_tier = UpscalerTier::native_only;
    // With every feature gone the --enable-features switch goes too, instead of staying with an
    // empty list.
    CHECK(browser_flags_for_profile(profile) == "");
    profile.unlock_frame_rate = true;
    CHECK(browser_flags_for_profile(profile) == "--disable-frame-rate-limit --disable-gpu-vsync");
}

TEST_CASE("a neural preset brings its values, and a value of the player's own makes the preset his") {
    // The preset's values are set first and the player's own on top of them, held to 100 at most:
    // 255 becomes 100.
    const GpuProfile natural = tuned({}, {.neural_preset = NeuralPreset::natural, .neural_skin_hud_protect = 255});
    CHECK(natural.neural_intensity == 45);
    CHECK(natural.neural_skin_hud_protect == 100);
    CHECK(tuned({}, {.neural_structure = 7}).neural_preset == NeuralPreset::custom);
    // A structure of 0 makes the preset off and not custom, although the player gave the value
    // himself.
    CHECK(tuned({}, {.neural_structure = 0}).neural_preset == NeuralPreset::off);
    const GpuProfile off = tuned(natural, {.neural_preset = NeuralPreset::off});
    // Switching off sets only the structure to 0 here; the intensity of the natural preset stays
    // at 45.
    CHECK(off.neural_intensity == 45);
    CHECK(off.neural_structure == 0);
}

TEST_CASE("pinned web games are the player's, also after a restart") {
    Player player;
    const auto pin = [&](std::string_view members) {
        return player("web_gaming_pin_game", fmt::format("{{{}}}", members));
    };
    // A title of blanks is replaced by the host.
    const std::string arena = pin(R"("title":" ","url":"games.example/arena")");
    CHECK(arena.find(R"("title":"games.example","url":"https://games.example/arena")") != std::string::npos);
    CHECK(arena.find(R"("category":"WebGPU / 3D","allowCrossOrigin":false)") != std::string::npos);
    const std::string id = arena.substr(7, 25);
    player("set_game_preferences", fmt::format(R"({{"gameId":"{}","value":{{"hidden":true,"notes":"best"}}}})", id));
    // With its scheme added, the first address was the same as this one. So the game is changed in
    // place and keeps its id, and with it the preferences saved above.
    CHECK(pin(R"("title":"Arena","url":"https://games.example/arena","category":"Indie Web")").substr(7, 25) == id);
    CHECK(pin(R"("title":"","url":"games.example/b","id":"web-game-0")") ==
          "! That pinned web game is no longer in your library.");

    // The player starts again on the same data, so what follows was read from disk.
    player.start();
    const std::string now = player("snapshot");
    for (auto member : {R"("title":"Arena")", R"("librarySaved":true)", R"("notes":"best")"})
        CHECK(now.find(member) != std::string::npos);

    // No browser ran here, so the folder that the removal must delete is made by hand.
    const auto saves = player.data() / "browser-games" / id / "saves";
    std::filesystem::create_directories(saves);
    CHECK(player("web_gaming_remove_game", fmt::format(R"({{"gameId":"{}","clearSiteData":true}})", id)) == "null");
    CHECK(!std::filesystem::exists(saves));
    CHECK(player("snapshot").find("Arena") == std::string::npos);
}

TEST_CASE("on a full disk a web game can be removed with its data, which makes the room") {
    Profile player;
    // The lock is a temporary and is released at the end of this statement, so the command below
    // can take it.
    auto pinned = pin_web_game(*(*player.store.lock())->web_gaming, {{}, "Arena", "games.example/arena", "", false});
    REQUIRE(pinned);
    const auto saves = player.folder / "browser-games" / pinned->id / "saves";
    std::filesystem::create_directories(saves);
    files::interfere([&](files::Step step, const files::Path&) {
        // Writing fails only as long as the saves exist. The removal therefore succeeds only if it
        // deletes the data before it writes the settings.
        const bool is_full = step == files::Step::write && std::filesystem::exists(saves);
        return is_full ? std::make_error_code(std::errc::no_space_on_device) : files::Failure();
    });
    const auto removed =
        player("web_gaming_remove_game", fmt::format(R"({{"gameId":"{}","clearSiteData":true}})", pinned->id));
    // Taken away before the checks, so that later tests find the disk as usual.
    files::interfere({});
    CHECK(removed == "null");
    CHECK_FALSE((*player.store.lock())->web_gaming->pinned(pinned->id));
}

// A file that the next start refuses would lock the player out.
TEST_CASE("what would grow beyond the file's limit is refused, and the start goes on") {
    TemporaryFolder data;
    auto state = load_web_gaming_settings(data.path).value();
    // Filled with characters of four bytes each, 120 of them, so that few characters take much
    // room in the file.
    std::string title;
    while (title.size() < 480) title += "😀";
    Result<> done;
    const std::string part = std::string(60, 'a') + '.';
    // Each label has 60 characters, under the 63 that DNS allows. An address has at most 3 * 61 +
    // 8 + 800 + 3 = 994 characters, and the number at its end makes it a new one.
    const auto address = [&](int i) { return fmt::format("{0}{0}{0}example/{1}{2}", part, std::string(800, 'a'), i); };
    for (int i = 0; i < 250 && done; ++i)
        if (auto pinned = pin_web_game(*state, {{}, title, address(i), "", false}); !pinned)
            done = std::unexpected(pinned.error());
    // Visits are added only if all the pins were taken; either loop stops at the first refusal.
    for (int i = 0; i < 50 && done; ++i) done = record_browser_visit(*state, *check_web_address(address(i)), title);
    REQUIRE(!done);
    CHECK(done.error().text == "The local data file exceeds its size limit.");
    // The refused change did not reach the file, which still loads.
    CHECK(load_web_gaming_settings(data.path).has_value());
}

TEST_CASE("the pages learn where Tolvu's own web game lies") {
    Player player(Player::sample_releases(), {.community = "https://community.own.example"});
    // The address follows the community service that the player was given, not a fixed host.
    CHECK(player("snapshot").contains(R"("playground":"https://community.own.example/web-games/neural-arena")"));
}
