/*
 * Checks the two gates a chart passes: validate_choice for what is asked, and validate_chart for
 * the document that came back for it. The second test starts from a valid chart, replaces a single
 * member and compares the first error with the expected text, where an empty text means the chart
 * is accepted. That way each row of its table shows one rule or the value at its edge.
 */
#include "charts/rules.h"
#include "json/read.h"
#include "net/endpoints.h"
#include "support/chart.h"
#include <doctest/doctest.h>

using namespace charts;
using json::Value;

namespace {

// The member at the end of a way like "document/rows/0/interest".
Value& at(Value& value, std::string_view way) {
    const auto slash = way.find('/');
    const auto name = way.substr(0, slash);
    auto* list = std::get_if<json::Array>(&value);
    // In an array the first character is taken as the index, so a path reaches elements 0 to 9. In
    // an object a name that is not there yet, such as "extra", is added. A path through any other
    // kind of value throws.
    Value& member = list ? list->at(std::size_t(name[0] - '0')) : std::get<json::Object>(value)[std::string(name)];
    return slash == way.npos ? member : at(member, way.substr(slash + 1));
}

}

TEST_CASE("only charts that exist can be asked for") {
    const std::string unsupported = "Choose a supported chart and period.", unsaved = "Choose a valid saved chart.",
                      id = support::chart_id(1);
    // An empty answer means the choice is allowed. Names are compared with their case, and a
    // snapshot id must be a plain lower-case UUID: a capital letter, braces or missing hyphens are
    // refused.
    struct Case { Choice choice; std::string answer; };
    for (auto& [choice, answer] : {
             Case{{"interest", "7d", {}}, ""}, {{"releases", "all", id}, ""}, {{"Interest", "7d", {}}, unsupported},
             {{"interest", "14d", {}}, unsupported}, {{"interest", "7d", "A" + id.substr(1)}, unsaved},
             {{"interest", "7d", "{" + id + "}"}, unsaved}, {{"interest", "7d", std::string(36, 'a')}, unsaved}}) {
        const auto checked = validate_choice(choice);
        CHECK((checked ? "" : checked.error().text) == answer);
    }
}

TEST_CASE("a chart is refused for the first thing that is wrong with it") {
    const std::string none = "Chart identity is unavailable.",
                      chart = "This chart document is invalid. The previous saved chart was kept.",
                      comparison = "This chart comparison is invalid. The previous saved chart was kept.";
    // Builds a JSON string with the given number of characters, used to try a title at its limit
    // of 500 and one above it.
    const auto text = [](std::size_t bytes) { return '"' + std::string(bytes, 'x') + '"'; };
    // The path of the member, the JSON put in its place and the resulting error. Several rows are
    // pairs around a limit: 9007199254740991 is 2^53 - 1, the end of the range in which doubles
    // hold every integer exactly, and one more is refused. Others break the agreement between two
    // parts, such as a day or period that differs between snapshot and document. Unknown members
    // are tolerated, and previousDocument may be null.
    struct Case { const char* way; std::string value, answer; };
    for (auto& [way, value, answer] : std::vector<Case>{
             {"extra", "1", ""},
             {"snapshot", "null", none},
             {"snapshot/id", "7", none},
             {"snapshot/id", R"("x")", "Choose a valid saved chart."},
             {"snapshot/id", '"' + support::chart_id(9) + '"', chart},             // another one was asked for
             {"available", "false", chart},
             {"snapshot/kind", R"("releases")", chart},
             {"snapshot/day", R"("2026-03-03")", chart},
             {"snapshot/publishedAt", R"("2026-03-02T01:00:00")", chart},
             {"document/schemaVersion", "1.0", chart},
             {"document/period", R"("30d")", chart},
             {"document/day", R"("2026-02-30")", chart},
             {"document/window", "{}", chart},
             {"document/rows", "[]", chart},
             {"document/rows/1/project/id", R"("openttd")", chart},                // twice
             {"document/rows/0/project/id", R"("OpenTTD")", chart},
             {"document/rows/0/project/title", text(500), ""},
             {"document/rows/0/project/title", text(501), chart},
             {"document/rows/0/project/requirements", "null", chart},
             {"document/rows/0/project/url", R"("//elsewhere.example/")", chart},
             {"document/rows/0/project/thumbnail", R"("https://elsewhere.example/a.webp")", chart},
             {"document/rows/0/project/repo", "7", ""},
             {"document/rows/0/project/repo", R"("/openttd")", chart},
             {"document/rows/0/interest", "9007199254740991", ""},
             {"document/rows/0/interest", "9007199254740992", chart},
             {"document/rows/0/interest", "-1", chart},
             {"document/rows/0/interest", "1.5", chart},
             {"document/rows/0/releases", "[1, 2, 3, 4, 5, 6]", chart},
             {"document/rows/0/releases/0/tag", R"("")", chart},
             {"document/rows/0/releases/0/url", R"("/releases/1")", chart},
             {"previousDocument", "null", ""},
             {"previousDocument/rows", "[]", comparison},
             {"previousDocument/day", R"("2026-03-02")", comparison},
             {"comparison", "null", comparison},
             {"comparison/day", R"("2026-02-28")", comparison}}) {
        CAPTURE(way);
        CAPTURE(value);
        // Built anew for each row, so that no earlier change can cause the error.
        Value document = support::chart(1);
        at(document, way) = json::read<Value>(value).value();
        // Chart 1 is asked for by its id, so a document with the valid id of chart 9 is still
        // refused.
        const auto checked = validate_chart(document, {"interest", "7d", support::chart_id(1)}, {});
        CHECK((checked ? "" : checked.error().text) == answer);
    }
    // A thousand rows are the most a chart may have.
    Value crowded = support::chart(1, 1000);
    CHECK(validate_chart(crowded, {"interest", "7d", {}}, {}));
    crowded = support::chart(1, 1001);
    CHECK_FALSE(validate_chart(crowded, {"interest", "7d", {}}, {}));
}
