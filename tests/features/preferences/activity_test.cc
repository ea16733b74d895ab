#include "preferences/activity.h"
#include "support/profile.h"
#include <doctest/doctest.h>

using namespace preferences;

TEST_CASE("play is recorded, the newest session first") {
    Profile profile;
    auto store = profile.store.lock();
    State& state = *(*store)->preferences;
    REQUIRE(record_launch(state, "zelda64", 7));
    std::vector<PlayReport> reports = {{"zelda64", 10, 10, {}}};
    for (std::uint64_t i = 1; i <= 31; ++i)
        reports.push_back({"zelda64", 0, i, PlaySession{.started_at = i, .ended_at = i, .seconds = i}});
    REQUIRE(record_play(state, reports));
    auto& activity = state.document().activity.at("zelda64");
    CHECK(activity.launches == 1);
    CHECK(activity.last_played == 7);
    CHECK(activity.last_session_seconds == 31);
    CHECK(activity.sessions.size() == 30);
    CHECK(activity.sessions.front().seconds == 31);
    const std::vector<PlayReport> too_long = {{"openttd", 1, 1, {}}, {"zelda64", UINT64_MAX, 1, {}}};
    CHECK(record_play(state, too_long).error() == Error("Invalid play history."));
    CHECK_FALSE(state.document().activity.contains("openttd"));
    CHECK(state.document().activity.at("zelda64").total_seconds == 10);
}
