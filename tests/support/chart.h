/*
 * Builds a chart answer as JSON text and parses it, so that tests get a whole, well-formed value
 * and can vary its id, the number of rows and the day. The same rows go into the current and the
 * previous document, which differ only by their day.
 */
#pragma once
#include "json/read.h"
#include <fmt/format.h>

// A valid chart of interest over seven days, as the community service publishes it on 2 March 2026.
namespace support {

// The number fills the last group with zeros in front: 7 ends in 000000000007.
inline std::string chart_id(int number) { return fmt::format("00000000-0000-0000-0000-{:012}", number); }

inline json::Value chart(int number, int rows = 2, std::string_view day = "2026-03-02") {
    const auto document = [&](std::string_view day) {
        std::string all;
        // Interest falls by one with each row, so the rows are in order: 5000 for "openttd", 4999
        // for "game-1".
        for (int row = 0; row < rows; ++row)
            all += fmt::format(
                R"({}{{"interest": {}, "project": {{"id": "{}", "title": "OpenTTD", "requirements": "",
                    "platforms": ["Windows"], "url": "/games/openttd", "thumbnail": "/pictures/openttd.webp",
                    "repo": "https://github.com/OpenTTD/OpenTTD"}}, "releases": [{{"tag": "15.0",
                    "url": "https://github.com/OpenTTD/OpenTTD/releases/tag/15.0",
                    "publishedAt": "2026-03-01T10:00:00+01:00"}}]}})",
                row ? "," : "", 5000 - row, row ? fmt::format("game-{}", row) : "openttd");
        return fmt::format(R"({{"schemaVersion": 1, "kind": "interest", "period": "7d", "day": "{0}",
                                "window": {{"to": "{0}T00:00:00Z"}}, "rows": [{1}]}})", day, all);
    };
    // The previous day is fixed, whatever `day` is given. `value()` throws if an argument breaks
    // the JSON.
    return json::read<json::Value>(fmt::format(
        R"({{"available": true, "comparison": {{"day": "2026-03-01"}}, "document": {0}, "previousDocument": {1},
             "snapshot": {{"id": "{2}", "kind": "interest", "period": "7d", "day": "{3}",
                           "publishedAt": "{3}T01:00:00Z"}}}})",
        document(day), document("2026-03-01"), chart_id(number), day)).value();
}

}
