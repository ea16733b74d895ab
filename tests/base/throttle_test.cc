#include "base/throttle.h"
#include <doctest/doctest.h>

TEST_CASE("a transfer pauses until its average is within the limit") {
    using namespace std::chrono_literals;
    Throttle throttle;
    throttle.passed(1'048'576);
    CHECK(throttle.delay() == 0s);
    throttle.limit_to(512);
    throttle.passed(104'857'600);
    {
        const ClocksAhead later(150s);
        throttle.limit_to(512);
        CHECK(throttle.delay().count() == doctest::Approx(50).epsilon(0.1));
    }
    const ClocksAhead later(250s);
    CHECK(throttle.delay() == 0s);
}
