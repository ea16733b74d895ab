/*
 * Tests markers and clips of captured films, first the marker rules alone and then through the
 * launcher's commands. Editor turns short calls into those commands, for the film unless another
 * capture is named. Most tests replace the recorder by a script: one that echoes its arguments
 * shows which range was asked for, and one that sleeps leaves time to interrupt it. The export
 * test also counts the files in the destination, so its numbers depend on the steps before.
 */
#include "base/text.h"
#include "capture/markers.h"
#include "platform/processes.h"
#include "support/filmmaker.h"
#include "support/soon.h"
#include <algorithm>
#include <doctest/doctest.h>
#include <fmt/format.h>

namespace fs = std::filesystem;

namespace {

struct Editor : Filmmaker {
    // The extra text is put in as it stands, so it has to be empty or start with a comma.
    static std::string about(std::string_view id, std::string_view more, std::string_view game = "boats") {
        return fmt::format(R"({{"gameId":"{}","id":"{}"{}}})", game, id, more);
    }
    std::string mark(int second, bool is_marked = true, std::string_view id = film) {
        return (*this)("set_game_capture_marker",
                       about(id, fmt::format(R"(,"second":{},"marked":{})", second, is_marked)));
    }
    std::string preview(std::string_view clip, std::string_view id = film) {
        return (*this)("preview_game_capture_clip", about(id, fmt::format(R"(,"clip":{})", clip)));
    }
    // Without a place the player cancels.
    std::string save(std::string_view more, std::string_view place = {}, std::string_view id = film) {
        // Queued before the command, which opens the dialog and takes this answer.
        launcher->say(fmt::format(R"({{"dialog":{}}})", place.empty() ? "null" : json::compact(std::string(place))));
        return (*this)("export_game_capture", about(id, more));
    }
    std::ptrdiff_t files_in(const fs::path& folder) { return std::distance(fs::directory_iterator(folder), {}); }
};

}

TEST_CASE("markers are kept in order, once each, before the film's end, and up to 24") {
    capture::Markers markers;
    const auto apply = [&](std::uint32_t second, bool is_marked = true) {
        const auto done = capture::apply_marker(markers, 60, second, is_marked);
        return done ? "" : done.error().text;
    };
    // Out of order and with 5 twice, yet the list ends up sorted with a single 5. Removing 7,
    // which was not marked, is no error.
    for (const std::uint32_t second : {30, 5, 12, 5}) CHECK(apply(second) == "");
    CHECK(apply(7, false) == "");
    CHECK(markers == capture::Markers{5, 12, 30});
    CHECK(apply(59) == "");
    // The film is 60 seconds long, so 59 is the last point, and 60 is refused even for removing.
    for (const bool is_marked : {true, false}) CHECK(apply(60, is_marked) == "Choose a point before the recording ends.");
    // Four markers are there already: 5, 12, 30 and 59. The loop adds 31 to 50 and stops at 24.
    for (std::uint32_t second = 31; markers.size() < 24; ++second) CHECK(apply(second) == "");
    CHECK(apply(0) == "Remove a marker before adding another.");
    // Marking a point that is already marked works even when the list is full, since nothing is
    // added. Taking 5 away then makes room for 0.
    CHECK(apply(5) == "");
    CHECK(apply(5, false) == "");
    CHECK(apply(0) == "");
    CHECK(markers.front() == 0);
}

TEST_CASE("the player marks a film and sees a range of it") {
    Editor player;
    if (!player.has_recorder()) return;                       // a build without the samples offers none
    CHECK(player.mark(30) == "[30]");
    CHECK(player.mark(5) == "[5,30]");
    CHECK(player.mark(300) == "! Choose a point before the recording ends.");
    CHECK(player.mark(5, true, picture) == "! That capture is unavailable for this game.");
    CHECK(player("overlay_capture_list", R"({"gameId":"boats","videos":true})").contains(R"("markers":[5,30])"));

    // By the real recorder, where this system has what it needs.
    if (platform::is_installed("ffmpeg")) {
        const auto made = fmt::format("ffmpeg -loglevel error -y -f lavfi -i testsrc2=s=320x180 -t 4 '{}'",
                                      player.film_file.native());
        REQUIRE(std::system(made.c_str()) == 0);
        const auto clip = player.preview("[1,3]");
        // An MP4 file starts with a box whose first four bytes are its size and the next four its
        // type.
        CHECK(clip.substr(4, 4) == "ftyp");
        CHECK(clip.find("moov") < clip.find("mdat"));         // it plays before all of it has come
    }

    player.record_with(R"(echo "$@" > "$file")");
    // The end of the range becomes a length: 10 to 130 is 120 seconds, exactly the longest that is
    // allowed.
    CHECK(player.preview("[10,130]").contains(
        fmt::format(" -ss 10 -i {} -t 120 ", player.film_file.native())));
    // A range may also be given as an object, and may end with the film's last second, 300.
    CHECK(player.preview(R"({"start":180,"end":300})").contains(" -ss 180 "));
    // In turn: an empty range, one of 121 seconds, one that ends after the film, and one that runs
    // backwards.
    for (const auto range : {"[10,10]", "[10,131]", "[200,301]", "[20,10]"})
        CHECK(player.preview(range) == "! Select up to two minutes within this recording.");
    CHECK(player.preview(R"({"start":1,"end":2,"more":3})").starts_with("! invalid args `clip`"));
    CHECK(player.preview("[1,2]", picture) == "! That capture is unavailable for this game.");

    // One is made at a time, until the player wants to see another part. Whoever signs out sees no more of it.
    player.record_with(fmt::format(R"(echo > '{}'; exec sleep 60)", player.words.native()));
    struct Row { const char *command, *answer; };
    for (const auto& [command, answer] : {
             Row{"end_operation", "! The action was interrupted. Please try again."},
             Row{"native_auth_sign_out", "! Your Tolvu account changed. Reopen Recordings."}}) {
        // The script writes this file when it starts. Without removing it, the second round would
        // take the first recorder for its own.
        fs::remove(player.words);
        const int waiting = player.launcher->begin("preview_game_capture_clip", Editor::about(film, R"(,"clip":[0,5])"));
        REQUIRE(soon([&] { return fs::exists(player.words); }));
        // Asked while the first clip is still being made, and refused without disturbing it: the
        // first is ended only by the command below.
        CHECK(player.preview("[1,2]") == "! A clip is already being prepared.");
        player(command, fmt::format(R"({{"name":"{}"}})", film));
        CHECK(player.launcher->answer(waiting) == answer);
    }
}

