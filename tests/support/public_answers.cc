/*
 * Answers the public requests for tags, mods of other sites and charts from embedded files, and
 * leaves other paths to the caller. Nothing is stored between requests: a chart follows entirely
 * from its kind, its period and its day, so the ids that the history lists can be computed again
 * when a document is asked for. Days are counted back from today in UTC, which keeps the made-up
 * data recent.
 */
#include "support/public_answers.h"
#include "base/clock.h"
#include "base/digest.h"
#include "base/embedded.h"
#include "base/text.h"
#include "json/read.h"
#include <algorithm>
#include <fmt/format.h>

extern "C" const Embedded made_up_community[];

namespace support {
namespace {

// Days 0 to 5, where 0 is today.
constexpr int days_kept = 6;                                  // the oldest has no chart before it

struct Charted {
    std::string id, title, repo, tag;
    int released = 0;                                         // days ago
    int interest = 0, trend = 0;                              // today, and how it grows in a day
    static const json::Record table;
};

constinit const json::Record Charted::table = {"Charted", json::strict, {
    json::required("id", &Charted::id), json::required("title", &Charted::title),
    json::required("repo", &Charted::repo), json::required("tag", &Charted::tag),
    json::required("released", &Charted::released), json::required("interest", &Charted::interest),
    json::required("trend", &Charted::trend)}};

// The name must be among the embedded files, as the result is used without a check.
std::string_view made_up(std::string_view name) { return find_embedded(made_up_community, name)->text(); }

std::string date(int days_ago) {
    using namespace std::chrono;
    const auto today = floor<days>(sys_time<milliseconds>(milliseconds(now_unix_ms())));
    const year_month_day day{today - days(days_ago)};
    return fmt::format("{:04}-{:02}-{:02}", int(day.year()), unsigned(day.month()), unsigned(day.day()));
}

// One day's chart. The figures are made up from the project's id and the date, so they vary from
// day to day yet repeat exactly within one.
struct Chart {
    std::string kind, period;
    int days_ago;

