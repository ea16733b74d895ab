#pragma once
#include "charts/cache.h"
#include "net/client.h"

namespace charts {

// The days of which there are charts ("history"), or one chart ("document"): from the service, or from the saved copies
// when the player is offline or the service is in trouble. `transport` tells which. Blocks.
Result<json::Value> request_chart(net::Client& client, Cache& cache, bool is_offline, std::string_view action,
                                  const Choice& wanted, std::stop_token stop);

// The picture that a chart names for a project, for pages to draw. Only the service's own game artwork is fetched.
Result<std::string> fetch_thumbnail(net::Client& client, std::string_view thumbnail, std::stop_token stop);
inline constexpr char no_thumbnail[] = "This picture is unavailable.";

}
