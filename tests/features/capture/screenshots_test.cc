/*
 * Takes screenshots through the launcher's commands and keys, with shell scripts in place of the
 * real recorder, and compares the sentences that the player gets. Photographer supplies the
 * launcher, the game's window and the folders; a script finds a finished picture in $picture and
 * the place for its output in $file. Most cases install the recorder first, then set a script with
 * record_with, then trigger a capture and look at the folder, the list and the outcome. Where
 * something happens in another process, soon waits for it before the next step relies on it.
 */
#include "platform/processes.h"
#include "support/photographer.h"

namespace fs = std::filesystem;

namespace {

constexpr std::string_view saved = "Screenshot saved to your local captures.";

// What is given as more goes in behind the id, so it has to begin with its own comma.
std::string with_id(std::string_view id, std::string_view more = "") {
    return fmt::format(R"({{"id":"{}"{}}})", id, more);
}

}

TEST_CASE("a screenshot is taken from the overlay or by its key, and is found, shown and deleted in the library") {
    Photographer player;
    if (!player.play()) return;
    CHECK(player.in_overlay("overlay_screenshot") ==
          "! Launch a game through Tolvu or attach its running window before capturing.");
    REQUIRE(player.in_overlay("overlay_recorder_install") == "null");
    CHECK(player.status()["installed"] == json::Value(true));
    CHECK(text_in(player.root / "LICENSE-FFmpeg.txt").contains("General Public License"));
    CHECK_FALSE(fs::exists(player.root / "download.zip"));

    // The script runs in a folder directly under data(), so ../words is the file that is read
    // below as data() / "words".
    player.record_with(R"(echo "$@" > ../words; cp "$picture" "$file")");
    CHECK(player.take_from_overlay([&] { player.in_overlay("overlay_close"); }) == saved);
    // The comparison stops at the start of the file's name, because the id that follows is new for
    // each picture.
    CHECK(text_in(player.data() / "words").starts_with(
        "-hide_banner -loglevel error -probesize 32 -fpsprobesize 0 -f gdigrab -framerate 30 -draw_mouse 0 -i hwnd=1 "
        "-frames:v 1 -threads 1 " + (player.captures / "tolvu-shot-").native()));

    // A press before the launcher has registered the key would be lost, so this waits until f12 is
    // among the desktop's keys.
    REQUIRE(soon([&] { return player.launcher->look(R"("desktop":true)").contains("f12"); }));
    player.press("f12");
    REQUIRE(soon([&] { return player.files() == 2; }));
    CHECK(player.outcome() == saved);

    const auto listing = json::read<json::Value>(player("overlay_capture_list", R"({"gameId":"paper-boats"})")).value();
    const auto& items = *listing.find<json::Array>("items");
    REQUIRE(items.size() == 2);
    CHECK(*items[0].find<std::string>("title") == "Paper Boats");
    CHECK(player("overlay_capture_list", R"({"gameId":"paper-boats","videos":true})") == R"({"items":[],"limit":200})");
    CHECK(player("overlay_capture_list", R"({"gameId":"  "})") == "! Choose a game in your library.");

    // The newest comes first in the list, so the first picture taken is the second item.
    const std::string first = *items[1].find<std::string>("id");
    const auto preview = [&](std::string_view size, std::string_view window = "main") {
        const auto more = fmt::format(R"(,"gameId":"paper-boats"{})", size);
        return player("overlay_capture_preview", with_id(first, more), window);
    };
    CHECK(preview(R"(,"thumbnail":true,"enlarged":true)").size() < preview("").size());
    CHECK(preview("") == preview(R"(,"thumbnail":true)", over_game));
    // The picture exists and belongs to this game, but a request for videos does not find it.
    CHECK(player("overlay_capture_open", with_id(first, R"(,"gameId":"paper-boats","videos":true)")) ==
          "! That capture is unavailable for this game.");
    CHECK(player("overlay_capture_open", with_id(first), over_game) == "null");
    CHECK(player.launcher->look(R"("opened":true)").contains(first));

    const auto remove = [&] { return player("overlay_capture_delete", with_id(first, R"(,"gameId":"paper-boats")")); };
    CHECK(remove() == "null");
    // The second attempt finds nothing, and the count below shows that the other picture stayed.
    CHECK(remove() == "! That capture is unavailable for this game.");
    CHECK(player.files() == 1);

    // Once the list is full, the oldest leave it, and the player learns where they are.
    const auto told = R"("olderIn":")" + player.captures.native();
    // This asks for a game without captures: the hint depends on how full the whole list is, not
    // on this game's share.
    const auto list = [&] { return player("overlay_capture_list", R"({"gameId":"another"})"); };
    CHECK_FALSE(list().contains(told));
    auto index = json::read<json::Array>(text_in(player.root / "captures.json")).value();
    const auto any = index.front();
    // One entry is left after the deletion. Copies of it fill the list up to 200, the limit that
    // the listing told above.
    index.resize(200, any);
    write_text(player.root / "captures.json", json::compact(index));
    CHECK(list().contains(told));
}