    std::string id() const {
        // 36 hex digits, four of them overwritten with dashes, take the shape of a UUID. The date
        // is part of the hash, so the same chart has a new id once it is a day older.
        std::string text = sha256_hex(kind + period + date(days_ago)).substr(0, 36);
        for (int at : {8, 13, 18, 23}) text[std::size_t(at)] = '-';
        return text;
    }
    std::string published_at() const { return date(days_ago) + "T00:10:00Z"; }
    // Any other period reaches back 10'000 days, in effect over everything.
    int length() const { return period == "7d" ? 7 : period == "30d" ? 30 : 10'000; }

    int interest_in(const Charted& one) const {
        // Between 0 and a ninth of the interest, fixed by project and day.
        const int swing = int(crc32(bytes_of(one.id + date(days_ago))) % unsigned(one.interest / 9 + 1));
        // With interest 90, trend 2 and 3 days ago this is 84 plus a swing of 0 to 10, so 84 to 94
        // for 7 days and 360 to 402 for 30. Longer periods count as 400 days, and the floor of 1
        // holds for a steep trend.
        return std::max(1, one.interest - one.trend * days_ago + swing) * std::min(length(), 400) / 7;
    }
    bool lists(const Charted& one) const {
        // Other kinds list what came out within the period that ends on the chart's day: for 7
        // days and days_ago 2, releases from 2 to 8 days ago.
        return kind == "interest" || (one.released >= days_ago && one.released < days_ago + length());
    }

    json::Value document() const {
        auto projects = json::read<std::vector<Charted>>(made_up("charts.json")).value();
        std::erase_if(projects, [&](auto& one) { return !lists(one); });
        std::ranges::sort(projects, std::greater(), [&](auto& one) {
            // For releases, age pushes a project down: interest 80 at three days old counts as 80
            // / 4 = 20, behind a fresh one with 30. lists has removed later releases, so age is
            // not negative and the divisor is at least 1.
            const int age = kind == "releases" ? one.released - days_ago : 0;
            return interest_in(one) / (age + 1);
        });
        json::Array rows;
        for (auto& one : projects) rows.emplace_back(row(one));
        return json::Object{{"schemaVersion", std::int64_t{1}}, {"kind", kind}, {"period", period},
                            {"day", date(days_ago)}, {"rows", std::move(rows)},
                            {"window", json::Object{{"to", date(days_ago) + "T00:00:00Z"}}}};
    }
    json::Object row(const Charted& one) const {
        json::Array releases;
        // An interest chart also lists projects whose release came after its day; they appear
        // without it.
        if (!one.repo.empty() && one.released >= days_ago)
            releases.emplace_back(json::Object{{"url", one.repo + "/releases/tag/" + one.tag}, {"tag", one.tag},
                                               {"publishedAt", date(one.released) + "T06:40:00Z"}});
        return {{"interest", std::int64_t{interest_in(one)}},
                {"releases", std::move(releases)},
                {"project", json::Object{{"id", one.id}, {"title", one.title}, {"requirements", ""},
                                         {"platforms", json::Array{"Windows"}}, {"url", "/games/" + one.id},
                                         {"thumbnail", "/api/game-artwork/" + one.id}, {"repo", one.repo}}}};
    }
    json::Object snapshot() const {
        return {{"id", id()}, {"kind", kind}, {"period", period}, {"day", date(days_ago)},
                {"publishedAt", published_at()}};
    }
    json::Object answer() const {
        json::Object all{{"available", true}, {"snapshot", snapshot()}, {"document", document()}};
        // The oldest day goes out without a comparison.
        if (days_ago + 1 == days_kept) return all;
        // Takes document and not answer, which would nest every earlier day inside this one.
        all["previousDocument"] = Chart{kind, period, days_ago + 1}.document();
        all["comparison"] = json::Object{{"day", date(days_ago + 1)}};
        return all;
    }
};

json::Value mods_of_other_sites(const Asked& asked) {
    auto answer = json::read<json::Object>(made_up("mods.json")).value();
    auto& mods = std::get<json::Array>(answer["items"]);
    std::erase_if(mods, [&](const json::Value& mod) {
        const auto differs = [&](const char* field) {
            // A field that is absent or empty does not filter; otherwise it must match exactly.
            const auto wanted = asked.field(field);
            return !wanted.empty() && wanted != *mod.find<std::string>(field);
        };
        // The line break keeps a search from matching across the end of the title and the start of
        // the summary.
        const std::string text = *mod.find<std::string>("title") + "\n" + *mod.find<std::string>("summary");
        return differs("game") || differs("source") || differs("id") ||
               !lower_case(text).contains(lower_case(asked.field("q")));
    });
    constexpr std::size_t on_page = 6;
    const std::size_t page = std::strtoul(asked.field("page").c_str(), nullptr, 10);
    // Counted after the filter but before the cut to one page, so both describe all matches: 13
    // mods make 3 pages.
    answer["total"] = std::uint64_t{mods.size()};
    answer["pages"] = std::uint64_t{(mods.size() + on_page - 1) / on_page};
    // A missing page counts as 1. Of 13 mods, page 3 begins at 12 and holds one; a page past the
    // end is empty.
    const std::size_t begin = std::min(mods.size(), on_page * (std::max<std::size_t>(page, 1) - 1));
    mods = json::Array(mods.begin() + std::ptrdiff_t(begin),
                       mods.begin() + std::ptrdiff_t(std::min(mods.size(), begin + on_page)));
    return answer;
}

Reply reply(const json::Value& answer, int status = 200) {
    return {status, json::compact(answer), {{"Content-Type", "application/json"}}};
}

}

std::optional<Reply> public_answer(const Asked& asked) {
    if (asked.path == "/api/hub/community-game-tags" && asked.field("view") == "discovery-index")
        return Reply{200, std::string(made_up("tags.json")), {{"Content-Type", "application/json"}}};
    if (asked.path == "/api/content-sources") return reply(mods_of_other_sites(asked));
    if (!asked.path.starts_with("/api/charts/")) return std::nullopt;

    json::Array days;
    // From today backwards, so a document without a snapshot id is today's, returned in the first
    // round. With an id the loop runs until a day matches, for the same kind and period. A history
    // needs all the rounds, and an id that no day has ends in the 404.
    for (int days_ago = 0; days_ago < days_kept; ++days_ago) {
        const Chart chart{asked.field("kind"), asked.field("period"), days_ago};
        const auto wanted = asked.field("snapshot");
        if (asked.path.ends_with("/document") && (wanted.empty() || wanted == chart.id())) return reply(chart.answer());
        days.emplace_back(chart.snapshot());
    }
    if (asked.path.ends_with("/history")) return reply(json::Object{{"items", std::move(days)}});
    return reply(json::Object{{"code", "not_found"}}, 404);
}

}
