/*
 * Keeps up to twelve fetched charts in one state file and answers from them when asked for a chart
 * or for a list of days. Nothing is held in memory between calls: each public operation locks the
 * path, reads the whole file and drops entries that fail their digest or the chart rules. What
 * save writes back is therefore already rid of damaged entries.
 */
#include "charts/cache.h"
#include "base/digest.h"
#include "json/read.h"
#include "store/state_files.h"
#include <algorithm>

namespace charts {

constexpr std::size_t most_charts = 12;                       // of all kinds and periods together

struct Cache::Saved {
    std::string hash;                                         // of the chart's compact text
    json::Value document;                                     // as the service sent it
    static const json::Record table;
};

struct Cache::Document {
    std::vector<Saved> documents;                             // newest first
    static const json::Record table;
};

constinit const json::Record Cache::Saved::table = {"Saved", json::lenient, {
    json::required("hash", &Saved::hash),
    json::required("document", &Saved::document)}};

constinit const json::Record Cache::Document::table = {"Cache", json::lenient, {
    json::required("documents", &Document::documents)}};

Cache::Cache(const files::Path& data_folder, std::shared_ptr<const net::Endpoints> endpoints)
    : file(Rank::leaf, "The chart cache is busy.", data_folder / store::charts_file.name),
      endpoints(std::move(endpoints)) {}

// Expects the caller to hold the lock that guards the path. A file that cannot be read gives an
// empty list, so the next save starts afresh.
std::vector<Cache::Saved> Cache::read(const files::Path& path) const {
    auto cache = store::read_state_file<Document>(path, store::charts_file.limit);
    if (!cache) return {};
    std::erase_if(cache->documents, [&](const Saved& saved) {
        // There is no request to compare with here, so the chart is checked against the kind and
        // period its own snapshot names. The snapshot id is left open.
        const auto own = [&](auto member) { return std::string(text_at(saved.document, "snapshot", member)); };
        return saved.hash != sha256_hex(json::compact(saved.document)) ||
               !validate_chart(saved.document, {own("kind"), own("period"), {}}, *endpoints);
    });
    if (cache->documents.size() > most_charts) cache->documents.resize(most_charts);
    return std::move(cache->documents);
}

Result<> Cache::save(const json::Value& chart) {
    auto path = TRY(file.lock());
    Document cache{read(*path)};
    // A chart saved again replaces its older copy and moves to the front, instead of taking two of
    // the twelve places.
    std::erase_if(cache.documents, [&](const Saved& saved) {
        return text_at(saved.document, "snapshot", "id") == text_at(chart, "snapshot", "id");
    });
    // The digest must be taken of the compact text, as read does, or the entry would be dropped at
    // the next read.
    cache.documents.insert(cache.documents.begin(), {sha256_hex(json::compact(chart)), chart});
    // read gives at most 12 and one was added, so there are at most 13 and one removal is enough.
    if (cache.documents.size() > most_charts) cache.documents.pop_back();

    // Gives up the oldest charts until the text fits. The new one stands first and is never
    // removed: if it is too large by itself, the call fails before anything is written and the
    // file stays as it was.
    while (json::indented(cache).size() > store::charts_file.limit) {
        if (cache.documents.size() == 1) return fail("This chart is too large to save offline.");
        cache.documents.pop_back();
    }
    return store::write_state_file(*path, cache, store::charts_file.limit);
}

// The saved charts of that kind and period, the latest day first; of one day, what was saved last.
Result<std::vector<json::Value>> Cache::matching(const Choice& wanted) {
    auto path = TRY(file.lock());
    std::vector<json::Value> found;
    for (Saved& saved : read(*path))
        if (text_at(saved.document, "snapshot", "kind") == wanted.kind &&
            text_at(saved.document, "snapshot", "period") == wanted.period)
            found.push_back(std::move(saved.document));
    // Days are written year first, so comparing them as text orders them by date: "2024-05-10"
    // comes before "2024-05-09". The sort must be stable to keep the order of saving within one
    // day.
    std::ranges::stable_sort(found, std::greater(), [](auto& chart) { return text_at(chart, "snapshot", "day"); });
    return found;
}

Result<json::Value> Cache::chart(const Choice& wanted) {
    for (json::Value& chart : TRY(matching(wanted)))
        if (!wanted.snapshot || text_at(chart, "snapshot", "id") == *wanted.snapshot) return std::move(chart);
    return fail("No saved copy of this chart is available. Connect to the internet to load it first.");
}

Result<json::Value> Cache::history(const Choice& wanted) {
    json::Array items;
    for (const json::Value& chart : TRY(matching(wanted))) {
        json::Object item;
        // The members are used without a check because read has let through only charts whose
        // snapshot has all three.
        for (auto* member : {"id", "day", "publishedAt"}) item[member] = *chart.find("snapshot")->find(member);
        items.emplace_back(std::move(item));
    }
    return json::Object{{"items", std::move(items)}};
}

}
