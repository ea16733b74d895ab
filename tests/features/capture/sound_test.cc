/*
 * Records a steady 400 Hz tone from a sound server of its own, listens to the end of the growing
 * file, and then stops the server. The recording must end by itself, keep its file and say why,
 * and a new one with sound must be refused. Without the server or the game the case returns early.
 */
#include "support/photographer.h"
#include "support/sound_server.h"
#include <algorithm>

TEST_CASE("a recording has the game's sound, and ends when that can no longer be had") {
    SoundServer server;
    if (!server.is_there) return;
    Photographer player;
    player.play_with(fmt::format("pacat --rate=48000 {} || sleep 0.1", server.tone(400).native()));
    if (!player.play()) return;
    REQUIRE(player.in_overlay("overlay_recorder_install") == "null");
    player.record_with(R"(cat > "$file")");                   // the sound is all that it films
    const auto record = [&] {
        REQUIRE(player.press_until([&] { return player.overlay().ends_with("focused"); }));
        const auto begun = player.in_overlay("overlay_record_start", R"({"options":{"audio":true}})");
        player.in_overlay("overlay_close");
        return begun;
    };
    const auto message = [&] { return std::get<std::string>(player.status()["message"]); };

    REQUIRE(record() == "null");
    // Its last tenth of a second.
    CHECK(soon([&] {
        // At 48,000 samples a second on two channels, a tenth of a second is 9,600 samples, or
        // 19,200 bytes.
        std::vector<std::int16_t> samples(9'600);
        const std::filesystem::directory_iterator film(player.captures);
        const std::string sound = film == end(film) ? "" : text_in(film->path());
        const auto size = std::ptrdiff_t(samples.size() * 2);
        // While the file is shorter than that the samples stay zero, the loudness misses 8,000,
        // and soon() asks again.
        if (std::ssize(sound) > size) std::copy_n(sound.end() - size, size, reinterpret_cast<char*>(samples.data()));
        return std::abs(loudness(samples, 400) - 8'000) < 400;
    }));
    server.stop();
    CHECK(soon([&] { return player.status()["recording"] == json::Value(false); }));
    CHECK(message() == "Game audio disconnected. The capture has stopped; choose video only to continue.");
    CHECK(player.files() == 1);
    CHECK(record() == "! Game audio needs Windows build 20348 or newer. Choose video only.");
    CHECK(player.status()["audioSupported"] == json::Value(false));
}
