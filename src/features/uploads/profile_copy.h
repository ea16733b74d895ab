#pragma once
#include "core/core.h"
#include "net/client.h"

// Copies of what a player has put on the own profile: all pictures in one ZIP file, or a video.
namespace uploads {

struct ProfileImages { std::string profile, account_key; static const json::Record table; };
struct ProfileVideo { Uuid id; std::string account_key; static const json::Record table; };
struct ProfileMedia : std::variant<ProfileImages, ProfileVideo> {
    using variant::variant;
    static const json::Choice table;
};

// Puts the copy into the player's folder for downloads and answers its name.
Result<std::string> save_profile_media_copy(Store& store, net::Client& client, ProfileMedia item);

}
