#include "base/throttle.h"
#include <doctest/doctest.h>

TEST_CASE("a transfer pauses until its average is within the limit") {
    using namespace std::chrono_literals;
    Throttle throttle;
    throttle.passed(1'048'576);
    CHECK(throttle.delay() == 0s);
    throttle.limit_to(512);
    throttle.passed(1'048'576);
    {
        const ClocksAhead later(1500ms);
        throttle.limit_to(512);
        CHECK(throttle.delay().count() == doctest::Approx(0.5).epsilon(0.1));
    }
    const ClocksAhead later(2500ms);
    CHECK(throttle.delay() == 0s);
}
