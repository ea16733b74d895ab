#pragma once
#include "json/value.h"
#include "support/web_server.h"

namespace support {

// What the community service publishes for everybody, without a sign-in: charts of made-up numbers for the last days,
// each with the one before, and which tags the projects carry. Nothing for other requests.
//
//     GET /api/charts/history?kind=interest&period=7d
//     GET /api/charts/document?kind=releases&period=30d&snapshot=ID
//     GET /api/hub/community-game-tags?view=discovery-index
std::optional<Reply> public_answer(const Asked& asked);

}
