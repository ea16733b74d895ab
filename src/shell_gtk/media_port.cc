#include "shell_gtk/media_port.h"
#include "base/digest.h"
#include "base/text.h"
#include "platform/local_port.h"
#include "shell/player_request.h"
#include <algorithm>
#include <fmt/format.h>
#include <future>
#include <poll.h>
#include <sys/socket.h>

namespace shell {
namespace {

constexpr int partial_content = 206, unauthorised = 401, not_now = 503;
constexpr std::chrono::milliseconds moment{100};
// Before a piece that did not come is asked for again. What the player has loaded ahead covers them.
constexpr std::chrono::milliseconds pauses[] = {3 * moment, 6 * moment, 12 * moment};

// Files come to the schemes by sections of this size: a piece ends where one does, so that the first is there soonest.
constexpr std::uint64_t section = 1'048'576;

bool send_all(int connection, std::string_view bytes) {
    while (!bytes.empty()) {
        const auto sent = ::send(connection, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (sent < 0 && errno == EINTR) continue;
        if (sent <= 0) return false;
        bytes.remove_prefix(static_cast<std::size_t>(sent));
    }
    return true;
}

bool has_hung_up(int connection) {
    pollfd player{connection, POLLRDHUP, 0};
    return ::poll(&player, 1, 0) > 0;
}

void refuse(int connection, int status) {
    send_all(connection, fmt::format("HTTP/1.1 {} Refused\r\nContent-Length: 0\r\nConnection: close\r\n\r\n", status));
}

std::string header(const MediaAnswer& answer, std::string_view name) {
    const auto found = answer.headers.find(std::string(name));
    return found == answer.headers.end() ? std::string() : found->second;
}

// How long the whole file is, when the answer is the part of it that begins at `from`: "bytes FROM-LAST/SIZE".
std::optional<std::uint64_t> size_of_file(const MediaAnswer& answer, std::uint64_t from) {
    const std::string range = header(answer, "content-range");
    if (answer.status != partial_content || !range.starts_with(fmt::format("bytes {}-", from))) return std::nullopt;
    const auto size = whole_number(std::string_view(range).substr(range.find('/') + 1));
    return size && from + answer.body.size() <= *size && !answer.body.empty() ? size : std::nullopt;
}

// The player is told that all it asked for is coming, though the scheme gives videos in pieces only: it takes a
// shorter answer for a damaged file.
std::string head_of(const MediaAnswer& first, const PlayerRequest& asked, std::uint64_t size) {
    const std::uint64_t from = asked.from.value_or(0);
    const std::string range = fmt::format("Content-Range: bytes {}-{}/{}\r\n", from, size - 1, size);
    return fmt::format("HTTP/1.1 {}\r\nContent-Type: {}\r\nContent-Length: {}\r\n{}Accept-Ranges: bytes\r\n"
                       "Cache-Control: no-store\r\nX-Content-Type-Options: nosniff\r\nConnection: close\r\n\r\n",
                       asked.from ? "206 Partial Content" : "200 OK", header(first, "content-type"), size - from,
                       asked.from ? range : "");
}

// A file as its scheme gives it, piece by piece, for as long as somebody listens.
struct Source {
    const MediaHandler& handler;
    MediaRequest request;
    const std::function<bool()> is_over;

    std::future<MediaAnswer> ask(std::uint64_t from) {
        request.headers["range"] = fmt::format("bytes={}-{}", from, from - from % section + section - 1);
        auto promised = std::make_shared<std::promise<MediaAnswer>>();
        auto answer = promised->get_future();
        handler(request, [promised](MediaAnswer answer) { promised->set_value(std::move(answer)); });
        return answer;
    }
    MediaAnswer wait(std::future<MediaAnswer> answer) const {
        while (answer.wait_for(moment) != std::future_status::ready) if (is_over()) return {.status = not_now};
        return answer.get();
    }
    // The piece that was asked for. One that does not come is asked for again, a few times: the player's session may
    // just be renewed.
    MediaAnswer get(std::uint64_t from, std::future<MediaAnswer> answer) {
        MediaAnswer piece = wait(std::move(answer));
        for (auto pause : pauses) {
            if (piece.status != not_now && piece.status != unauthorised) break;
            for (; pause.count() && !is_over(); pause -= moment) std::this_thread::sleep_for(moment);
            if (!is_over()) piece = wait(ask(from));
        }
        return piece;
    }
};

}

MediaPort::MediaPort(MediaHandler handler)
    : handler(std::move(handler)), listener(platform::open_local_port(16)),
      port(listener ? platform::port_of(listener) : 0) {
    if (port) door.keep("tolvu-media", [this](std::stop_token stop) { listen(stop); }, moment);
}

std::string MediaPort::admit(const std::string& window) {
    const std::string key = random_hex_token();
    std::lock_guard lock(mutex);
    windows[key] = window;
    return fmt::format("http://127.0.0.1:{}/{}/", port, key);
}

void MediaPort::forget(const std::string& window) {
    std::lock_guard lock(mutex);
    std::erase_if(windows, [&](auto& one) { return one.second == window; });
}

std::string MediaPort::window_of(std::string_view key) {
    std::lock_guard lock(mutex);
    const auto found = std::ranges::find_if(windows, [&](auto& one) { return same_secret(one.first, key); });
    return found == windows.end() ? std::string() : found->second;
}

void MediaPort::end() {
    {
        std::lock_guard lock(mutex);
        has_ended = true;
        for (const int one : connections) ::shutdown(one, SHUT_RDWR);         // a paused player reads nothing
    }
    door.stop();
    players.reset();
}

void MediaPort::listen(std::stop_token stop) {
    const std::stop_callback wake(stop, [this] { platform::shut(listener); });
    const auto leave = [this](files::File* connection) {
        delete connection;
        seats.release();
    };
    for (;;) {
        seats.acquire();
        const std::shared_ptr<files::File> connection(new files::File(), leave);
        pollfd waiting{listener.fd(), POLLIN, 0};
        ::poll(&waiting, 1, -1);
        auto visitor = platform::accept(listener);
        if (!visitor) return;
        *connection = std::move(*visitor);
        if (*connection) players->run([this, connection] { serve(connection->fd()); });
    }
}

void MediaPort::serve(int connection) {
    {
        std::lock_guard lock(mutex);
        if (has_ended) return;
        connections.insert(connection);
    }
    const std::shared_ptr<void> last(nullptr, [&](void*) {    // also after a fault: its number is another's then
        std::lock_guard lock(mutex);
        connections.erase(connection);
    });
    answer(connection);
}

void MediaPort::answer(int connection) {
    const timeval patience{2, 0};
    ::setsockopt(connection, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    const std::string head = platform::read_head(connection);
    const auto asked = read_player_request(head, port);
    const std::string window = asked ? window_of(asked->key) : "";
    if (window.empty()) return refuse(connection, 404);

    struct Interest : std::stop_source { ~Interest() { request_stop(); } } interest;  // what comes later is for nobody
    Source film{handler, {window, "GET", asked->address, {}, interest.get_token()},
                [&] { return has_ended || has_hung_up(connection); }};
    std::uint64_t at = asked->from.value_or(0);
    MediaAnswer piece = film.get(at, film.ask(at));
    const auto size = size_of_file(piece, at);
    if (!size) return refuse(connection, piece.status == partial_content ? 502 : piece.status);
    if (!send_all(connection, head_of(piece, *asked, *size))) return;
    film.request.headers["if-range"] = header(piece, "etag"); // another file by then has no such part: the line is cut
    while (size_of_file(piece, at) == size) {
        at += piece.body.size();
        if (at == *size) return void(send_all(connection, piece.body));
        auto next = film.ask(at);                             // comes while this one is sent
        if (!send_all(connection, piece.body)) return;
        piece = film.get(at, std::move(next));
    }
}

}
