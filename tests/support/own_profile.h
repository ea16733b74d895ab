#pragma once
#include "support/web_server.h"

namespace support {

// What the player has put on the own profile: two pictures and a film. Nothing for other requests.
//
//     GET /api/hub/profile-gallery                  {profile, images: how many, videos: [{id, title}]}
//     GET /api/hub/gallery-backup                   the pictures, with a manifest, in a ZIP file
//     GET /api/hub/gallery-video-copy               the film
std::optional<Reply> own_profile_answer(const Asked& asked, const std::string& account_key);

}
