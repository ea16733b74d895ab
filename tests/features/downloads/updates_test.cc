/*
 * Drives the update queue through the launcher's commands and through direct calls, with one
 * managed game in the library that has an update waiting. A policy set on the library entry
 * reaches the queue through the command that sets it, apply_update_policy or
 * reconcile_policy_pauses, and the tests then read the job's status, origin and reason. Clock
 * shifts replace waiting, and a scripted local service replaces the release host.
 */
#include "base/clock.h"
#include "catalogue/releases.h"
#include "downloads/updates.h"
#include "library/document.h"
#include "preferences/document.h"
#include "storage/busy.h"
#include "support/local_service.h"
#include "support/profile.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace downloads;
using library::UpdateMode;

namespace {

// A player with an old RetroArch.
struct Player : Profile {
    // The installed release has made-up ids and a made-up digest, so the release in the store
    // counts as an update from the start. The id of that release's first asset is kept to
    // recognise the queued job.
    Player() {
        Core& core = **this;
        const auto& release = *core.releases->find("retroarch");
        library::Entry entry{.game_id = "retroarch",
                             .now = {.sha256 = std::string(64, 'a'), .managed = library::ManagedInstallation()}};
        entry.now.managed->current = {.root = folder / "games/retroarch/release-1",
                                  .version = "1.0",
                                  .release_id = 1,
                                  .asset_id = 1,
                                  .digest = "old"};
        REQUIRE(library::put_library_entry(*core.library, entry));
        REQUIRE(core.preferences->change([](auto& next) { next.settings.offline = false; }));
        asset = release.assets.at(0).id;
    }
    Core& operator*() { return **store.lock(); }
    // Changes only the library entry. The queue learns of it when a later call compares the two,
    // which is why tests call reconcile_policy_pauses or apply_update_policy afterwards.
    void set(UpdateMode mode, bool hold = false) {
        library::Entry entry = *(**this).library->find("retroarch");
        entry.updates = {.mode = mode, .hold = hold};
        REQUIRE(library::put_library_entry(*(**this).library, entry));
    }
    const std::vector<Job>& jobs() { return (**this).downloads->jobs(); }
    std::uint64_t asset;
};

}

TEST_CASE("all updates are queued at once, but for those that are held or busy") {
    Player player;
    player.set(UpdateMode::manual, true);
    CHECK(player("queue_updates") == R"({"queued":0,"skipped":0,"held":1})");
    CHECK(player("queue_install", fmt::format(R"({{"gameId":"retroarch","assetId":{}}})", player.asset)) ==
          "! " + std::string(library::hold_reason));
    player.set(UpdateMode::manual);
    {
        const storage::BusyGame moving{player.store, *player, "retroarch"};
        CHECK(player("queue_updates") == R"({"queued":0,"skipped":1,"held":0})");
    }
    // A game that is busy only for a moment does not keep its update out, unlike the move above.
    const storage::BusyGame brief{player.store, *player, "retroarch", {}, storage::BusyGame::Takes::a_moment};
    CHECK(player("queue_updates") == R"({"queued":1,"skipped":0,"held":0})");
    CHECK(player("queue_updates") == R"({"queued":0,"skipped":1,"held":0})");
    CHECK(player.jobs().at(0).asset.id == player.asset);
}

TEST_CASE("a policy brings an update into the queue, and takes it back") {
    Player player;
    auto set_policy = [&](std::string_view mode) {
        return player(
            "set_game_update_policy",
            fmt::format(R"({{"gameId":"retroarch","value":{{"mode":"{}","hold":false,"duringPlay":"inherit"}}}})",
                        mode));
    };
    // The entry's policy is still the default one, which lets no automatic job in.
    CHECK(apply_update_policy(*player, "retroarch", Origin::automatic) == false);
    CHECK(set_policy("automatic") == "null");                 // the release was checked a moment ago
    REQUIRE(player.jobs().size() == 1);
    CHECK(player.jobs()[0].origin == Origin::automatic);

    // An automatic job comes later than the new policy admits, so it stays in the queue but
    // paused, with the policy as its reason. Neither a single resume nor resume_all gets past
    // that.
    CHECK(set_policy("on-launch") == "null");
    CHECK(player.jobs()[0].status == Status::paused);
    CHECK(player.jobs()[0].error == sentence_of(Wait::policy));
    const std::string resume = fmt::format(R"({{"id":"{}","action":"resume"}})", player.jobs()[0].id);
    CHECK(player("control_download", resume) == "! " + std::string(sentence_of(Wait::policy)));
    CHECK(player("control_downloads", R"({"action":"resume_all"})") == "0");
    const char* wait = "The reviewed update is in Downloads. Play again after it installs.";
    // Play takes the waiting job over: it becomes an on-launch job, which this policy admits, and
    // is queued again. Until it is installed, the game is refused with this sentence.
    CHECK(refuse_play_before_update(*player, "retroarch").error().text == wait);
    CHECK(player.jobs()[0].status == Status::queued);
    CHECK(player.jobs()[0].origin == Origin::on_launch);

    // One that waits for the player keeps him from nothing; what did not come to an end does not come back with Play.
    for (auto action : {Action::pause, Action::cancel}) {
        REQUIRE(control_job(*(*player).downloads, player.jobs()[0].id, action, false));
        CHECK(refuse_play_before_update(*player, "retroarch"));
    }
    CHECK(player.jobs().size() == 1);
    CHECK(player("set_game_update_policy", R"({"gameId":"dolphin","value":{}})") ==
          "! Install a managed package before setting its update policy.");
}

