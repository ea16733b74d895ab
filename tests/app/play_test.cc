/*
 * Drives a launcher from outside, as its player would: commands go in through `player(command,
 * arguments)`, and what they led to is read from the snapshots that `wait_for` hands to a
 * predicate. Shell scripts take the place of the runner and of `python3`, and the file `window` in
 * the home folder links them to the test. It appears once the game is up, and the game ends when
 * the test removes it. Both cases return at once if the catalogue has no `paper-boats`.
 */
#include "catalogue/games.h"
#include "json/read.h"
#include "support/player.h"
#include "support/soon.h"
#include <algorithm>
#include <doctest/doctest.h>
#include <fmt/format.h>

namespace {

using json::Value;

// Dereferences what `find` gives, as `boats` does too, so the snapshot must hold these members.
// `boats` can be asked only after a launch has made an entry under `activity`.
bool is_running(const Value& snapshot) { return !snapshot.find<json::Array>("running")->empty(); }
const Value& boats(const Value& snapshot) {
    return *snapshot.find("preferences")->find("activity")->find("paper-boats");
}

// A runner that plays the sample, which is a shell script too; `python3` stands in for its window and waits for the
// end.
void write_runner(const TemporaryFolder& home) {
    // The script gets the home folder inside single quotes, so a path with such a quote in it
    // would break the script. Without the mode 0755 the file could not be executed.
    const auto program = [&](std::string_view name, std::string_view script) {
        write_text(home / name, fmt::format("#!/bin/sh\nhome='{}'\n{}\n", home.path.native(), script));
        std::filesystem::permissions(home / name, std::filesystem::perms(0755));
    };
    std::filesystem::create_directory(home / "bin");
    // Runs the file only if it begins with `MZ='`, which is the mark of a Windows program and, to
    // a shell, the start of an assignment. Otherwise the chain of `&&` stops and the runner fails.
    // `bin` comes first in PATH so that the script below is found as `python3`, and `exec` keeps
    // the process number that the launcher was given.
    program("runner", R"sh([ "$(head -c 4 "$1")" = "MZ='" ] && PATH="$home/bin:$PATH" exec sh "$@")sh");
    // The shell makes `window` before `grep` reads, so the file shows that the game has begun, not
    // what was counted. The loop looks every 10 ms and ends with status 0 once the file is gone.
    program("bin/python3", R"(grep -c 'Paper Boats' > "$home/window"
        while [ -e "$home/window" ]; do sleep 0.01; done)");
    write_text(Launcher::configuration(home) / "runner.json",
               fmt::format(R"({{"command":["{}"]}})", (home / "runner").native()));
}

}

TEST_CASE("a newcomer installs the sample game, plays it, and finds the play time afterwards") {
    if (!catalogue::find_game("paper-boats")) return;         // a build for players
    Player player;
    write_runner(player.home);
    const auto release = json::read<Value>(player("check_release", R"({"gameId":"paper-boats"})")).value();
    // The id is a number and goes into the next command without quotes.
    const auto asset = *std::get<json::Array>(*release.find("assets"))[0].find("id")->whole();
    const auto job = player("queue_install", fmt::format(R"({{"gameId":"paper-boats","assetId":{}}})", asset));
    // Answers are JSON text, so a string begins with its quote.
    CHECK(job.starts_with("\"download-"));
    player.wait_for([](const Value& now) { return !now.find<json::Array>("entries")->empty(); });

    const auto play = [&] {
        // A launch answers with a bare number. A refusal begins with "!" and a string with a
        // quote, and `atoi` makes 0 of either.
        const auto pid = player("launch_game", R"({"gameId":"paper-boats"})");
        CHECK(std::atoi(pid.c_str()) > 0);
        REQUIRE(soon([&] { return std::filesystem::exists(player.home / "window"); }));
    };
    play();
    // Wait until a second has been counted. If the game ended sooner, `totalSeconds` below could
    // still be 0.
    player.wait_for(
        [](const Value& now) { return *now.find<json::Array>("running")->at(0).find("seconds")->whole() > 0; });
    std::filesystem::remove(player.home / "window");
    auto activity = boats(player.wait_for([](const Value& now) { return !is_running(now); }));
    CHECK(activity.find("launches")->whole() == 1);
    CHECK(*activity.find("totalSeconds")->whole() > 0);
    const Value session = activity.find<json::Array>("sessions")->at(0);
    CHECK(session.find("exitCode")->whole() == 0);
    CHECK(session.find("playSessionId"));

    play();
    // The launcher ends while `window` still exists, so it has to leave a record of the running
    // game for the next start.
    CHECK(player.launcher->finish() == 0);                    // the game goes on
    // Earlier launchers, to which the player may go back meanwhile, refuse members that they do not know.
    const auto left = json::read<Value>(text_in(player.data() / "running-games-v1.json")).value();
    CHECK(left.find<json::Object>("paper-boats")->size() == 3);                  // its program, and two answers
    CHECK(std::filesystem::exists(player.home / "window"));
    // Now the game ends while no launcher runs, so nobody is there to receive its exit code. That
    // is why the second session has null where the first had 0.
    std::filesystem::remove(player.home / "window");
    player.start();
    // The predicate accepts the first snapshot, so the launch must already be counted in it.
    activity = boats(player.wait_for([](const Value&) { return true; }));
    CHECK(activity.find("launches")->whole() == 2);
    // The newest session stands first: the earlier one, with exit code 0, would fail here.
    CHECK(std::holds_alternative<std::nullptr_t>(*activity.find<json::Array>("sessions")->at(0).find("exitCode")));
}

TEST_CASE("a newcomer gets the free episodes, and prepares a disc image for the sample that needs one") {
    if (!catalogue::find_game("paper-boats")) return;         // a build for players
    Player player;
    write_runner(player.home);
    for (auto game : {"devilutionx", "rigelengine", "jak-and-daxter-opengoal"}) player.install_game(game);
    CHECK(player("install_diablo_shareware") == R"("Diablo shareware is ready. Launch DevilutionX to play.")");
    CHECK(player("install_rigel_shareware") ==
          R"("Duke Nukem II shareware is ready. Launch RigelEngine to play episode one.")");

    const std::string disc = player.home / "disc.iso", game = R"({"gameId":"jak-and-daxter-opengoal"})";
    // Linux takes at most 131,072 bytes as one argument, so 200,000 cannot be passed on that way.
    write_text(disc, std::string(200'000, 'd'));              // more than a program takes as a word
    CHECK(player("launch_game", game) ==
          "! Prepare your original PS2 ISO before launching this managed OpenGOAL copy.");
    // The answer to the file dialog is given before the command that asks for it. Null means that
    // no file was chosen, and then no preparation starts.
    player.launcher->say(R"({"dialog":null})");
    CHECK(player("prepare_original_data", game) == "null");
    const auto prepare = [&] {
        player.launcher->say(fmt::format(R"({{"dialog":"{}"}})", disc));
        CHECK(std::atoi(player("prepare_original_data", game).c_str()) > 0);
    };
    // Looks at the first preparation only, so the second one must replace the failed one or stand
    // before it.
    const auto wait_for_end = [&](std::string_view end) {
        player.wait_for([&](const Value& now) {
            return *now.find<json::Array>("preparations")->at(0).find<std::string>("status") == end;
        });
    };
    prepare();
    CHECK(player("cancel_preparation", game) == "null");
    // A cancelled preparation ends as `failed`. Waiting for that keeps it from overlapping with
    // the next one.
    wait_for_end("failed");
    prepare();
    wait_for_end("complete");
    CHECK(std::atoi(player("launch_game", game).c_str()) > 0);
    // The snapshot is ignored here; `wait_for` only repeats the look for the file.
    player.wait_for([&](const Value&) { return std::filesystem::exists(player.home / "window"); });
}
