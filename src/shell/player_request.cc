/*
 * Turns the head of a local HTTP request into a window key, a media address and an optional start.
 * Anything that does not fit exactly is refused as a whole.
 */
#include "shell/player_request.h"
#include "base/text.h"
#include "platform/local_port.h"
#include "shell/assets.h"
#include "shell/configuration.h"
#include <fmt/format.h>

namespace shell {
namespace {

// "bytes=N-", which is all that the player ever asks for.
std::optional<std::uint64_t> start_of_range(std::string_view range) {
    constexpr std::string_view unit = "bytes=";
    if (!range.starts_with(unit) || !range.ends_with('-')) return std::nullopt;
    // "bytes=100-" leaves "100". The two checks above ensure at least seven characters, so the
    // length cannot wrap below zero.
    return whole_number(range.substr(unit.size(), range.size() - unit.size() - 1));
}

}

std::optional<PlayerRequest> read_player_request(std::string_view head, std::uint16_t port) {
    const auto asked = platform::read_local_request(head, port);
    if (!asked || asked->count("origin") > 1 || asked->count("range") > 1) return std::nullopt;
    if (asked->count("origin") && asked->header("origin") != page_origin) return std::nullopt;

    const auto path = asked->target.substr(1);
    // "KEY/raradu-media/a" gives "KEY" and "raradu-media/a". The minimum keeps a path without a
    // slash from starting past its end, which would throw.
    const auto key = path.substr(0, path.find('/')), own = path.substr(std::min(key.size() + 1, path.size()));
    const auto scheme = own.substr(0, own.find('/'));
    // If both are equal, no slash follows the scheme and there is no path to ask for.
    if (!is_one_of(scheme, {media_scheme, private_media_scheme}) || scheme == own) return std::nullopt;

    PlayerRequest request{std::string(key), fmt::format("{}://localhost{}", scheme, own.substr(scheme.size())), {}};
    if (!asked->count("range")) return request;
    request.from = start_of_range(asked->header("range"));
    // A range that cannot be read refuses the request instead of sending the whole file.
    return request.from ? std::optional(std::move(request)) : std::nullopt;
}

}
