#include "downloads/queue.h"
#include "json/read.h"
#include "library/document.h"
#include "support/profile.h"
#include <doctest/doctest.h>

TEST_CASE("a snapshot holds every part of the library, releases only when they are wanted") {
    Profile profile;
    const std::string keys[] = {"automaticProgress", "discoveryOwner", "downloads", "entries", "notificationWarning", "notifications", "preferences",
                                "preparations", "releases", "running", "storage", "warning", "webGaming"};
    for (auto arguments : {"{}", R"({"includeReleases":null})", R"({"includeReleases":false})"}) {
        auto snapshot = json::read<json::Object>(profile("snapshot", arguments));
        REQUIRE(snapshot);
        std::vector<std::string> found;
        for (auto& [key, value] : *snapshot) found.push_back(key);
        CHECK(std::ranges::equal(found, keys));
        CHECK(std::holds_alternative<json::Object>(snapshot->at("releases")) == !std::string_view(arguments).contains("false"));
        CHECK(std::get<json::Object>(snapshot->at("preferences")).size() == 7);
    }
    CHECK(library::put_library_entry(*(*profile.store.lock())->library, {.game_id = "custom-a", .sha256 = std::string(64, '0')}));
    CHECK(profile("snapshot").contains(R"("entries":[{"gameId":"custom-a")"));

    (*profile.store.lock())->downloads->stored = {
        profile.folder / "downloads-v1.json", 100'000, [](auto&) { return Result<>(); },
        downloads::Document{.jobs = {{.id = "download-a", .adoption_source = "/games/a"}, {.id = "download-b"}}}};
    const auto jobs = profile("snapshot");
    CHECK(jobs.contains("download-b"));
    CHECK_FALSE(jobs.contains("/games/a"));

    const auto ask = [&](const std::string& known) {
        auto told =
            json::read<json::Object>(profile("snapshot", R"({"preferencesRevision":")" + known + "\"}")).value();
        return std::pair(std::holds_alternative<json::Object>(told.at("preferences")),
                         std::get<std::string>(told.at("preferencesRevision")));
    };
    const auto [has_preferences, revision] = ask("");
    CHECK(has_preferences);
    CHECK(ask(revision) == std::pair(false, revision));
    CHECK(profile("save_settings", R"({"value":{}})") == "null");
    CHECK(ask(revision).first);
    CHECK(ask(revision).second != revision);

    CHECK_THROWS([&] { auto core = profile.store.lock(); throw std::runtime_error("half done"); }());
    CHECK(profile("snapshot") == "! Library busy.");
}
