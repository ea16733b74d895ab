#pragma once
#include "core/core.h"
#include "net/client.h"
#include "shell/shell.h"

namespace media {

// A file that the community service gives to the signed-in player only:
//
//     raradu-private://localhost/SESSION TAG/ACCOUNT KEY/FILE/SCOPE/full         or /thumbnail
struct PrivateAddress {
    std::string session_tag;                                  // an address is worth nothing to another player
    std::string file;
    // "profile", "profile-visitor", "message-clip" or the id of a review; none: the player's own draft, "draft".
    std::optional<std::string> scope;
    bool is_thumbnail = false;
};
std::optional<PrivateAddress> parse_private_media_address(std::string_view address);

// The file that the request is for, or the answer to one that the service need not hear of.
std::expected<PrivateAddress, shell::MediaAnswer> read_private_request(const shell::MediaRequest& request);

// Asks the service with the player's session, which pages never see. Waits for the network.
shell::MediaAnswer serve_private_media(Store& store, net::Client& client, const shell::MediaRequest& request);

}