TEST_CASE("a screenshot that fails says why, leaves no file, and harms none that was taken before") {
    Photographer player;
    if (!player.play()) return;
    REQUIRE(player.in_overlay("overlay_recorder_install") == "null");
    player.record_with(R"(cp "$picture" "$file")");
    const auto close = [&] { player.in_overlay("overlay_close"); };
    REQUIRE(player.take_from_overlay(close) == saved);
    // Kept to show further down that none of the failures changed the list.
    const auto index = text_in(player.root / "captures.json");

    struct Row { std::string_view script, outcome; };
    // In turn: a whole picture but a bad exit code, a good exit code but no file, a picture cut
    // after 32 bytes, and a whole picture from a recorder that a signal ended. So neither the file
    // nor the exit code is enough by itself.
    for (const auto& [script, outcome] : {
             Row{R"(cp "$picture" "$file"; exit 1)", "The recorder failed to encode the screenshot."},
             Row{"exit 0", "The recorder did not produce a complete screenshot."},
             Row{R"(head -c 32 "$picture" > "$file")", "The recorder did not produce a complete screenshot."},
             Row{R"(cp "$picture" "$file"; kill -9 $$)", "The recorder failed to encode the screenshot."}}) {
        CAPTURE(script);
        player.record_with(script);
        CHECK(player.take_from_overlay(close) == outcome);
        CHECK(player.files() == 1);
    }

    // One that hangs ends when the player leaves the game.
    player.record_with("touch ../started; exec sleep 60");
    // The script leaves a mark before it hangs. Waiting for the mark makes sure that the repair is
    // refused, and the overlay opened, while the recorder is running.
    CHECK(player.take_from_overlay([&] {
        close();
        REQUIRE(soon([&] { return fs::exists(player.data() / "started"); }));
        CHECK(player.in_overlay("overlay_recorder_install") == "! Stop captures before repairing the recorder.");
        player.press();
    }) == "Game focus changed before the screenshot finished.");
    close();

    write_text(player.root / "ffmpeg.exe", "#!/bin/sh\ntouch ../unchecked\n");
    // The replaced program would leave a mark if it were run. The mark must be missing, so the
    // program is compared before it is started.
    CHECK(player.take_from_overlay(close) == "Repair the recorder before capturing.");
    CHECK_FALSE(fs::exists(player.data() / "unchecked"));
    CHECK(text_in(player.root / "captures.json") == index);
    REQUIRE(player.in_overlay("overlay_recorder_install") == "null");
    CHECK(player.in_overlay("overlay_record_status").contains(R"("message":"")"));

    // Nor does it matter how much the recorder complains.
    player.record_with(R"(head -c 1000000 /dev/zero >&2; cp "$picture" "$file")");
    // A million bytes are more than a pipe holds by default on Linux. The picture is copied after
    // them, so it appears only if somebody reads the complaints meanwhile.
    CHECK(player.take_from_overlay(close) == saved);

    fs::create_symlink(player.home / "elsewhere", player.captures / "link.png");
    CHECK(player.take_from_overlay(close) ==
          "Capture folder contains a linked file. Use a normal local capture folder.");
    fs::remove(player.captures / "link.png");
    write_text(player.root / "captures.json", "[{]");
    CHECK(player.take_from_overlay(close) == "Local data could not be read. Keep a copy before repairing it.");
    CHECK(text_in(player.root / "captures.json") == "[{]");
    // Two attempts were told as saved, the first and the noisy one, so the third file is a picture
    // whose attempt ended with an error.
    CHECK(player.files() == 3);
}

