#pragma once
#include "charts/cache.h"
#include "json/table.h"
#include "net/client.h"

namespace charts {

enum class View : std::uint8_t { history, document };

// The days of which there are charts, or one chart: from the service, or from the saved copies when the player is
// offline or the service is in trouble. `transport` tells which. Blocks.
Result<json::Value> request_chart(net::Client& client, Cache& cache, bool is_offline, View view, const Choice& wanted,
                                  std::stop_token stop);

// The picture that a chart names for a project, for pages to draw. Only the service's own game artwork is fetched.
Result<std::string> fetch_thumbnail(net::Client& client, std::string_view thumbnail, std::stop_token stop);
inline constexpr char no_thumbnail[] = "This picture is unavailable.";

}

template <> inline constexpr json::Spelling json::names<charts::View>[] = {"history", "document"};
