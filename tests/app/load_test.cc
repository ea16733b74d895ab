#include "notifications/history.h"
#include "preferences/activity.h"
#include "preferences/document.h"
#include "store/state_files.h"
#include "support/profile.h"
#include <doctest/doctest.h>

TEST_CASE("a clock that was set back keeps nobody out, and nothing is lost") {
    Profile player;
    const auto now = now_unix_ms();
    {
        const auto core = player.store.lock();
        REQUIRE(record_launch(*(*core)->preferences, "zelda64", now));
        const notifications::Notice notice{.id = std::string(64, 'a'), .category = "updates", .game_id = "zelda64",
                                           .title = "Zelda", .message = "There is news.", .created_at = now};
        REQUIRE(save_notification_history(*(*core)->notifications, {.initialized = true, .items = {notice}}));
    }

    const ClocksAhead empty_battery(-std::chrono::hours(24 * 365 * 10));
    for (int start = 0; start < 2; ++start) {
        Core core = app::load(player.folder.path).value();
        CHECK(core.preferences->document().activity.at("zelda64").last_played == now);
        CHECK(core.notifications->stored->items.size() == 1);
        CHECK(core.preferences->change([](auto& next) { next.settings.offline = true; }));
    }
}

TEST_CASE("a time that no clock shows is a damaged file") {
    Profile player;
    const auto file = player.folder / store::preferences_file.name;
    REQUIRE(record_launch(*(*player.store.lock())->preferences, "zelda64", 7));
    std::string text = text_in(file);
    const std::string seven = R"("lastPlayed": 7)";
    REQUIRE(text.contains(seven));
    write_text(file, text.replace(text.find(seven), seven.size(), R"("lastPlayed": 253402300800000)"));
    CHECK(app::load(player.folder.path).error().text == "Invalid play history. (" + file.string() + ")");
}
