/*
 * Runs the clip encoder with a shell script in place of the recorder, so that each test decides
 * what the recorder does. Bench writes the script, asks for a clip and checks that the working
 * folder is gone afterwards, whether or not there is a clip.
 */
#include "capture/clip.h"
#include "support/folder.h"
#include "support/soon.h"
#include <atomic>
#include <doctest/doctest.h>
#include <fmt/format.h>

namespace fs = std::filesystem;

namespace {

// A recorder of ours, which finds the clip's name in "$file".
struct Bench {
    const TemporaryFolder folder;
    const fs::path program = folder / "recorder", place = folder / "place";
    // Atomic, because one thread clears it while the encoder asks for it on another.
    std::atomic<bool> may_go_on = true;

    // The clip, or "! " and why there is none. Its folder is gone either way.
    std::string prepare(std::string_view script) {
        // The empty loop leaves the last argument in $file, which is where the clip belongs. The
        // working folder is noted for the check below.
        write_text(program, fmt::format("#!/bin/sh\nfor file; do :; done\nprintf %s \"$PWD\" > '{}'\n{}\n",
                                        place.native(), script));
        fs::permissions(program, fs::perms::owner_all);
        const auto clip = capture::encode_clip_range(program, folder / "film.mp4", 7, 30, [&]() -> Result<> {
            return may_go_on ? Result<>() : fail("Enough.");
        });
        const std::string worked_in = text_in(place);
        CHECK(worked_in.contains("/tolvu-profile-video-"));
        CHECK_FALSE(fs::exists(worked_in));
        return clip ? *clip : "! " + clip.error().text;
    }
};

}

TEST_CASE("a clip is what the recorder made of the range, or the reason why there is none") {
    Bench bench;
    // The script writes its own arguments as the clip, so the answer shows the command line.
    const std::string told = bench.prepare(R"(echo "$@" > "$file")");
    CHECK(told.contains(" -f mp4 -ss 7 -i " + (bench.folder / "film.mp4").native() + " -t 30 -map 0:v:0 "));

    struct Row { std::string_view script, answer; };
    for (const auto& [script, answer] : {
             Row{"exit 0", "! No video was produced for this range."},
             Row{R"(head -c 47 /dev/zero > "$file")", "! No video was produced for this range."},
             Row{R"(ln -s "$0" "$file")", "! No video was produced for this range."},
             Row{R"(truncate -s 25165825 "$file")", "! The prepared video is too large. Select a shorter clip."},
             Row{R"(echo "$@" > "$file"; exit 1)", "! The video could not be prepared. Try another range."},
             Row{R"(kill -9 $$)", "! The video could not be prepared. Try another range."}}) {
        CAPTURE(script);
        CHECK(bench.prepare(script) == answer);
    }
    // Exactly 24 MiB is still accepted; the row above with one byte more is not.
    CHECK(bench.prepare(R"(truncate -s 25165824 "$file")").size() == 25'165'824);
}

TEST_CASE("one clip is made at a time, and only for as long as its player is there") {
    Bench bench;
    const auto pid = bench.folder / "pid";
    std::string first;
    std::thread preparing([&] { first = bench.prepare(fmt::format("printf $$ > '{}'; sleep 60", pid.native())); });
    const bool has_begun = soon([&] { return !text_in(pid).empty(); });
    const auto second = capture::encode_clip_range(bench.program, bench.folder / "film.mp4", 0, 1,
                                                   [] { return Result<>(); });
    bench.may_go_on = false;
    // Joined before the first REQUIRE, which throws on failure: destroying a thread that is still
    // joinable would end the whole program.
    preparing.join();
    REQUIRE(has_begun);
    CHECK(second == fail("A clip is already being prepared."));
    CHECK(first == "! Enough.");
    // The recorder itself must be gone too, not just given up on.
    CHECK_FALSE(fs::exists("/proc/" + text_in(pid)));

    bench.may_go_on = true;
    CHECK(bench.prepare(R"(echo "$@" > "$file")").contains("clip.mp4"));
}
