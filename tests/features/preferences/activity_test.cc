/*
 * Drives a State taken from a locked Profile store and reads its document back to see what
 * launches, play reports and library saves leave there. One case checks how sessions are kept and
 * that a bad batch changes nothing; the other fills the document and checks which entries give
 * way. The state reference comes out of the lock, so it is used while the lock is held.
 */
#include "library/document.h"
#include "preferences/activity.h"
#include "preferences/games.h"
#include "support/profile.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace preferences;

TEST_CASE("play is recorded, the newest session first") {
    Profile profile;
    auto store = profile.store.lock();
    State& state = *(*store)->preferences;
    REQUIRE(record_launch(state, "zelda64", 7));
    std::vector<PlayReport> reports = {{"zelda64", 10, 10, {}}};
    // One session more than the 30 that stay. The number serves as start, end and length alike, so
    // front().seconds tells which session leads.
    for (std::uint64_t i = 1; i <= 31; ++i)
        reports.push_back({"zelda64", 0, i, PlaySession{.started_at = i, .ended_at = i, .seconds = i}});
    REQUIRE(record_play(state, reports));
    auto& activity = state.document().activity.at("zelda64");
    CHECK(activity.launches == 1);
    CHECK(activity.last_played == 7);
    CHECK(activity.last_session_seconds == 31);
    CHECK(activity.sessions.size() == 30);
    CHECK(activity.sessions.front().seconds == 31);
    // The first report is fine by itself; the second would push a total of 10 past 64 bits.
    // Neither may be applied.
    const std::vector<PlayReport> too_long = {{"openttd", 1, 1, {}}, {"zelda64", UINT64_MAX, 1, {}}};
    CHECK(record_play(state, too_long).error() == Error("Invalid play history."));
    CHECK_FALSE(state.document().activity.contains("openttd"));
    CHECK(state.document().activity.at("zelda64").total_seconds == 10);
}

TEST_CASE("games that are gone make room for new ones, the longest unplayed first") {
    Profile profile;
    auto store = profile.store.lock();
    State& state = *(*store)->preferences;
    const auto own = [](int number) { return fmt::format("custom-{}", number); };
    REQUIRE(put_library_entry(*(*store)->library, {.game_id = own(1), .title = "Own", .custom = true,
                                                   .now = {.executable = "/own.exe", .sha256 = std::string(64, 'a')}}));
    REQUIRE(state.change([&](PreferencesDocument& next) {
        // custom-1 is the longest unplayed, then custom-2 and custom-3. The library entry keeps
        // the first and library_saved the second, so custom-3 is the one to go.
        for (int i = 1; i <= 1000; ++i) next.games[own(i)], next.activity[own(i)].last_played = i;
        next.games[own(2)].library_saved = true;              // as a pinned web game
    }));
    REQUIRE(record_launch(state, "zelda64", 5000));
    REQUIRE(save_game_to_library(state, "zelda64"));
    const auto check = [&](auto& games) {
        CHECK(games.size() == 1000);
        for (auto& kept : {own(1), own(2), own(4), std::string("zelda64")}) CHECK(games.contains(kept));
        CHECK_FALSE(games.contains(own(3)));
    };
    check(state.document().activity);
    check(state.document().games);
}