TEST_CASE("a capture or a range of it is saved where the player says, whole or not at all") {
    Editor player;
    if (!player.has_recorder()) return;
    const fs::path folder = player.home / "films";
    fs::create_directory(folder);
    const std::string place = folder / "boats.MP4";
    // Without a clip the film is copied as it is; with one, the recorder is run for that range.
    constexpr std::string_view whole = R"(,"videos":true)", range = R"(,"videos":true,"clip":[0,30])";

    // Pages hear by which name the player can stop it.
    player.record_with("exec sleep 60");
    const auto begin = [&] {
        player.launcher->say(fmt::format(R"({{"dialog":"{}"}})", place));
        return player.launcher->begin("export_game_capture", Editor::about(film, range));
    };
    const int stopped = begin();
    // The progress event carries the name under which the export can be ended, so the test takes
    // it from there as a page would.
    const auto progress = json::read<json::Value>(player.launcher->event("tolvu-export-progress")).value();
    CHECK(player("end_operation", json::compact(json::Object{{"name", *progress.find("gameId")}})) == "null");
    CHECK(player.launcher->answer(stopped) == "! Capture export interrupted.");
    CHECK(fs::is_empty(folder));

    player.record_with(R"(echo "$@" > "$file")");
    CHECK(player.save(whole) == "false");
    CHECK(player.save(whole, place) == "true");
    CHECK(text_in(place) == "film");
    // The answer is the chosen path instead of true when the caller asks for it. This also
    // replaces the whole film saved just before.
    CHECK(player.save(fmt::format(R"({},"includeDestination":true)", range), place) ==
          json::compact(json::Object{{"destination", place}}));
    CHECK(text_in(place).contains(" -t 30 "));
    CHECK(player.save(R"(,"videos":false)", (folder / "boats.png").native(), picture) == "true");
    CHECK(text_in(folder / "boats.png") == "picture");
    CHECK(player.files_in(folder) == 2);

    // Both links lie outside the library but lead into it, so comparing the paths as written would
    // not be enough to refuse them. They also raise the count in the folder from 2 to 4.
    fs::create_symlink(player.captures, folder / "library");
    fs::create_symlink(player.film_file, folder / "film.mp4");
    struct Row { std::string place; std::string_view answer; };
    for (const auto& [place, answer] : {
             Row{folder / "boats.mov", "! Choose a .mp4 file."},
             Row{folder / "boats", "! Choose a .mp4 file."},
             Row{folder / "none" / "boats.mp4", "! Choose an existing folder."},
             Row{folder / "library" / "boats.mp4", "! Choose a file outside the capture library."},
             Row{folder / "film.mp4", "! Choose a file outside the capture library."}}) {
        CAPTURE(place);
        CHECK(player.save(whole, place) == answer);
    }
    CHECK(player.save(R"(,"videos":false,"clip":[0,1])", place, picture) ==
          "! Choose a recording or replay to trim.");
    // The export through the link film.mp4 would have written over the film itself.
    CHECK(text_in(player.film_file) == "film");

    // A killed launcher leaves nothing of it, neither there nor among the temporary files.
    const auto half_clips = [&] {
        return std::ranges::count_if(fs::directory_iterator(player.home.path), [](const auto& entry) {
            return entry.path().filename().native().starts_with("tolvu-profile-video-");
        });
    };
    // The recorder waits for a file that is written only after the restart, so the export is sure
    // to be unfinished when the launcher goes.
    player.record_with(fmt::format("while [ ! -e '{0}' ]; do sleep .1; done", player.words.native()));
    begin();
    // Both remains must be there before the restart: the recorder's working folder, and a fifth
    // entry beside the four in the destination.
    REQUIRE(soon([&] { return half_clips() == 1 && player.files_in(folder) == 5; }));
    player.start();
    // Lets the script left over from the killed launcher come to its end.
    write_text(player.words, "enough");
    CHECK(soon([&] { return half_clips() == 0 && player.files_in(folder) == 4; }));

    // What fails leaves the old file and nothing else.
    player.record_with("exit 1");
    CHECK(player.save(range, place) == "! The video could not be prepared. Try another range.");
    // Still the 30-second clip exported earlier, since a failed export must not touch the file it
    // was to replace.
    CHECK(text_in(place).contains(" -t 30 "));
    CHECK(player.files_in(folder) == 4);
}
