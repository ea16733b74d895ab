/*
 * Runs the release cache against a real file in a temporary folder and restarts it by building a
 * second cache on the same path. The cases follow a release from the built-in reviewed set,
 * through a stored file that is checked again on loading, to new ones given to record. A
 * successful record shows up in find at once, but the file is written only when something changed
 * or the saved check time is a day old. A failed write must leave what is in memory as it was.
 */
#include "catalogue/releases.h"
#include "json/read.h"
#include "support/folder.h"
#include <algorithm>
#include <doctest/doctest.h>

using namespace catalogue;

namespace {

// The defaults make a release that can be installed: one asset with managed set. Tests change the
// time, the notes or that flag to see which of them the cache reacts to.
ReleaseInfo emulator_release(std::string game, std::uint64_t checked_at = 1, std::string body = "") {
    return {.game_id = std::move(game), .release_id = 1, .tag = "v1", .body = std::move(body), .checked_at = checked_at,
            .assets = {{.id = 1, .name = "a.zip", .size = 1, .managed = true}}};
}

}

TEST_CASE("without a file the reviewed releases are there, and every one of them can be installed") {
    TemporaryFolder folder;
    const auto file = folder / "releases-v1.json";
    const ReleaseCache cache(file);
    for (auto game : {"nanosaur", "dolphin", "retroarch"}) {
        CAPTURE(game);
        REQUIRE(cache.find(game));
        REQUIRE(cache.find(game)->assets.size() == 1);
        CHECK(cache.find(game)->assets[0].managed);
    }
    for (const auto& [game, release] : *cache.releases()) CHECK(release.game_id == game);
    // Reading the reviewed releases must not create the file.
    CHECK_FALSE(std::filesystem::exists(file));
}

TEST_CASE("a stored release stays, but its promises are checked again") {
    TemporaryFolder folder;
    const auto file = folder / "releases-v1.json";
    // Writes the file in the given format version and loads it with a new cache, so the checks
    // made on loading run again.
    auto store = [&](int version, Releases releases) {
        write_text(file,
                   "{\"version\": " + std::to_string(version) + ", \"releases\": " + json::compact(releases) + "}");
        return std::make_unique<ReleaseCache>(file);
    };
    Releases old;
    for (auto game : {"ares", "dolphin", "mame", "nanosaur", "gone-game"}) old[game] = emulator_release(game);
    const auto cache = store(1, old);
    CHECK(cache->find("ares")->assets[0].managed);
    CHECK(cache->find("dolphin")->tag == "2609b");             // always the reviewed one
    CHECK_FALSE(cache->find("mame")->assets[0].managed);       // no recipe
    CHECK(cache->find("nanosaur")->tag == "v1.4.4");           // the stored file is not a reviewed one
    CHECK(cache->find("gone-game")->assets.empty());
    // A file of another version is ignored as a whole. There is no reviewed release for ares to
    // fall back on, so nothing is found.
    CHECK_FALSE(store(2, old)->find("ares"));
}

TEST_CASE("a recorded release is there after a restart; one that cannot be installed takes no install button away") {
    TemporaryFolder folder;
    const auto file = folder / "releases-v1.json";
    ReleaseCache cache(file);
    REQUIRE(cache.record(emulator_release("ares")));
    CHECK(ReleaseCache(file).find("ares")->tag == "v1");

    // Recording v2 without a managed asset succeeds, yet find keeps v1. As soon as the same v2 has
    // a managed asset, it takes the place of v1.
    ReleaseInfo newer = emulator_release("ares", 2);
    newer.tag = "v2";
    newer.assets[0].managed = false;
    REQUIRE(cache.record(newer));
    CHECK(cache.find("ares")->tag == "v1");
    newer.assets[0].managed = true;
    REQUIRE(cache.record(newer));
    CHECK(cache.find("ares")->tag == "v2");

    std::filesystem::remove(file);
    std::filesystem::create_directory(file);                  // nothing can take this name
    const auto before = cache.releases();
    CHECK(cache.record(emulator_release("stella")).error() == Error("Could not replace the local data file."));
    CHECK(cache.releases() == before);
}

TEST_CASE("a release that is found again as it was reaches the file once a day, whatever else does") {
    TemporaryFolder folder;
    const auto file = folder / "releases-v1.json";
    ReleaseCache cache(file);
    // The file is removed first, so its existence afterwards tells whether this call wrote it. The
    // check time in memory must move on in both cases.
    const auto is_written = [&](ReleaseInfo release) {
        std::filesystem::remove(file);
        REQUIRE(cache.record(release));
        CHECK(cache.find(release.game_id)->checked_at == release.checked_at);
        return std::filesystem::exists(file);
    };
    // A day in milliseconds. The write at 7 is followed by one at day + 6, a millisecond short of
    // a day, so the file is left alone. Writing gone-game then saves the whole cache, with ares at
    // day + 6, which is why day + 7 is not due although a day has passed since 7. The next write
    // is due at 2 * day + 6.
    constexpr std::uint64_t day = 86'400'000;
    CHECK(is_written(emulator_release("ares", 5)));
    CHECK_FALSE(is_written(emulator_release("ares", 6)));
    CHECK(is_written(emulator_release("ares", 7, "with notes")));
    CHECK_FALSE(is_written(emulator_release("ares", day + 6, "with notes")));
    CHECK(is_written(emulator_release("gone-game", day + 6)));
    CHECK_FALSE(is_written(emulator_release("ares", day + 7, "with notes")));
    CHECK(is_written(emulator_release("ares", 2 * day + 6, "with notes")));
    CHECK(is_written(emulator_release("gone-game", 2 * day + 6)));
    CHECK(is_written(emulator_release("ares", 8, "with notes")));                // the clock was ahead
}

TEST_CASE("the oldest notes make room when the file would grow past its limit") {
    TemporaryFolder folder;
    const auto file = folder / "releases-v1.json";
    // Each quote is escaped with a backslash in JSON, so these notes take 10,000,000 bytes in the
    // file and two such releases take 20,000,000.
    const std::string notes(5'000'000, '"');                  // twice as long in the file
    ReleaseCache cache(file);
    REQUIRE(cache.record(emulator_release("ares", 2, "newer")));
    REQUIRE(cache.record(emulator_release("stella", 1, notes)));
    REQUIRE(cache.record(emulator_release("xemu", 0, notes)));
    const ReleaseCache restarted(file);
    // The cache in memory and the one read back must agree. The notes just recorded are kept even
    // though xemu has the oldest time, 0; of the others stella, at 1, gives way before ares, at 2.
    for (const ReleaseCache* known : std::initializer_list<const ReleaseCache*>{&cache, &restarted}) {
        CHECK(known->find("stella")->body.empty());
        CHECK(known->find("xemu")->body == notes);
        CHECK(known->find("ares")->body == "newer");
    }
}
