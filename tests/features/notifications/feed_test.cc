/*
 * Checks the notices that are built from ended downloads, checked releases and unlocked
 * achievements. Each case fills the inputs held by a Player and then looks at the candidates that
 * build_notification_feed returns. The ids are digests of what happened, so the same event gets
 * the same id whenever the feed is built again, and the history can tell what it has already seen.
 */
#include "base/clock.h"
#include "base/digest.h"
#include "base/text.h"
#include "json/read.h"
#include "notifications/feed.h"
#include <doctest/doctest.h>

using namespace notifications;

namespace {

// Holds all that the feed is built from, empty at first. Releases and journal are shared pointers
// and have to point to something from the start; a case puts a new object in their place.
struct Player {
    Events events{.releases = std::make_shared<catalogue::Releases>(),
                  .journal = std::make_shared<achievements::Journal>()};
    library::Document library;
    preferences::PreferencesDocument preferences;
    catalogue::AchievementRegistry registry;

    std::vector<Candidate> feed() const {
        return build_notification_feed(events, library, preferences, registry);
    }
};

}

TEST_CASE("a download tells once that it failed, and once that it is installed") {
    Player player;
    // The last value is the error: with a text the download failed, with none it was installed.
    // Both endings belong to the same job.
    player.events.endings = {{"download-a", "zelda64", "Zelda 64", "v2", "The package changed."},
                             {"download-a", "zelda64", "Zelda 64", "v2", std::nullopt}};
    const auto feed = player.feed();
    REQUIRE(feed.size() == 2);
    const auto& [failed, concerns_player] = feed[0];
    // The outcome is part of the id, so the failure and the later success of one job are two
    // separate notices.
    CHECK(failed.id == sha256_hex("download:download-a:failed"));
    CHECK(failed.title == "Zelda 64 download needs attention");
    CHECK(failed.message == "The package changed.");
    // Zero means that the notice is unread.
    CHECK(failed.read_at == 0);
    CHECK(concerns_player);
    CHECK(feed[1].notice.id == sha256_hex("download:download-a:complete"));
    CHECK(feed[1].notice.title == "Zelda 64 installed");
    CHECK(feed[1].notice.message ==
          "v2 was installed and verified. Original game data may still need preparation.");
}

TEST_CASE("releases concern whoever has the game, wants it or follows it") {
    Player player;
    catalogue::Releases releases;
    for (auto game : {"a", "b", "c", "d"})
        releases[game] = {.game_id = game, .release_id = 7, .tag = "v7", .name = "Seven", .checked_at = 5000};
    // The number of files and the digest go into the id: two files and "ab" give
    // "release:b:7:2:ab", while a has no files and ends in "7:0:". A release whose files change is
    // thereby a new notice.
    releases["b"].assets = {{.id = 1}, {.id = 2, .sha256 = "ab", .managed = true}};
    player.events.releases = std::make_shared<catalogue::Releases>(releases);
    // Of the four games b is in the library, c is followed and d is hidden, while nothing is known
    // about a.
    player.library.entries["b"] = std::make_shared<library::Entry>();
    player.preferences.games["c"].followed = true;
    player.preferences.games["d"].hidden = true;

    const auto feed = player.feed();
    REQUIRE(feed.size() == 4);
    CHECK(feed[0].notice.id == sha256_hex("release:a:7:0:"));
    CHECK(feed[0].notice.title == "Release checked: a");
    CHECK(feed[0].notice.message == "v7 · Seven. Open the project to read the developer's release notes.");
    CHECK(feed[0].notice.created_at == 5000);
    CHECK(feed[1].notice.id == sha256_hex("release:b:7:2:ab"));
    const bool concerns[] = {feed[0].concerns_player, feed[1].concerns_player, feed[2].concerns_player,
                             feed[3].concerns_player};
    // All four releases are in the feed, and only this flag tells them apart. The history has to
    // know of the others too, so that they do not turn into news later.
    CHECK(std::ranges::equal(concerns, std::initializer_list{false, true, true, false}));
}

TEST_CASE("achievements that saves have shown are told when the game still has them") {
    Player player;
    // Achievement two has neither title nor description, so its notice falls back on general
    // words.
    player.registry = json::read<catalogue::AchievementRegistry>(R"({"series": [{
        "gameId": "a", "title": "Aria", "achievements": [
        {"id": "one", "title": "The first", "description": "Begin."}, {"id": "two"}]}]})").value();
    achievements::Journal journal;
    // Four are unlocked, but gone is no longer in the registry and game z is not in it at all,
    // which leaves two notices.
    journal.unlocked = {{"a", {{"gone", {}}, {"one", {.detected_at = 9}}, {"two", {}}}}, {"z", {{"one", {}}}}};
    player.events.journal = std::make_shared<achievements::Journal>(journal);
    const auto feed = player.feed();
    REQUIRE(feed.size() == 2);
    CHECK(feed[0].notice.id == sha256_hex("achievement:a:one"));
    CHECK(feed[0].notice.title == "Achievement unlocked: The first");
    CHECK(feed[0].notice.message == "Aria · Begin.");
    CHECK(feed[0].notice.created_at == 9);
    CHECK(feed[1].notice.title == "Achievement unlocked: Game progress");
    CHECK(feed[1].notice.message == "Aria · Saved game progress detected.");
}

TEST_CASE("odd texts and times of others are made fit for the history") {
    Player player;
    const std::string much(1000, 'x');
    // The third ending is left out because its game id is not a valid one. The other two and the
    // release make three notices.
    player.events.endings = {{"1", "a", much, much, std::nullopt},
                             {"2", "a", "T\u0085\r\n", "", "one\r\ntwo\v" + much},
                             {"3", "Not a game", "", "", std::nullopt}};
    player.events.releases = std::make_shared<catalogue::Releases>(
        catalogue::Releases{{"a", {.game_id = "a", .tag = "\x1b[1m", .checked_at = now_unix_ms() * 2}}});
    const auto feed = player.feed();
    REQUIRE(feed.size() == 3);
    for (auto& [notice, concerns_player] : feed) {
        CHECK(check_text(notice.title, longest_title));
        CHECK(check_text(notice.message, longest_message));
        CHECK(is_credible_time(notice.created_at));
    }
    // The title is cut to 180 characters as a whole, with the words that follow the game's title.
    CHECK(feed[0].notice.title.size() == 180);
    // A control character becomes one space and a line feed stays: U+0085 and the carriage return
    // give the two spaces before the line break. The vertical tab in the message becomes a space
    // in the same way.
    CHECK(feed[1].notice.title == "T  \n download needs attention");
    CHECK(feed[1].notice.message.starts_with("one \ntwo xxx"));
}
