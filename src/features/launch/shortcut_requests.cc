/*
 * Recognises the command line of a game's shortcut, and keeps such tokens in a locked queue until
 * `take` removes them.
 */
#include "launch/shortcut_requests.h"
#include "base/text.h"
#include <algorithm>

namespace launch {

std::optional<Uuid> parse_shortcut_arguments(const std::vector<std::string>& arguments) {
    if (arguments.size() != 2 || arguments[0] != "--play-library-shortcut" || !is_canonical_uuid(arguments[1]))
        return {};
    const auto token = Uuid::parse(arguments[1]);
    return token && token->version() == 4 ? token : std::nullopt;
}

void ShortcutRequests::add(const Uuid& token) {
    auto queue = waiting.lock();
    // A full queue, a token that waits already and a lock that fails all drop the request
    // silently.
    if (!queue || (*queue)->size() >= 16 || std::ranges::find(**queue, token) != (*queue)->end()) return;
    (*queue)->push_back(token);
}

Result<std::optional<Uuid>> ShortcutRequests::take() {
    auto queue = TRY(waiting.lock());
    if (queue->empty()) return std::nullopt;
    const Uuid token = queue->front();
    queue->pop_front();
    return token;
}

}
