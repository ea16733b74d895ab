#pragma once
#include "json/value.h"
#include "support/web_server.h"

namespace support {

// What the community service publishes for everybody, without a sign-in: charts of made-up numbers for the last days,
// each with the one before, which tags the projects carry, and made-up mods of other sites, six on a page. Nothing for
// other requests.
//
//     GET /api/charts/history?kind=interest&period=7d
//     GET /api/charts/document?kind=releases&period=30d&snapshot=ID
//     GET /api/hub/community-game-tags?view=discovery-index
//     GET /api/content-sources?kind=mod&q=&game=zelda64&source=github&page=1, or with an &id=ce-…
//         {items: {id, kind, title, author, summary, game, source, url}, games, sources: {id, title}, total, pages}
std::optional<Reply> public_answer(const Asked& asked);

}
