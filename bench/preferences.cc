/*
 * Times the preferences at their largest: a change that is saved, a load from the file, and a
 * snapshot asked of a whole player profile. The first two work on a bare folder, the third on a
 * Profile whose preferences are filled with a document of the same shape. The size of the first
 * file serves all three as the number of bytes behind the speed.
 */
#include "catalogue/games.h"
#include "measure.h"
#include "preferences/document.h"
#include "support/profile.h"

namespace {

// As many games, sessions and collections as there may be, with some of what players write about games.
preferences::PreferencesDocument largest() {
    preferences::PreferencesDocument document;
    for (int i = 0; i < 40; ++i)
        document.collections.push_back({fmt::format("collection-{}", i), fmt::format("Collection {}", i), "mint", {}});
    for (int i = 0; i < 1000; ++i) {
        const auto id = fmt::format("game-{:04}", i);
        auto& game = document.games[id];
        game.wishlist = true;
        game.collections = {"collection-1", "collection-2"};
        game.tags = {"Co-op", "Evening"};
        game.notes = std::string(200, 'n');
        document.wishlist_order.push_back(id);
        // The two times are in milliseconds and 3,600,000 apart, which agrees with the 3,600
        // seconds played.
        const preferences::PlaySession session{1'760'000'000'000, 1'760'003'600'000, 3600, 0, Uuid::random()};
        // The total has to match the list: 30 sessions of 3,600 seconds make 108,000. Over 1,000
        // games that is 30,000 sessions.
        document.activity[id] = {3600 * 30, 30, session.ended_at, 3600, std::vector(30, session)};
    }
    return document;
}

}

void preferences_benchmarks() {
    ::setenv("TMPDIR", "/dev/shm", 0);                        // a disk in memory, where flushing costs nothing
    TemporaryFolder folder;
    auto state = preferences::load(folder.path).value();
    state->change([&](auto& next) { next = largest(); }).value();
    const auto size = std::filesystem::file_size(folder / "preferences-v1.json");
    measure("Preferences: a change to the largest", size, [&] {
        // Flipping the flag makes each run a real change; setting it to true would alter nothing
        // from the second run on.
        state->change([](auto& next) { next.games["game-0500"].favorite ^= true; }).value();
    });
    measure("Preferences: loading the largest", size, [&] { preferences::load(folder.path).value(); });

    // The lock is a temporary that ends with this statement, so it is not held while the snapshots
    // are timed.
    Profile player;
    (*player.store.lock())->preferences->change([&](auto& next) { next = largest(); }).value();
    measure("Snapshot without releases, the largest", size,
            [&] { player("snapshot", R"({"includeReleases": false})"); });
}
