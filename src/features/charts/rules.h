#pragma once
#include "base/result.h"
#include "json/value.h"
#include <optional>
#include <string>

namespace net { struct Endpoints; }

// Which charts there are, and what a published one must look like before it is shown or kept.
//
//     {"available": true, "snapshot": {"id", "kind", "period", "day", "publishedAt"},
//      "document": {"schemaVersion": 1, "kind", "period", "day", "window": {"to"}, "rows": [
//          {"project": {"id", "title", "requirements", "platforms", "url", "thumbnail", "repo"}, "interest",
//           "releases": [{"url", "publishedAt", "tag"}]}]},
//      "previousDocument": the chart before, or null, "comparison": {"day"}}
namespace charts {

struct Choice {
    std::string kind;                                         // "interest" or "releases"
    std::string period;                                       // "7d", "30d" or "all"
    std::optional<std::string> snapshot;                      // a published chart; none: the latest
};

Result<> validate_choice(const Choice& choice);
Result<> validate_chart(const json::Value& chart, const Choice& wanted, const net::Endpoints& endpoints);

// A text below these members, one inside the other; empty when it is not there.
std::string_view text_at(const json::Value& value, std::string_view member, std::string_view inner);

}
