/*
 * Opens a listening port on the loopback address, lets in programs of the same user and reads one
 * small HTTP request from them. A connection goes from open_local_port through accept, which asks
 * is_own_program about the other end, then to read_head and read_local_request. No state is kept
 * between the calls: callers hold the descriptors, and a parsed request only points into the
 * head's text. Failures come back as empty files, empty optionals or false.
 */
#include "platform/local_port.h"
#include "base/clock.h"
#include "base/text.h"
#include <algorithm>
#include <arpa/inet.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <poll.h>
#include <ranges>
#include <sstream>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

namespace platform {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view line_end = "\r\n", head_end = "\r\n\r\n";

// Of the system's lists of connections.
constexpr std::uint64_t largest_table = 64 << 20;
std::string spell(const sockaddr_in& end) {
    return fmt::format("{:08X}:{:04X}", end.sin_addr.s_addr, ntohs(end.sin_port));
}

}

bool is_own_program(const files::File& line) {
    sockaddr_in ours{}, theirs{};
    socklen_t size = sizeof ours;
    if (::getsockname(line.fd(), reinterpret_cast<sockaddr*>(&ours), &size)) return false;
    if (ours.sin_family == AF_UNIX) {
        ucred other{};
        size = sizeof other;
        // A Unix socket knows the user at its other end, so no table has to be searched.
        return !::getsockopt(line.fd(), SOL_SOCKET, SO_PEERCRED, &other, &size) && other.uid == ::getuid();
    }
    size = sizeof theirs;
    if (::getpeername(line.fd(), reinterpret_cast<sockaddr*>(&theirs), &size)) return false;
    // The system lists the other end with its user, and counts what no program holds any more as its own. Some programs
    // speak IPv4 by sockets of the newer kind.
    struct Table { const char *file, *before_address; };
    for (auto [file, before_address] :
         {Table{"/proc/net/tcp", ""}, Table{"/proc/net/tcp6", "0000000000000000FFFF0000"}}) {
        const std::string table = files::read_whole(file, largest_table).value_or("");
        // Their end comes first, because the row wanted is that of their socket, for which ours is
        // the remote one. In the newer table the search matches the tail of their longer address,
        // so only ours needs the prefix. The last space keeps the match to whole fields.
        const std::string line = fmt::format("{} {}{} ", spell(theirs), before_address, spell(ours));
        const auto found = table.find(line);
        if (found == table.npos) continue;
        std::istringstream rest(table.substr(found + line.size(), 120));
        std::string state, queues, timer, repeats, waited;
        uid_t user = 0;
        std::uint64_t holder = 0;
        // Every field must be readable up to the holder, the socket's inode. It is zero once no
        // program holds the socket, and then the user in the row proves nothing.
        return rest >> state >> queues >> timer >> repeats >> user >> waited >> holder && holder && user == ::getuid();
    }
    return false;
}

files::File open_local_port(int most_waiting) {
    files::File socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    // With port 0 the system picks a free one, which port_of tells afterwards.
    sockaddr_in place{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
    const bool is_open = socket && !::bind(socket.fd(), reinterpret_cast<sockaddr*>(&place), sizeof place) &&
                         !::listen(socket.fd(), most_waiting);
    return is_open ? std::move(socket) : files::File();
}

std::uint16_t port_of(const files::File& socket) {
    sockaddr_in place{};
    socklen_t size = sizeof place;
    return ::getsockname(socket.fd(), reinterpret_cast<sockaddr*>(&place), &size) ? 0 : ntohs(place.sin_port);
}

void shut(const files::File& port) { ::shutdown(port.fd(), SHUT_RDWR); }

std::optional<files::File> accept(const files::File& port) {
    files::File spare(::fcntl(port.fd(), F_DUPFD_CLOEXEC, 0));          // to ask whose program it is takes one more
    files::File line(spare ? ::accept4(port.fd(), nullptr, nullptr, SOCK_CLOEXEC) : -1);
    // Kept at once, since closing the spare descriptor may change errno.
    const int failure = errno;
    // Freed before is_own_program runs, which has to open the system's tables.
    spare = {};
    if (line) return is_own_program(line) ? std::move(line) : files::File();
    // No events are asked for, so poll answers only for an error or a hang-up, such as the one
    // that shut causes.
    pollfd door{port.fd(), 0, 0};                             // tells of its end also while no descriptor is free
    if (failure == EBADF || ::poll(&door, 1, 0) > 0) return std::nullopt;
    // While no descriptor is free the port stays ready, and whoever waits for it would never rest.
    if (failure != EAGAIN && failure != EINTR) std::this_thread::sleep_for(50ms);
    return files::File();
}

std::string read_head(int connection) {
    std::string head;
    char piece[1'024];
    const auto end = steady_now() + 2s;
    // The size is checked before each read, so up to 9,216 bytes can come back: 8,192 and one more
    // piece. The time is also looked at only between reads.
    while (steady_now() < end && !head.contains(head_end) && head.size() <= largest_head) {
        const auto count = ::recv(connection, piece, sizeof piece, 0);
        if (count <= 0) break;
        head.append(piece, static_cast<std::size_t>(count));
    }
    return head;
}

std::size_t LocalRequest::count(std::string_view name) const {
    return static_cast<std::size_t>(
        std::ranges::count_if(headers, [&](auto& one) { return same_ignoring_ascii_case(one.first, name); }));
}

std::string_view LocalRequest::header(std::string_view name) const {
    const auto found =
        std::ranges::find_if(headers, [&](auto& one) { return same_ignoring_ascii_case(one.first, name); });
    return found == headers.end() ? std::string_view() : found->second;
}

std::optional<LocalRequest> read_local_request(std::string_view head, std::uint16_t port) {
    const bool is_ascii = std::ranges::all_of(head, [](char c) { return static_cast<unsigned char>(c) < 0x80; });
    if (!is_ascii || head.size() > largest_head || !head.ends_with(head_end)) return std::nullopt;

    std::vector<std::string_view> lines;
    // A head with one header gives four pieces: the request line, the header and two empty ones,
    // which the loop below skips.
    for (auto line : std::views::split(head, line_end)) lines.emplace_back(line.begin(), line.end());
    const auto words = split(lines[0], ' ');
    if (words.size() != 3 || words[0] != "GET" || (words[2] != "HTTP/1.1" && words[2] != "HTTP/1.0"))
        return std::nullopt;

    LocalRequest request{words[1], {}};
    const bool is_visible = std::ranges::all_of(request.target, [](char c) { return c > ' ' && c <= '~'; });
    if (!is_visible || !request.target.starts_with('/') || request.target.starts_with("//")) return std::nullopt;
    for (auto line : lines | std::views::drop(1)) {
        if (line.empty()) continue;
        const auto colon = line.find(':');
        if (colon == line.npos) return std::nullopt;
        request.headers.emplace_back(line.substr(0, colon), trim(line.substr(colon + 1)));
    }
    const bool is_for_us = request.count("host") == 1 && request.header("host") == fmt::format("127.0.0.1:{}", port);
    return is_for_us ? std::optional(std::move(request)) : std::nullopt;
}

}
