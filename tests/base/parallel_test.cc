#include "base/parallel.h"
#include <algorithm>
#include <atomic>
#include <doctest/doctest.h>
#include <thread>

TEST_CASE("every number is done once") {
    std::vector<std::atomic<int>> done(1000);
    CHECK(in_parallel(done.size(), [&](std::size_t i) -> Result<> { ++done[i]; return {}; }));
    CHECK(std::ranges::all_of(done, [](auto& times) { return times == 1; }));
    CHECK(in_parallel(0, [](std::size_t) -> Result<> { return fail("none was asked for"); }));
}

TEST_CASE("the failure of the lowest number is the answer, whichever came first") {
    std::atomic<bool> later_failed = false;
    std::atomic<std::size_t> begun = 0;
    auto result = in_parallel(100'000, [&](std::size_t i) -> Result<> {
        ++begun;
        if (i == 0) {
            for (int waits = 0; !later_failed && waits < 1000; ++waits) std::this_thread::sleep_for(std::chrono::milliseconds(1));
            return fail("first");
        }
        later_failed = true;
        return fail("later");
    });
    CHECK(result.error().text == "first");
    CHECK(begun < 100);
    CHECK_THROWS_AS((void)in_parallel(3, [](std::size_t) -> Result<> { throw std::bad_alloc(); }), std::bad_alloc);
}
