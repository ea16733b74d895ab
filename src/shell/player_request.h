#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace shell {

// What the web view's player asks of the media port:
//
//     GET /KEY/raradu-media/…        the file at raradu-media://localhost/…
struct PlayerRequest {
    std::string key;                                          // of the window that plays it
    std::string address;                                      // of one of the program's media schemes
    std::optional<std::uint64_t> from;                        // the first byte of the part; none: the whole file
};

// Nothing for every other request, or when a foreign page sent it. Whether the key is right is still to be seen.
std::optional<PlayerRequest> read_player_request(std::string_view head, std::uint16_t port);

}
