#include "base/throttle.h"
#include <doctest/doctest.h>

using namespace std::chrono_literals;

TEST_CASE("transfers pause until what all of them took is within the limit") {
    Throttle throttle;
    CHECK(throttle.delay(throttle.passed(1'048'576)) == 0s);
    throttle.limit_to(512);
    const auto first = throttle.passed(52'428'800), second = throttle.passed(52'428'800);
    {
        const ClocksAhead later(150s);
        throttle.limit_to(512);
        CHECK(throttle.delay(second).count() == doctest::Approx(50).epsilon(0.1));
        CHECK(throttle.delay(first) == 0s);
        throttle.passed(52'428'800);                          // the first one goes on, and takes nobody's turn
        CHECK(throttle.delay(second).count() == doctest::Approx(50).epsilon(0.1));
        throttle.limit_to(1024);
        CHECK(throttle.delay(second) == 0s);
    }
}

TEST_CASE("a quiet night leaves nothing that the next download could use up at once") {
    Throttle throttle;
    throttle.limit_to(1024);
    const ClocksAhead later(30'000s);
    CHECK(throttle.delay(throttle.passed(10'485'760)).count() == doctest::Approx(9).epsilon(0.1));
}
