#include "base/clock.h"
#include "preferences/activity.h"
#include "preferences/document.h"
#include "store/state_files.h"
#include "support/profile.h"
#include <doctest/doctest.h>

TEST_CASE("whoever cannot start because the clock was set back is told so, and has everything once it is right") {
    Profile player;
    REQUIRE(record_launch(*(*player.store.lock())->preferences, "zelda64", now_unix_ms()));
    const auto load = [&] { return app::load(player.folder.path); };
    {
        const ClocksAhead empty_battery(-std::chrono::hours(24 * 365 * 10));
        CHECK(load().error().text ==
              "Invalid play history. (" + (player.folder / store::preferences_file.name).string() + ") This file was "
              "written later than today: set the date of this computer right, then start again.");
    }
    CHECK(load().value().preferences->document().activity.at("zelda64").launches == 1);
}
