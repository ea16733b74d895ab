/*
 * Turns the arguments that the launcher was given into the token of a library shortcut, and holds
 * such tokens until they are taken. The arguments come as two words, or as one .lnk file that has
 * those words in it; both ways end in the same check. Tokens leave the queue in the order in which
 * they came.
 */
#include "launch/shortcut_requests.h"
#include "base/address.h"
#include "base/text.h"
#include "platform/shell_link.h"
#include <algorithm>

namespace launch {
namespace {

// The desktop hands over the shortcut's file, by its path or its address. What it starts the launcher with stands in
// it.
std::vector<std::string> arguments_in(const std::string& shortcut) {
    const auto address = Address::parse(shortcut);
    const files::Path path = address && address->scheme == "file" ? percent_decode(address->path) : shortcut;
    const auto link = files::read_whole(path, 65'536);
    const auto line = link ? platform::shell_link_arguments(*link) : std::nullopt;
    if (!line) return {};
    // The line is cut at spaces alone and quotes mean nothing here, which is enough for a flag and
    // a UUID.
    const auto words = split(*line, ' ');
    return {words.begin(), words.end()};
}

}

std::optional<Uuid> parse_shortcut_arguments(const std::vector<std::string>& given) {
    const bool is_file = given.size() == 1 && given[0].ends_with(".lnk");
    const auto arguments = is_file ? arguments_in(given[0]) : given;
    if (arguments.size() != 2 || arguments[0] != "--play-library-shortcut" || !is_canonical_uuid(arguments[1]))
        return {};
    const auto token = Uuid::parse(arguments[1]);
    return token && token->version() == 4 ? token : std::nullopt;
}

void ShortcutRequests::add(const Uuid& token) {
    auto queue = waiting.lock();
    // A token that already waits, one that finds sixteen waiting, or one that meets a failed lock
    // is dropped, and the caller is not told.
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
