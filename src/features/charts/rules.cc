/*
 * Checks chart requests and the charts that answer them, down to each row and release.
 * validate_chart compares the snapshot and the document with the request and with each other, then
 * does the same for the previous document if there is one. Missing members and members of the
 * wrong type read as empty text, which the later checks refuse unless the member is optional.
 */
#include "charts/rules.h"
#include "base/clock.h"
#include "base/text.h"
#include "catalogue/project_links.h"
#include <algorithm>
#include <unordered_set>

namespace charts {
namespace {

using json::Array, json::Value;

constexpr std::uint64_t largest_interest = (std::uint64_t{1} << 53) - 1;       // that a page can tell exactly

std::string_view text(const Value& value, std::string_view member) {
    auto* found = value.find<std::string>(member);
    return found ? std::string_view(*found) : std::string_view();
}

bool is_time(std::string_view text) { return parse_date_time(text).has_value(); }
// The length keeps out anything but a bare date: "2024-05-10" is tried as "2024-05-10T00:00:00Z",
// so a day that does not parse as a time is refused.
bool is_day(std::string_view text) { return text.size() == 10 && is_time(std::string(text) + "T00:00:00Z"); }
// The limit counts bytes, not characters: in UTF-8 an "é" takes two.
bool has_bytes(std::string_view text, std::size_t most) { return !text.empty() && text.size() <= most; }

// One chart's rows. A project stands in it only once.
struct Rows {
    const net::Endpoints& endpoints;
    // Holds views into the document, so the document must outlive it. Checking fills the set, so
    // one Rows serves for a single pass; a second pass would refuse every project as already met.
    std::unordered_set<std::string_view> met = {};

    bool is_link(std::string_view link, bool may_be_relative = false) const {
        return catalogue::is_allowed_public_link(link, may_be_relative, endpoints);
    }
    bool fits_project(const Value& project) {
        const auto id = text(project, "id"), repository = text(project, "repo");
        // insert tells whether the id is new, so the second row of the same project fails and the
        // whole chart with it.
        return is_game_id(id) && met.insert(id).second && has_bytes(text(project, "title"), 500) &&
               project.find<std::string>("requirements") && project.find<Array>("platforms") &&
               is_link(text(project, "url"), true) && is_link(text(project, "thumbnail"), true) &&
               (repository.empty() || is_link(repository));
    }
    bool fits_release(const Value& release) const {
        return is_link(text(release, "url")) && is_time(text(release, "publishedAt")) &&
               has_bytes(text(release, "tag"), 800);
    }
    bool fits(const Value& row) {
        const Value *project = row.find("project"), *interest = row.find("interest");
        const auto* releases = row.find<Array>("releases");
        // An interest that is missing its whole number is read as one more than the limit and so
        // fails the comparison.
        return project && fits_project(*project) && interest &&
               interest->whole().value_or(largest_interest + 1) <= largest_interest && releases &&
               releases->size() <= 5 &&
               std::ranges::all_of(*releases, [&](auto& release) { return fits_release(release); });
    }
};

// One period of one kind, as it stood on a day.
bool is_valid_period(const Value* document, const Choice& wanted, const net::Endpoints& endpoints) {
    // A missing document leaves version null and is refused before anything below dereferences it.
    const Value* version = document ? document->find("schemaVersion") : nullptr;
    if (!version || version->whole() != 1 || text(*document, "kind") != wanted.kind ||
        text(*document, "period") != wanted.period || !is_day(text(*document, "day")))
        return false;
    const auto* rows = document->find<Array>("rows");
    // Each document gets its own set, so the same project may stand in both the current and the
    // previous chart.
    Rows chart{endpoints};
    // The check for no rows is needed because all_of is true for an empty list.
    return rows && !rows->empty() && rows->size() <= 1000 && is_time(text_at(*document, "window", "to")) &&
           std::ranges::all_of(*rows, [&](auto& row) { return chart.fits(row); });
}

}

// The result points into the value and is valid only as long as the value is neither changed nor
// destroyed.
std::string_view text_at(const Value& value, std::string_view member, std::string_view inner) {
    const Value* found = value.find(member);
    return found ? text(*found, inner) : std::string_view();
}

Result<> validate_choice(const Choice& choice) {
    if (!is_one_of(choice.kind, {"interest", "releases"}) || !is_one_of(choice.period, {"7d", "30d", "all"}))
        return fail("Choose a supported chart and period.");
    if (choice.snapshot && !is_canonical_uuid(*choice.snapshot)) return fail("Choose a valid saved chart.");
    return {};
}

Result<> validate_chart(const Value& chart, const Choice& wanted, const net::Endpoints& endpoints) {
    const Value* snapshot = chart.find("snapshot");
    const auto* id = snapshot ? snapshot->find<std::string>("id") : nullptr;
    if (!id) return fail("Chart identity is unavailable.");
    // Puts the chart's own id in place of the wanted one, so that its form is checked even when
    // the latest chart was asked for.
    TRY(validate_choice({wanted.kind, wanted.period, *id}));

    const auto day = text(*snapshot, "day");
    const bool* available = chart.find<bool>("available");
    if (!available || !*available || text(*snapshot, "kind") != wanted.kind ||
        text(*snapshot, "period") != wanted.period || *id != wanted.snapshot.value_or(*id) ||
        !is_valid_period(chart.find("document"), wanted, endpoints) || day != text_at(chart, "document", "day") ||
        !is_time(text(*snapshot, "publishedAt")))
        return fail("This chart document is invalid. The previous saved chart was kept.");

    const Value* before = chart.find("previousDocument");
    // The first chart of its kind has nothing before it, so a missing or null predecessor is
    // valid, and the comparison is then not looked at.
    if (!before || std::holds_alternative<std::nullptr_t>(*before)) return {};
    // Both days have the same year-first form by now, so text order is date order. The earlier
    // chart must be of a strictly earlier day: "2024-05-09" may precede "2024-05-10", but the same
    // day may not.
    if (!is_valid_period(before, wanted, endpoints) || text(*before, "day") >= day ||
        text_at(chart, "comparison", "day") != text(*before, "day"))
        return fail("This chart comparison is invalid. The previous saved chart was kept.");
    return {};
}

}
