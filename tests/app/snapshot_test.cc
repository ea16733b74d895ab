/*
 * Checks the `snapshot` command on a Profile, changing its store directly between the calls. The
 * first case looks at the full answer: its keys, when releases are in it, and what must not be
 * told. The second follows the `revisions` of one answer into the next question, where parts that
 * did not change come back as null and the preferences shrink to the games that did. Each direct
 * change holds the store's lock only until its expression ends, so that the next command can take
 * it.
 */
#include "downloads/queue.h"
#include "json/read.h"
#include "library/document.h"
#include "preferences/activity.h"
#include "support/profile.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

TEST_CASE("a snapshot holds every part of the library, releases only when they are wanted") {
    Profile profile;
    // Compared in order with the keys as the object gives them, so a new key must be added here at
    // its sorted place.
    const std::string keys[] = {"automaticProgress", "discoveryOwner", "downloads", "entries", "notificationWarning", "notifications", "preferences",
                                "preparations", "releases", "running", "storage", "warning", "webGaming"};
    for (auto arguments : {"{}", R"({"includeReleases":null})", R"({"includeReleases":false})"}) {
        auto snapshot = json::read<json::Object>(profile("snapshot", arguments));
        REQUIRE(snapshot);
        std::vector<std::string> found;
        for (auto& [key, value] : *snapshot) found.push_back(key);
        CHECK(std::ranges::equal(found, keys));
        // Only an explicit false leaves the releases out; a missing member and null both count as
        // wanted.
        CHECK(std::holds_alternative<json::Object>(snapshot->at("releases")) == !std::string_view(arguments).contains("false"));
        CHECK(std::get<json::Object>(snapshot->at("preferences")).size() == 7);
    }
    CHECK(library::put_library_entry(*(*profile.store.lock())->library,
                                     {.game_id = "custom-a", .now = {.sha256 = std::string(64, '0')}}));
    CHECK(profile("snapshot").contains(R"("entries":[{"gameId":"custom-a")"));

    (*profile.store.lock())->downloads->stored = {
        profile.folder / "downloads-v1.json", 100'000, [](auto&) { return Result<>(); },
        downloads::Document{.jobs = {{.id = "download-a", .adoption_source = "/games/a"}, {.id = "download-b"}}}};
    const auto jobs = profile("snapshot");
    CHECK(jobs.contains("download-b"));
    // The path from which a game was adopted stays in the store, though its job is told.
    CHECK_FALSE(jobs.contains("/games/a"));

    // The exception passes while the lock is held, and from then on the store refuses commands, so
    // that nobody sees a half-made change. This must stay the last step of the case.
    CHECK_THROWS([&] { auto core = profile.store.lock(); throw std::runtime_error("half done"); }());
    CHECK(profile("snapshot") == "! Library busy.");
}

TEST_CASE("a page that names what it has is told only what changed since") {
    Profile profile;
    // An empty object as `known` asks for everything. A refusal is not JSON, so `value()` would
    // throw on it.
    const auto ask = [&](const json::Value& known) {
        return json::read<json::Value>(
                   profile("snapshot", R"({"includeReleases":false,"revisions":)" + json::compact(known) + "}"))
            .value();
    };
    // Works only on an answer that tells the preferences; if they were null, there would be no
    // object to walk through.
    const auto games = [](const json::Value& told, const char* part = "games") {
        std::vector<std::string> ids;
        for (auto& [id, game] : *told.find("preferences")->find<json::Object>(part)) ids.push_back(id);
        return ids;
    };
    const auto choose = [&](const char* game, const char* value) {
        CHECK(profile("set_game_preferences",
                      fmt::format(R"({{"gameId":"{}","value":{}}})", game, value)) == "null");
    };
    choose("openttd", R"({"notes":"kept"})");
    const json::Value first = ask(json::Object()), known = *first.find("revisions");
    CHECK(games(first) == std::vector<std::string>{"openttd"});
    // The same four parts are asked for twice: with nothing known each has content, with the
    // revisions just received each is null.
    for (auto part : {"notifications", "entries", "preferences", "downloads"}) {
        CHECK(*first.find(part) != json::Value(nullptr));
        CHECK(*ask(known).find(part) == json::Value(nullptr));
    }

    // The two changes concern different games and different parts, `games` and `activity`, so a
    // mix-up would show. `openttd` was told before and must not come again.
    choose("freedoom-1", R"({"favorite":true})");
    CHECK(preferences::record_launch(*(*profile.store.lock())->preferences, "zelda64", 1));
    const json::Value changed = ask(known);
    CHECK(games(changed) == std::vector<std::string>{"freedoom-1"});
    CHECK(games(changed, "activity") == std::vector<std::string>{"zelda64"});
    CHECK(*changed.find("entries") == json::Value(nullptr));
    CHECK(library::put_library_entry(*(*profile.store.lock())->library,
                                     {.game_id = "custom-a", .now = {.sha256 = std::string(64, '0')}}));
    // Asks with the revisions of the second answer, since those of the first would bring back the
    // earlier changes too.
    CHECK(ask(*changed.find("revisions")).find<json::Array>("entries")->size() == 1);

    (*profile.store.lock())->sessions->account->account_key = std::string(32, 'c');
    // Neither game has changed since these revisions were given, yet both are told: revisions
    // count only for the account key under which they were made.
    CHECK(games(ask(*changed.find("revisions"))) == std::vector<std::string>{"freedoom-1", "openttd"});
}
