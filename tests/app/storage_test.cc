/*
 * Starts a launcher twice on one home folder: the first must write the preferences, the second
 * must refuse a file cut off after its first key, and leave it as it was.
 */
#include "support/launcher.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

TEST_CASE("the first start writes the preferences, and a damaged file ends a later one without being touched") {
    TemporaryFolder home;
    const auto file = Launcher::data(home) / "preferences-v1.json";
    CHECK(Launcher(home).finish() == 0);
    CHECK(text_in(file).starts_with("{\n  \"version\": 1,\n"));
    write_text(file, "{\"version\":");
    Launcher second(home);
    CHECK(second.wait() == 101);
    CHECK(second.errors() == fmt::format("Could not start Tolvu: Local data could not be read. Keep a copy before repairing it. ({})\n", file.native()));
    CHECK(text_in(file) == "{\"version\":");
}
