#include "base/throttle.h"
#include <doctest/doctest.h>

using namespace std::chrono_literals;

TEST_CASE("transfers pause until what all of them took is within the limit") {
    Throttle throttle;
    throttle.passed(1'048'576);
    CHECK(throttle.delay() == 0s);
    throttle.limit_to(512);
    for (int transfers = 0; transfers < 2; ++transfers) throttle.passed(52'428'800);
    {
        const ClocksAhead later(150s);
        throttle.limit_to(512);
        CHECK(throttle.delay().count() == doctest::Approx(50).epsilon(0.1));
    }
    const ClocksAhead later(250s);
    CHECK(throttle.delay() == 0s);
}

TEST_CASE("a quiet night leaves nothing that the next download could use up at once") {
    Throttle throttle;
    throttle.limit_to(1024);
    const ClocksAhead later(30'000s);
    throttle.passed(10'485'760);
    CHECK(throttle.delay().count() == doctest::Approx(9).epsilon(0.1));
}
