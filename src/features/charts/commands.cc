/*
 * Offers the chart operations as two commands, listed in one table that is exported at the end.
 * The functions settle whether the player is online and hand the work to the request functions.
 */
#include "charts/requests.h"
#include "json/named.h"
#include "preferences/online.h"

namespace charts {
namespace {

Result<json::Value> chart_request(Store& store, net::Client& client, Cache& cache, std::stop_token stop,
                                  json::Named<View> view, std::string kind, std::string period,
                                  std::optional<std::string> snapshot) {
    if (!view) return fail("Charts support public read-only views.");
    return request_chart(client, cache, TRY(is_offline(store)), *view, {kind, period, snapshot}, std::move(stop));
}

Result<std::string> chart_thumbnail(Store& store, net::Client& client, std::stop_token stop, std::string thumbnail) {
    // Pictures have no saved copy, so being online is required before the fetch. A chart request
    // passes the offline state on instead, since the cache may answer it.
    TRY(ensure_online(store, no_thumbnail));
    return fetch_thumbnail(client, thumbnail, std::move(stop));
}

constexpr commands::Command rows[] = {
    commands::command<chart_request>("chart_request", commands::Run::task, "action", "kind", "period", "snapshot")
        .in_chat().when_interrupted("The chart connection was interrupted."),
    commands::command<chart_thumbnail>("chart_thumbnail", commands::Run::task, "thumbnail"),
};

}
}

// A const at namespace scope is private to its file in C++; this declaration before the definition
// makes it visible to others.
extern const std::span<const commands::Command> chart_commands;
constinit const std::span<const commands::Command> chart_commands = charts::rows;
