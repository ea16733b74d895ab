/*
 * Pins down when downloads are held back by play, by the daily hours and by offline mode, and
 * which of these is reported when several apply. One test puts the same question to the general
 * check and to the guards of three other features, and expects the same answer. The other reports
 * progress on a queued job and looks at the state in which the job is kept. Both set up a fresh
 * profile, change its settings, queue and running games, and only then ask.
 */
#include "backups/publisher_files.h"
#include "downloads/job_status.h"
#include "downloads/waits.h"
#include "launch/state.h"
#include "library/document.h"
#include "mods/download.h"
#include "preferences/document.h"
#include "preferences/download_window.h"
#include "support/profile.h"
#include "workshop/guards.h"
#include <doctest/doctest.h>
#include <initializer_list>

using namespace downloads;
using library::DuringPlay;

namespace {

// An online profile with one queued job, which belongs to the game ares. The second test relies on
// that name: playing ares means playing the job's own game.
struct Player : Profile {
    Core& core = **store.lock();

    Player() {
        set([](auto& settings) { settings.offline = false; });
        core.downloads->stored.touch([](Document& queue) { queue.jobs = {{.id = "download-a", .game_id = "ares"}}; });
    }
    void set(auto change) { REQUIRE(core.preferences->change([&](auto& next) { change(next.settings); })); }
    // The library entry carries the rule, and indexing the launch games creates an entry for the
    // game. That bare entry is enough to count as play.
    void play(const char* game, DuringPlay rule) {
        REQUIRE(library::put_library_entry(*core.library, {.game_id = game,
                                                           .now = {.sha256 = std::string(64, 'a')},
                                                           .updates = {.during_play = rule}}));
        core.launch->games[game];
    }
    const Job& job() { return core.downloads->jobs()[0]; }
};

}

TEST_CASE("what play and the settings hold back is the same for games, mods, packs and backups") {
    using enum DuringPlay;
    struct Case { bool pauses_by_default; std::vector<DuringPlay> played; bool comes; };
    // One game that forbids is enough. With the default on, allow beside inherit still stops
    // downloads, as the inheriting game follows the default. With it off, inherit lets them
    // through, but a single pause stops them.
    for (const auto& [pauses, played, comes] : std::initializer_list<Case>{{true, {}, true},
                                                                           {true, {inherit}, false},
                                                                           {true, {allow}, true},
                                                                           {true, {allow, inherit}, false},
                                                                           {false, {inherit, allow}, true},
                                                                           {false, {allow, pause}, false}}) {
        Player player;
        player.set([&](auto& settings) { settings.pause_downloads_while_playing = pauses; });
        player.core.downloads->stored.touch([](Document& queue) { queue.jobs.clear(); });    // mods make way for these
        // There are names for two games only; a third in a row would reuse the second one's name.
        for (std::size_t i = 0; i < played.size(); ++i) player.play(i ? "openttd" : "freedoom-1", played[i]);
        CHECK(why_nothing_comes(player.core) == (comes ? std::nullopt : std::optional(Wait::play)));
        CHECK(mods::mod_downloads_allowed_now(player.core) == comes);
        CHECK(workshop::ensure_downloads_allowed(player.core).has_value() == comes);
        CHECK(backups::require_download_window(player.store).has_value() == comes);
    }
    Player player;
    const unsigned now = preferences::minute_of_day();
    player.set([&](auto& settings) {
        settings.download_schedule = true;
        // The window opens an hour from now and closes an hour later, so now lies outside it. The
        // remainder wraps past midnight: at 23:30, minute 1410, the window runs from 30 to 90.
        settings.download_start = std::uint16_t((now + 60) % 1440);
        settings.download_end = std::uint16_t((now + 120) % 1440);
    });
    CHECK(why_nothing_comes(player.core) == Wait::hours);
    player.set([](auto& settings) { settings.offline = true; });
    // The hours still forbid downloads here, yet offline mode is what gets named.
    CHECK(why_nothing_comes(player.core) == Wait::offline);
}

TEST_CASE("a download that has to stop is kept with what it waits for") {
    struct Case { Origin origin; bool is_offline; const char* played; Status status; Wait wait; const char* told; };
    using enum Status;
    // The job's own game makes it scheduled, another game makes it paused. When offline mode
    // applies as well, another game is named before it, while for the job's own game offline mode
    // is named.
    for (const auto& [origin, is_offline, played, status, wait, told] : std::initializer_list<Case>{
             {Origin::manual, false, "openttd", paused, Wait::play, "Paused while a tracked game is running."},
             {Origin::manual, false, "ares", scheduled, Wait::play, "Waiting for play or setup to finish."},
             {Origin::manual, true, nullptr, paused, Wait::offline, "Paused in offline mode."},
             {Origin::manual, true, "openttd", paused, Wait::play, "Paused while a tracked game is running."},
             {Origin::manual, true, "ares", scheduled, Wait::offline, "Waiting for online mode."},
             {Origin::automatic, false, nullptr, paused, Wait::policy, "Paused by this game's update policy."}}) {
        CAPTURE(told);
        Player player;
        player.set([&](auto& settings) { settings.offline = is_offline; });
        player.core.downloads->stored.touch([&](Document& queue) { queue.jobs[0].origin = origin; });
        if (played) player.play(played, DuringPlay::inherit);
        // The report is turned down, so the 5 it carries is not stored and downloaded stays 0.
        CHECK_FALSE(apply_job_status(player.core, "download-a", {downloading, 5}));
        CHECK(player.job().status == status);
        CHECK(player.job().wait == wait);
        CHECK(player.job().error == told);
        CHECK(player.job().downloaded == 0);
    }
    Player player;
    CHECK(apply_job_status(player.core, "download-a", {downloading, 5}));
    CHECK(player.job().downloaded == 5);
}