TEST_CASE("an attached window is tried first, and filmed from the desktop where the system's graphics cannot") {
    Photographer player;
    if (player.in_overlay("overlay_recorder_install") != "null") return;
    // The trial writes to "-" and is made to fail here, which forces the second way. Words are
    // appended, so that both calls can be read afterwards.
    player.record_with(R"(echo "$@" >> ../words; [ "$file" = - ] && exit 1; cp "$picture" "$file")");
    player.configure(R"({"enabled":true})");
    // The window belongs to this test's own process, which the launcher did not start, so it has
    // to be attached.
    player.show(std::to_string(::getpid()));
    player("overlay_arm_window");
    CHECK(player.take_from_overlay([&] { player.in_overlay("overlay_close"); }) == saved);
    const auto words = text_in(player.data() / "words");
    CHECK(words.contains("-f lavfi -i gfxcapture=hwnd=1:capture_cursor=0:display_border=0:max_framerate=30,"
                         "hwdownload,format=bgra -an -frames:v 1 -f null -\n"));
    CHECK(words.contains("-f gdigrab -framerate 30 -draw_mouse 0 -i hwnd=1 -frames:v 1 -threads 1 "));
    CHECK(player.in_overlay("overlay_capture_list").contains(R"("gameId":"external-window-)"));
}

TEST_CASE("what films a web game has ended when its player's controls open over it") {
    Photographer player;
    if (player.in_overlay("overlay_recorder_install") != "null") return;
    player.configure(R"({"enabled":true})");
    const auto pinned = json::read<json::Value>(player("web_gaming_pin_game", fmt::format(
        R"({{"title":"Game","url":"{}/game"}})", player.service.endpoints()->community))).value();
    const auto game = fmt::format(R"({{"gameId":"{}"}})", *pinned.find<std::string>("id"));
    player.show(player("launch_browser_game", game));
    // exec keeps the process number, so the number written is that of the program that hangs.
    player.record_with("echo $$ > ../recorder; exec sleep 60");
    const auto recorder = player.data() / "recorder";
    REQUIRE(soon([&] { return player.launcher->look(R"("desktop":true)").contains("f12"); }));
    player.press("f12");
    // The line's end shows that the number has been written in full, as the number is read from
    // this file below.
    REQUIRE(soon([&] { return text_in(recorder).ends_with('\n'); }));

    player.press();
    REQUIRE(soon([&] { return player.overlay().ends_with("focused"); }));
    // This does not wait: once the overlay has the focus, the recorder must already be gone.
    CHECK_FALSE(platform::find_program(std::uint32_t(std::stoul(text_in(recorder)))));
    CHECK(player.outcome() == "Game focus changed before the screenshot finished.");
    player("stop_game", game);
    // The browser still writes into its folder.
    player.wait_for([](const json::Value& now) { return now.find<json::Array>("running")->empty(); });
}

TEST_CASE("only the archive that this build knows is installed, and a failed installation leaves the old recorder") {
    Photographer player;
    const std::string archive =
        "GET https://files.tolvu.example/ffmpeg/builds/packages/ffmpeg-9.1-essentials_build.zip";
    const auto install = [&] { return player.in_overlay("overlay_recorder_install"); };
    if (install() != "null") return;                          // a build without the samples offers none
    const auto before = text_in(player.root / "recorder.json");
    // Either file would be a remnant of an installation that did not finish.
    const auto left = [&] {
        return fs::exists(player.root / "download.zip") || fs::exists(player.root / "ffmpeg.exe.pending");
    };

    player.service.script(archive, {503, "Later."});
    CHECK(install() == "! Recorder download failed. Try again later.");
    player.service.script(archive, {302, "Elsewhere.", {{"Location", "https://files.tolvu.example/other"}}});
    // The answer to the redirect is not the known archive, and it is the checksum that refuses it.
    CHECK(install() == "! Recorder checksum did not match. Nothing was installed.");
    CHECK_FALSE(left());
    player.service.unscript(archive);

    write_text(player.root / "download.zip", "half");
    // A download that is lying there is not overwritten; the next start removes it, after which
    // the installation works again.
    CHECK(install() == "! A previous recorder download needs cleanup. Reopen Tolvu before retrying.");
    player.start();
    CHECK_FALSE(left());
    CHECK(text_in(player.root / "recorder.json") == before);
    CHECK(install() == "null");
}
