#include "launch/tracking.h"
#include "support/killed.h"
#include "support/profile.h"
#include "support/soon.h"

using namespace std::chrono_literals;

namespace {

const std::string game = "openttd";

platform::Process start_game() { return platform::Process::start({"/bin/sleep", {"60"}}).value(); }

struct Listener : launch::Follower {
    void played(Core&, std::uint64_t, bool is_last) override { last_calls += is_last; }
    int last_calls = 0;
};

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
