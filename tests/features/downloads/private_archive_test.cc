/*
 * Checks which answers may be joined to a partly fetched archive: a whole one counts only from
 * byte 0, a partial one only when its range and total fit exactly.
 */
#include "downloads/private_archive.h"
#include <doctest/doctest.h>

using namespace downloads;

TEST_CASE("only an answer from the wanted byte to the last one continues an archive") {
    CHECK(is_range_answer(200, {}, 0, 1000));
    CHECK(is_range_answer(206, "bytes 100-999/1000", 100, 1000));
    // The last case starts at 1000 of 1000, where no byte is left.
    const std::tuple<int, std::optional<std::string_view>, int> wrong[] = {
        {200, "bytes 0-999/1000", 0}, {206, "bytes 0-999/1000", 0}, {206, "bytes 100-998/1000", 100},
        {206, "bytes 100-999/1001", 100}, {206, {}, 100}, {200, {}, 100}, {206, "bytes 1000-999/1000", 1000}};
    for (const auto& [status, range, start] : wrong) CHECK_FALSE(is_range_answer(status, range, start, 1000));
}
