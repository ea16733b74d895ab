/*
 * Covers the two ways a discovery record is handled: normalize_discovery repairs it in place to
 * fit the catalogue, while validate_discovery changes nothing and names the first fault. What the
 * former leaves must pass the latter. The last case tries check_tag_list on lists of tags by
 * themselves.
 */
#include "catalogue/games.h"
#include "preferences/discovery.h"
#include <doctest/doctest.h>
#include <functional>

using namespace preferences;

TEST_CASE("a discovery record follows the catalogue") {
    Discovery discovery{.matches = {{"zelda64", {true, false}}, {"gone", {true, true}}},
                        .platform = "No such platform"};
    discovery.systems = discovery.genres = discovery.excluded_genres = {"none"};
    // Only games stay, one of each title, and none whose other edition is excluded.
    discovery.queue = {"gone", "applewin", "zelda64", "2-ship-2-harkinian", "freedoom-1", "gzdoom", "lzdoom"};
    // Four queue entries lie before the cursor, and only zelda64 among them survives. The cursor
    // therefore moves to 1, which is gzdoom, the next one that remains.
    discovery.cursor = 4;
    discovery.visited = {"gone", "freedoom-2"};
    discovery.excluded_tags = {"Retro"};
    discovery.tag_excluded_projects = {"gone", "freedoom-2"};
    REQUIRE(normalize_discovery(discovery));
    CHECK(discovery.queue == std::vector<std::string>{"zelda64", "gzdoom"});
    CHECK(discovery.cursor == 1);
    CHECK(discovery.matches.size() == 1);
    CHECK(discovery.visited == std::vector<std::string>{"freedoom-2"});
    CHECK(discovery.tag_excluded_projects == std::set<std::string>{"freedoom-2"});
    CHECK(discovery.platform.empty());
    CHECK(discovery.systems.size() + discovery.genres.size() + discovery.excluded_genres.size() == 0);
    CHECK(validate_discovery(discovery));

    // Matches belong to the library interests: with those switched off, even the valid zelda64
    // match is dropped.
    discovery.use_library_interests = false;
    REQUIRE(normalize_discovery(discovery));
    CHECK(discovery.matches.empty());
}

TEST_CASE("a discovery record is refused for the first thing that is wrong with it") {
    const std::string values = "Invalid discovery preferences.",
                      projects = "Discovery contains an unknown or repeated project.";
    // An empty refusal means that the record must be accepted. Each change is applied to a fresh
    // record, so the cases do not affect one another.
    struct Case { const char* what; std::string refusal; std::function<void(Discovery&)> change; };
    for (auto& [what, refusal, change] : std::vector<Case>{
        {"as it is", "", [](auto&) {}},
        {"a match outside the queue", values, [](auto& d) { d.matches["freedoom-2"] = {}; }},
        {"a finished queue", "", [](auto& d) { d.cursor = 1; }},
        {"beyond its end", values, [](auto& d) { d.cursor = 2; }},
        {"excluded projects without tags", values, [](auto& d) { d.tag_excluded_projects = {"freedoom-2"}; }},
        {"too many queues", values, [](auto& d) { d.batch = 1'000'001; }},
        {"an unknown genre", values, [](auto& d) { d.genres = {"none"}; }},
        {"an unknown platform", values, [](auto& d) { d.platform = "none"; }},
        {"an unknown project", projects, [](auto& d) { d.visited = {"gone"}; }},
        {"a repeated project", projects, [](auto& d) { d.visited = {"freedoom-1", "freedoom-1"}; }},
    }) {
        INFO(what);
        // With one project in the queue, a cursor of 1 means that it is finished and is allowed,
        // while 2 lies beyond the end.
        Discovery discovery{.queue = {"freedoom-1"}};
        change(discovery);
        auto checked = validate_discovery(discovery);
        CHECK((checked ? "" : checked.error().text) == refusal);
    }
}

TEST_CASE("tags to exclude are words, each once") {
    using Tags = std::vector<std::string>;
    // Five of these make 40 letters in 160 bytes and pass, though 65 plain letters are refused:
    // the limit counts characters, not bytes.
    const std::string rare_letters = "𐐨𐐨𐐨𐐨𐐨𐐨𐐨𐐨";                // four bytes each
    for (auto& tags : {Tags{}, Tags{"Retro", "4X", "日本"}, Tags{std::string(64, 'a')},
                       Tags{rare_letters + rare_letters + rare_letters + rare_letters + rare_letters}})
        CHECK(check_tag_list(tags));
    // Repeats are found regardless of case, for accented letters too. A tag also fails when it is
    // empty, starts with a space, has no letter or digit, holds a tab or is too long.
    for (auto& tags : {Tags{""}, Tags{" a"}, Tags{"Retro", "retro"}, Tags{"Été", "éTÉ"}, Tags{"!?"}, Tags{"a\tb"},
                       Tags{std::string(65, 'a')}})
        CHECK_FALSE(check_tag_list(tags));
}