TEST_CASE("a failed update that made way in a full queue does not come back by itself the same day") {
    Player player;
    player.set(UpdateMode::automatic);
    const auto comes = [&] { return apply_update_policy(*player, "retroarch", Origin::automatic) == true; };
    REQUIRE(comes());
    (*player).downloads->stored.touch([](Document& now) {
        set_status(now.jobs[0], Status::failed, "It has no program.");
        // Fills the queue to 60 entries with copies of the failed job, each with its own id and
        // game. They are dated 1'000 later, so the first stays the oldest and is the one to make
        // room.
        now.jobs.resize(60, now.jobs[0]);
        for (std::size_t i = 1; i < now.jobs.size(); ++i) {
            now.jobs[i].id = fmt::format("download-{}", i);
            now.jobs[i].game_id = fmt::format("game-{}", i);
            now.jobs[i].created_at += 1'000;
        }
    });
    const auto dolphin = *(*player).releases->find("dolphin");
    REQUIRE(enqueue_download(*(*player).downloads, {.release = dolphin, .asset_id = dolphin.assets.at(0).id}));
    CHECK_FALSE(has_active_download(*(*player).downloads, "retroarch"));
    CHECK_FALSE(comes());
    // Kept in a variable, as the clock is ahead only while the object lives. 25 hours are past the
    // day for which the failure is remembered, although its job has left the queue.
    const ClocksAhead next_day{std::chrono::hours(25)};
    CHECK(comes());
}

TEST_CASE("the queue follows the games' policies, and is as it was while these say nothing new") {
    Player player;
    auto& stored = (*player).downloads->stored;
    const auto change = [&](UpdateMode mode, bool hold = false) {
        // An equal revision before and after means that the stored queue was not touched, not even
        // with the same values.
        const auto before = stored.revision();
        player.set(mode, hold);
        reconcile_policy_pauses(*player);
        return stored.revision() != before;
    };
    player.set(UpdateMode::automatic);
    REQUIRE(apply_update_policy(*player, "retroarch", Origin::automatic) == true);
    CHECK_FALSE(change(UpdateMode::priority));
    CHECK(change(UpdateMode::manual));
    CHECK(player.jobs()[0].error == sentence_of(Wait::policy));
    CHECK_FALSE(change(UpdateMode::manual));
    CHECK(change(UpdateMode::manual, true));
    CHECK(player.jobs()[0].error == sentence_of(Wait::hold));

    // An earlier version of the launcher stored the sentence alone.
    stored.touch([](Document& queue) { queue.jobs[0].wait.reset(); });
    REQUIRE(stored.save());
    // Loading reads the saved file into a separate queue and works out the reason from the
    // sentence. The live queue still has no reason, so it is put back by hand below.
    CHECK(load_download_queue(player.folder.path).value()->jobs()[0].wait == Wait::hold);

    stored.touch([](Document& queue) { queue.jobs[0].wait = Wait::hold; });
    CHECK(change(UpdateMode::automatic));
    CHECK(player.jobs()[0].status == Status::queued);
    CHECK(player.jobs()[0].error.empty());
    for (Status status : {Status::paused, Status::downloading}) {                // by the player; in the worker's hands
        // Neither status comes from a policy, so reconciling leaves the job alone, although manual
        // admits no automatic job.
        stored.touch([&](Document& queue) { set_status(queue.jobs[0], status); });
        CHECK_FALSE(change(UpdateMode::manual));
    }
}

TEST_CASE("a release host that does not answer holds up a start for seconds, and not the next one") {
    Player player;
    library::Entry game{.game_id = "nanosaur",
                        .now = {.sha256 = std::string(64, 'a'), .managed = library::ManagedInstallation()}};
    game.now.managed->current = {
        .root = player.folder / "games/nanosaur/release-1", .version = "?", .release_id = 1, .digest = "old"};
    game.updates.mode = UpdateMode::on_launch;
    REQUIRE(library::put_library_entry(*(*player).library, game));

    support::LocalService service({.folder = player.folder.path, .hosts = {"api.github.com"}});
    net::Client client(service.endpoints());
    const std::string latest = "GET https://api.github.com/repos/jorio/Nanosaur/releases/latest";
    std::optional<ClocksAhead> three_seconds;
    // The host stays silent while the clock jumps three seconds at the request. The shift is held
    // outside the handler, so it lasts after the handler has returned.
    service.script(latest, [&](const support::Asked&) {
        three_seconds.emplace(std::chrono::seconds(3));
        return support::Reply{.fault = support::Reply::Fault::silent};
    });
    const auto start_twice = [&] {
        // Play is allowed each time: a check that fails does not lock the player out of the game.
        for (int i = 0; i < 2; ++i) CHECK(require_reviewed_update_before_play(player.store, client, "nanosaur"));
    };
    const auto begin = std::chrono::steady_clock::now();
    start_twice();
    CHECK(service.asked(latest).size() == 1);
    CHECK(std::chrono::steady_clock::now() < begin + std::chrono::seconds(15));

    service.script(latest, {404});
    const ClocksAhead later{std::chrono::minutes(5)};
    // After five minutes the host is asked again, but by only one of the two starts, which brings
    // the count from 1 to 2.
    start_twice();
    CHECK(service.asked(latest).size() == 2);
}
