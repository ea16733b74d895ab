/*
 * Checks that play time survives killed launchers, a full disk and a changed clock, with real
 * sleep processes as games. The cases load a core from a temporary folder, track a process and
 * call the watch function, which is what notices elapsed time and ended games. ClocksAhead objects
 * add up while they live, so the expected totals are sums of their seconds. Loading the folder
 * again stands for the next launcher.
 */
#include "launch/tracking.h"
#include "launch/left_running.h"
#include "preferences/document.h"
#include "support/killed.h"
#include "support/profile.h"
#include "support/soon.h"

using namespace std::chrono_literals;

namespace {

const std::string game = "openttd";

platform::Process start_game() { return platform::Process::start({"/bin/sleep", {"60"}}).value(); }

void end_all(Core& core) {
    // Stopping a process does not take it off the list; the watch call does that, so it is
    // repeated until the list is empty.
    for (auto& [name, tracked] : core.launch->games) tracked.process.stop();
    REQUIRE(soon([&] { return launch::watch_tracked_games(core), core.launch->games.empty(); }));
}

struct Listener : launch::Follower {
    void played(Core&, std::uint64_t, bool is_last) override { last_calls += is_last; }
    int last_calls = 0;
};

}

TEST_CASE("a launcher that is killed keeps the time of play, and the next one counts none of it twice") {
    std::uint64_t before = 0;
    bool was_killed = true;
    // Each round kills the launcher at a later step, until a run gets through to its end; that
    // last run is the one that must keep the full time.
    for (int step = 1; was_killed; ++step) {
        const TemporaryFolder folder;
        REQUIRE(app::load(folder.path));
        was_killed = killed_at(step, [&] {
            Core core = app::load(folder.path).value();
            (void)launch::track(core, game, start_game());
            const ClocksAhead later(120s);
            launch::watch_tracked_games(core);
            const ClocksAhead end(60s);
            core.launch->games.at(game).process.stop();
            while (!core.launch->games.empty()) launch::watch_tracked_games(core);
        });
        if (step % 2) {                                       // the game ends while no launcher runs
            const Core left = app::load(folder.path).value();
            for (auto& [name, tracked] : left.launch->games) tracked.process.stop();
        }
        Core next = app::load(folder.path).value();
        launch::watch_tracked_games(next);
        end_all(next);
        // Without this file the time can only come from the preferences, so whatever had not been
        // moved there would be missing below.
        std::filesystem::remove(folder / "play-time-v1.json");
        const Core now = app::load(folder.path).value();
        const auto& played = now.preferences->document().activity;
        const auto minutes = played.contains(game) ? played.at(game).total_seconds / 60 : 0;
        CAPTURE(step);
        // A later kill may not keep less than an earlier one, and 120 s + 60 s = 180 s sets the
        // ceiling of 3 minutes; the 120 seconds counted twice would give 5.
        CHECK(minutes >= before);
        CHECK(minutes <= 3);
        before = minutes;
    }
    CHECK(before == 3);
}

TEST_CASE("beside a running game only a small file is written, and the player told when that fails") {
    const TemporaryFolder folder;
    Core core = app::load(folder.path).value();
    REQUIRE(launch::track(core, game, start_game()));
    const auto preferences = text_in(folder / "preferences-v1.json");
    std::set<std::string> written;
    bool is_full = false;
    files::interfere([&](files::Step step, const files::Path& path) {
        // The path seen at a rename is the temporary one, hence the .tmp in the expected name.
        if (step == files::Step::rename) written.insert(path.filename());
        const bool fails = is_full && step == files::Step::write;
        return fails ? std::make_error_code(std::errc::no_space_on_device) : files::Failure();
    });
    const ClocksAhead later(30s);
    launch::watch_tracked_games(core);
    launch::watch_tracked_games(core);
    CHECK(written == std::set<std::string>{"play-time-v1.json.tmp"});
    CHECK(core.preferences->document().activity.at(game).total_seconds >= 30);
    CHECK(launch::failures(core).empty());
    written.clear();
    launch::watch_tracked_games(core);
    CHECK(written.empty());

    // The write fails but the game stays tracked, and the next write that succeeds clears the
    // message.
    is_full = true;
    const ClocksAhead full(10s);
    launch::watch_tracked_games(core);
    CHECK(launch::failures(core) == std::set<std::string>{"Could not flush local data."});
    is_full = false;
    const ClocksAhead free(10s);
    launch::watch_tracked_games(core);
    CHECK(launch::failures(core).empty());
    CHECK(text_in(folder / "preferences-v1.json") == preferences);

    is_full = true;
    end_all(core);
    CHECK(launch::failures(core) == std::set<std::string>{"Could not flush local data."});
    files::interfere({});
    Core next = app::load(folder.path).value();               // that launcher is killed
    launch::watch_tracked_games(next);
    // The three shifts give 30 + 10 + 10 = 50 seconds, which have to arrive although the last
    // write, at the game's end, failed.
    CHECK(next.preferences->document().activity.at(game).total_seconds >= 50);
    CHECK(text_in(folder / "preferences-v1.json") != preferences);
}

TEST_CASE("a clock that is set back while a game runs spoils neither its time nor its session") {
    const TemporaryFolder folder;
    Core core = app::load(folder.path).value();
    {
        // When this block ends the clock falls back 24 hours, so the game's start lies in the
        // future for what follows.
        const ClocksAhead tomorrow(24h, true);
        REQUIRE(launch::track(core, game, start_game()));
    }
    const ClocksAhead later(70s);
    launch::watch_tracked_games(core);
    end_all(core);
    const auto& played = core.preferences->document().activity.at(game);
    CHECK(played.total_seconds / 60 == 1);
    REQUIRE(played.sessions.size() == 1);
    CHECK(played.sessions[0].seconds == played.total_seconds);
    CHECK(app::load(folder.path));
}

TEST_CASE("what accompanies a game hears once that it has ended, also when it ends while another's end is written") {
    const TemporaryFolder folder;
    Core core = app::load(folder.path).value();
    const auto listener = std::make_shared<Listener>();
    launch::Launch launch;
    launch.add(listener);
    REQUIRE(launch::track(core, game, start_game(), std::move(launch)));
    REQUIRE(launch::track(core, "zelda64", start_game()));
    core.launch->games.at("zelda64").process.stop();
    {
        // The other game is stopped within the first rename and is known to have ended before that
        // rename goes on, so its end falls into the middle of a watch call.
        const At ending(files::Step::rename, 1, folder.path, [&] {
            auto& process = core.launch->games.at(game).process;
            process.stop();
            CHECK(soon([&] { return process.has_ended(); }));
            return files::Failure();
        });
        REQUIRE(soon([&] { return launch::watch_tracked_games(core), core.launch->games.empty(); }));
    }
    CHECK(listener->last_calls == 1);
}
