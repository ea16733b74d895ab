#include "base/clock.h"
#include <doctest/doctest.h>

TEST_CASE("dates are read as the web writes them") {
    CHECK(parse_date_time("1970-01-01T00:00:01Z") == 1000);
    CHECK(parse_date_time("2026-01-31T12:00:00.5+01:30") == 1'769'855'400'500);
    CHECK(parse_date_time("2026-01-31 10:30:00z") == 1'769'855'400'000);
    CHECK(parse_date_time("2026-01-31T10:30:00.500000000-00:00") == 1'769'855'400'500);
    for (auto odd : {"", "2026-01-31", "2026-02-30T00:00:00Z", "2026-01-31T24:00:00Z", "2026-01-31T12:00:00",
                     "2026-01-31T12:00:00.Z", "2026-01-31T12:00:00Z ", "2026-01-31T12:00:00+0100",
                     "1969-12-31T23:59:59Z", "2026-1-31T12:00:00Z"})
        CHECK_FALSE(parse_date_time(odd));
    CHECK(date_time(1'769'855'400'500) == "2026-01-31T10:30:00.500Z");
}
