#include "base/guarded.h"
#include <doctest/doctest.h>
#include <stdexcept>

TEST_CASE("a lock breaks when an exception leaves its holder, and only then") {
    Guarded<int> number(Rank::core, "Library busy.", 1);
    CHECK_THROWS((void)number.read([](const int&) -> int { throw std::runtime_error("odd"); }));
    REQUIRE(number.lock());
    CHECK_THROWS([&] {
        auto held = number.lock();
        **held = 2;
        throw std::runtime_error("half done");
    }());
    CHECK(number.lock().error() == Error("Library busy."));
    CHECK(number.read([](const int& value) { return value; }).error() == Error("Library busy."));
    CHECK_FALSE(number.try_lock());
}
