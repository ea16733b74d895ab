/*
 * Checks which texts are read as three numbers, with any number of leading v's, and how is_older
 * ranks them.
 */
#include "mod_formats/version.h"
#include <doctest/doctest.h>

using namespace mod_formats;

TEST_CASE("a version is three whole numbers") {
    for (const char* text : {"1.2.3", "v1.2.3", "vvv1.2.3", "+1.2.3", "01.2.3"})
        CHECK_MESSAGE(parse_version_triple(text) == Version({1, 2, 3}), text);
    for (const char* text : {"", "v", "V1.2.3", "1.2", "1.2.3.4", "1..3", "1.2.-3", "1.2.+", "1.2.++3", " 1.2.3",
                             "1.2.3-beta", "18446744073709551616.0.0"})
        CHECK_MESSAGE(!parse_version_triple(text), text);
    CHECK(is_older("1.9.9", "1.10.0"));
    CHECK_FALSE(is_older("v1.2.3", "1.2.3"));
    // An unreadable version is older than any readable one, even 0.0.0.
    CHECK(is_older("1.2", "0.0.0"));
    CHECK_FALSE(is_older("0.0.0", "1.2"));
}
