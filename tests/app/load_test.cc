/*
 * Checks that times far in the future, as a wrong clock leaves them, neither keep a profile from
 * loading nor get lost.
 */
#include "achievements/progress.h"
#include "base/clock.h"
#include "notifications/history.h"
#include "preferences/activity.h"
#include "preferences/document.h"
#include "support/profile.h"
#include <doctest/doctest.h>

TEST_CASE("whose clock was ahead for an evening, or is far behind now, goes on with everything he has") {
    Profile player;
    // Ten years of 365 days ahead, in milliseconds.
    const auto evening = now_unix_ms() + 10 * 365 * 86'400'000ULL;
    {
        // The lock ends with this block, before the folder is read again.
        auto core = player.store.lock().value();
        REQUIRE(record_launch(*core->preferences, "zelda64", evening));
        REQUIRE(core->preferences->change([&](auto& next) {
            next.games["zelda64"].wishlist_added_at = next.discovery.started_at = evening;
        }));
        REQUIRE(core->notifications->stored.change([&](auto& next) {
            next.items = {{std::string(64, 'a'), "downloads", "zelda64", "Installed", "", evening, 0}};
        }));
        REQUIRE(core->progress->journal.change([&](auto& next) {
            next.unlocked["openmw"]["auto-level-2"] = {evening, "openmw-esm", 1, std::string(64, 'b')};
        }));
    }
    Core core = app::load(player.folder.path).value();
    CHECK_FALSE(core.notifications->failure);
    CHECK(core.notifications->stored->items[0].created_at == evening);
    // A change after the first load must be stored together with the odd times, so the second load
    // shows whether they survive being written and not just being read.
    REQUIRE(core.preferences->change([](auto& next) { next.games["zelda64"].notes = "back again"; }));
    const Core next = app::load(player.folder.path).value();
    const auto& known = next.preferences->document();
    CHECK(known.activity.at("zelda64").last_played == evening);
    CHECK(known.games.at("zelda64").notes == "back again");
}
