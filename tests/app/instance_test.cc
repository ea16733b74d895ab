/*
 * Tests that a later start's arguments reach the first launcher, also after its listener has
 * thrown.
 */
#include "app/instance.h"
#include "support/folder.h"
#include "support/soon.h"
#include <doctest/doctest.h>
#include <stdexcept>

TEST_CASE("a launcher hears of a later start also after one that it could not follow") {
    const TemporaryFolder folder;
    app::Instance first;
    REQUIRE(first.claim(folder.path, {}) == app::Instance::Role::first);
    std::atomic<int> starts = 0;
    Worker thread;
    first.listen(thread, [&](const app::Arguments& arguments) {
        CHECK(arguments == app::Arguments{"--one", "two"});
        // Thrown after counting, so that `starts` reaches 2 only if listening goes on.
        if (++starts == 1) throw std::runtime_error("odd");
    });
    for (int start = 1; start <= 2; ++start) {
        app::Instance later;
        CHECK(later.claim(folder.path, {"--one", "two"}) == app::Instance::Role::handed_over);
    }
    // The listener runs on another thread, hence the wait.
    CHECK(soon([&] { return starts == 2; }));
}
