/*
 * Fills a store by hand from an empty folder and asks for a snapshot, checking its keys and when
 * it includes releases. It ends by breaking the store, to see that a snapshot is then refused.
 */
#include "catalogue/releases.h"
#include "core/core.h"
#include "json/read.h"
#include "preferences/document.h"
#include "support/ask.h"
#include "support/folder.h"
#include <doctest/doctest.h>

TEST_CASE("a snapshot holds every part of the library, releases only when they are wanted") {
    TemporaryFolder folder;
    Store store{Rank::core, "Library busy."};
    commands::States states;
    states.add(store);
    {
        // The lock lives only in this block; the command has to take the store itself.
        auto core = *store.lock();
        core->data_folder = folder.path;
        core->preferences = *preferences::load(folder.path);
        core->releases = Owned<catalogue::ReleaseCache>::make(catalogue::load_release_cache(folder / "releases-v1.json"));
    }
    // The comparison below includes the order, so a new key has to be put in its alphabetical
    // place.
    const std::string keys[] = {"automaticProgress", "discoveryOwner", "downloads", "entries", "notificationWarning", "notifications", "preferences",
                                "preparations", "releases", "running", "storage", "warning", "webGaming"};
    for (auto arguments : {"{}", R"({"includeReleases":null})", R"({"includeReleases":false})"}) {
        auto snapshot = json::read<json::Object>(ask(states, "snapshot", arguments));
        REQUIRE(snapshot);
        std::vector<std::string> found;
        for (auto& [key, value] : *snapshot) found.push_back(key);
        CHECK(std::ranges::equal(found, keys));
        // Releases are left out only for an explicit false; a missing argument and null both count
        // as wanted.
        CHECK(std::holds_alternative<json::Object>(snapshot->at("releases")) == !std::string_view(arguments).contains("false"));
        CHECK(std::get<json::Object>(snapshot->at("preferences")).size() == 7);
    }
    // This must stay last, since an exception thrown under the lock leaves the store unusable.
    CHECK_THROWS([&] { auto core = store.lock(); throw std::runtime_error("half done"); }());
    CHECK(ask(states, "snapshot", "{}") == "! Library busy.");
}
