/*
 * Answers chart requests from the service or from the saved copies, and fetches the pictures that
 * charts name. A request is checked first, then the saved copy is looked up, and only then is the
 * service asked, because having a copy shortens the wait. A fresh chart is validated and saved
 * before it is returned, and a failure carries a flag that says whether the saved copy may take
 * its place.
 */
#include "charts/requests.h"
#include "base/text.h"
#include "images/for_pages.h"
#include "json/read.h"
#include "net/endpoints.h"

namespace charts {
namespace {

using json::Value;

constexpr std::size_t most_days = 30;
constexpr net::Seconds patience_with_copy{4};                 // for the first word of the answer

struct Failure {
    const char* message;
    bool may_use_saved = false;                               // a saved copy can stand in
};

std::string address_of(const net::Client& client, View view, const Choice& wanted) {
    std::vector<std::pair<std::string, std::string>> query = {{"kind", wanted.kind}, {"period", wanted.period}};
    if (wanted.snapshot) query.emplace_back("snapshot", *wanted.snapshot);
    // The spellings are looked up by the number of the enum value, so both lists must keep the
    // same order. The latest weekly interest chart gives
    // "/api/charts/document?kind=interest&period=7d".
    const std::string_view name = json::names<View>[std::size_t(view)].text;
    return client.endpoints().community + "/api/charts/" + std::string(name) + "?" + encode_form(query);
}

// Charts are for everybody: nobody's session goes out.
std::expected<Value, Failure> fetch(net::Client& client, std::string address, net::Seconds patience,
                                    std::stop_token stop) {
    // Patience limits only the wait for the head of the answer; the whole exchange ends after 25
    // seconds or two million bytes in either case.
    const net::Profile profile{.connect = {}, .head = patience, .read = {}, .whole = net::Seconds(25),
                               .largest_answer = 2'000'000};
    auto refuse = [](Failure failure) { return std::unexpected(failure); };
    auto stream = client.open(profile, {.address = std::move(address), .headers = {{"Accept", "application/json"}},
                                        .stop = std::move(stop)});
    if (!stream) return refuse({"Community charts could not be reached.", true});
    const int status = stream->head().status;
    if (status == 404) return refuse({"This saved chart is unavailable. Choose the latest published chart."});
    // Status 429 and those from 500 to 599 count as passing trouble, for which a saved copy will
    // do: 503 / 100 is 5. Another refusal, such as 403, is reported even when a copy exists.
    if (!stream->head().good())
        return refuse({"Community charts are temporarily unavailable.", status == 429 || status / 100 == 5});
    const auto content = stream->rest();
    if (!content && content.error() == net::Failure::too_large)
        return refuse({"This chart response exceeds its size limit."});
    if (!content) return refuse({"The chart response was interrupted.", true});
    auto answer = json::read<Value>(*content);
    // The empty object passes take_in for a chart, because it does not claim to be available. For
    // the list of days it is refused, because it has no items.
    if (answer == Value(nullptr)) return json::Object();      // nothing is published
    if (!answer || !std::holds_alternative<json::Object>(*answer))
        return refuse({"The chart response could not be read."});
    return std::move(*answer);
}

// Checks what came, and keeps a chart for later.
Result<> take_in(Cache& cache, View view, const Choice& wanted, const net::Endpoints& endpoints, Value& answer) {
    if (view == View::history) {
        const auto* days = answer.find<json::Array>("items");
        if (!days || days->size() > most_days) return fail("The chart date list is unavailable.");
        return {};
    }
    const bool* is_published = answer.find<bool>("available");
    // That no chart is published is a proper answer: there is nothing to validate or to save.
    if (!is_published || !*is_published) return {};
    TRY(validate_chart(answer, wanted, endpoints));
    // A chart that cannot be saved is still shown, with a warning. The warning is added after the
    // attempt, so it never becomes part of a saved chart.
    if (auto saved = cache.save(answer); !saved) std::get<json::Object>(answer)["cacheWarning"] = saved.error().text;
    return {};
}

// An empty list of days stands in for nothing.
bool has_content(const Result<Value>& saved) {
    // With nothing saved, the cache fails for a chart but succeeds with an empty list for the
    // days, so success alone does not show that there is a copy.
    const auto* days = saved ? saved->find<json::Array>("items") : nullptr;
    return saved && !(days && days->empty());
}

Value with_transport(Value answer, const char* mode) {
    std::get<json::Object>(answer)["transport"] = json::Object{{"mode", mode}};
    return answer;
}

}

Result<Value> request_chart(net::Client& client, Cache& cache, bool is_offline, View view, const Choice& wanted,
                            std::stop_token stop) {
    TRY(validate_choice(wanted));
    // An error here does not end an online request; it only means that no copy can stand in.
    Result<Value> saved = view == View::history ? cache.history(wanted) : cache.chart(wanted);
    if (is_offline) return with_transport(TRY(std::move(saved)), "cached");

    const net::Seconds patience = has_content(saved) ? patience_with_copy : net::Seconds();
    auto answer = fetch(client, address_of(client, view, wanted), patience, std::move(stop));
    if (!answer) {
        // This asks only whether the lookup succeeded, so an unreachable service with no saved
        // days gives an empty list marked "cached", not an error.
        if (answer.error().may_use_saved && saved) return with_transport(std::move(*saved), "cached");
        return fail(answer.error().message);
    }
    // An answer that arrived but breaks the rules is an error; the saved copy does not replace it.
    TRY(take_in(cache, view, wanted, client.endpoints(), *answer));
    return with_transport(std::move(*answer), "online");
}

Result<std::string> fetch_thumbnail(net::Client& client, std::string_view thumbnail, std::stop_token stop) {
    const std::string& service = client.endpoints().community;
    // A chart may give the full address or only the path. The service's part is cut off here and
    // put back for the request, so both forms pass the same check of the path and go to the same
    // service.
    if (thumbnail.starts_with(service)) thumbnail.remove_prefix(service.size());
    if (!thumbnail.starts_with("/api/game-artwork/")) return fail(no_thumbnail);
    const net::Profile profile{.whole = net::Seconds(25), .largest_answer = 2'000'000};
    auto stream = client.open(profile, {.address = service + std::string(thumbnail), .stop = std::move(stop)});
    if (!stream || !stream->head().good()) return fail(no_thumbnail);
    const auto picture = stream->rest();
    if (!picture || !images::is_for_pages(*picture)) return fail(no_thumbnail);
    return images::data_address(*picture);
}

}
