#include "base/clock.h"
#include <doctest/doctest.h>

TEST_CASE("a transfer pauses until its average is within the limit") {
    using Seconds = std::chrono::duration<double>;
    CHECK(throttle_delay(1'048'576, 512, Seconds(1.5)).count() == doctest::Approx(0.5));
    CHECK(throttle_delay(1'048'576, 512, Seconds(2.5)) == Seconds(0));
    CHECK(throttle_delay(1'048'576, 0, Seconds(0)) == Seconds(0));
}
