#pragma once
#include "support/web_server.h"

namespace support {

// The pictures and videos that creators published, as the community service gives them to everybody. Only the sample
// game has some: community/gallery. Nothing for other requests.
//
//     GET /api/project-media/gallery?projectId=paper-boats          a page of galleries
//     GET /api/project-media/asset?hash=SHA-256                     a file that one of them names, or a part of it
std::optional<Reply> gallery_answer(const Asked& asked);

}
