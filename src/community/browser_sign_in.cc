/*
 * Receives a sign-in code from the player's browser through a small web server on 127.0.0.1.
 * prepare_browser_sign_in opens the listener first, since its port goes into the link, and keeps
 * the state, issuer and verifier for later. wait_for_browser_return then takes one connection
 * after another: read_request collects the head, returned_code judges it, and a page or a 400 goes
 * back. The first request that passes ends the wait with its code, while a bad one is answered and
 * the wait goes on. A listener serves one wait, which takes it over and closes it.
 */
#include "community/browser_sign_in.h"
#include "base/address.h"
#include "base/base64.h"
#include "base/clock.h"
#include "base/digest.h"
#include "base/text.h"
#include "community/token_service.h"
#include "shell/assets.h"
#include <algorithm>
#include <arpa/inet.h>
#include <fmt/format.h>
#include <map>
#include <poll.h>
#include <ranges>
#include <sys/socket.h>
#include <unistd.h>

namespace community {
namespace {

using namespace std::chrono_literals;

// Goes into the redirect address and is compared with the path that comes back, so both uses must
// agree.
constexpr std::string_view return_path = "/tolvu/sign-in/callback";
constexpr std::string_view line_end = "\r\n", head_end = "\r\n\r\n";
constexpr std::size_t largest_request = 8'192;
// Serves as the listener's queue length and as the number of connections one wait accepts; the
// 41st ends the wait.
constexpr int most_connections = 40;

// What the browser shows once it has brought the code. It carries its own font, because it may load nothing.
std::string return_page() {
    auto page = shell::asset("/sign-in-return.html").value_or("");
    constexpr std::string_view place = "TOLVU_ONEST";
    if (auto at = page.find(place); at != page.npos)
        page.replace(at, place.size(), base64(shell::asset("/fonts/Onest-Latin.woff2").value_or("")));
    return page;
}

// The policy lets in inline styles and a font from a data address, which is how return_page
// carries it; default-src 'none' refuses scripts and other loads. Content-Length counts bytes, as
// size() does.
std::string response(std::string_view status, std::string_view body) {
    return fmt::format("HTTP/1.1 {}\r\n"
                       "Content-Type: text/html; charset=utf-8\r\n"
                       "Content-Length: {}\r\n"
                       "Cache-Control: no-store\r\n"
                       "Referrer-Policy: no-referrer\r\n"
                       "Content-Security-Policy: default-src 'none'; style-src 'unsafe-inline'; font-src data:; "
                       "frame-ancestors 'none'\r\n"
                       "Connection: close\r\n\r\n{}",
                       status, body.size(), body);
}

// Closes its descriptor on every way out of a scope. A copy would close the same number again, so
// the helpers are handed the bare number.
struct Socket {
    int descriptor;
    ~Socket() { ::close(descriptor); }
};

// Until the head ends, the visitor has said too much, or two seconds are over.
std::string read_request(int connection) {
    std::string request;
    char piece[1'024];
    const auto end = steady_now() + 2s;
    // The size is looked at before each read, so the text can reach 8,192 + 1,024 = 9,216 bytes;
    // returned_code turns down what is over 8,192.
    while (steady_now() < end && !request.ends_with(head_end) && request.size() <= largest_request) {
        // The connection's receive limit makes a silent visitor end the loop here with -1, as a
        // hang-up does with 0.
        auto count = ::recv(connection, piece, sizeof piece, 0);
        if (count <= 0) break;
        request.append(piece, static_cast<std::size_t>(count));
    }
    return request;
}

// A socket that is closed with unread bytes takes back its answer.
void let_finish(int connection) {
    ::shutdown(connection, SHUT_WR);
    char rest[65'536];
    for (const auto end = steady_now() + 1s; steady_now() < end && ::recv(connection, rest, sizeof rest, 0) > 0;);
}

}

std::optional<std::string> returned_code(std::string_view request, const ExpectedReturn& expected) {
    const bool is_ascii = std::ranges::all_of(request, [](char c) { return static_cast<unsigned char>(c) < 0x80; });
    // A request cut short by time or by a hang-up lacks the blank line at its end and stops here.
    // What passes has at least one line, which lines[0] needs.
    if (!is_ascii || request.size() > largest_request || !request.ends_with(head_end)) return std::nullopt;

    std::vector<std::string_view> lines;
    for (auto line : std::views::split(request, line_end)) lines.emplace_back(line.begin(), line.end());
    const auto words = split(lines[0], ' ');
    if (words.size() != 3 || words[0] != "GET" || (words[2] != "HTTP/1.1" && words[2] != "HTTP/1.0"))
        return std::nullopt;
    const auto target = words[1];
    // Only a path can be joined to the host below; a whole address, as proxies are sent, is turned
    // down.
    if (!target.starts_with('/') || target.starts_with("//")) return std::nullopt;

    const std::string host = fmt::format("127.0.0.1:{}", expected.port);
    int hosts = 0;
    for (auto line : lines | std::views::drop(1)) {
        if (line.empty()) continue;
        const auto colon = line.find(':');
        if (colon == line.npos) return std::nullopt;
        if (!same_ignoring_ascii_case(line.substr(0, colon), "host")) continue;
        if (++hosts > 1 || trim(line.substr(colon + 1)) != host) return std::nullopt;
    }
    const auto address = Address::parse(fmt::format("http://{}{}", host, target));
    if (hosts != 1 || !address || address->path != return_path || address->fragment) return std::nullopt;

    const auto fields = decode_form(address->query.value_or(""));
    std::map<std::string, std::string> brought(fields.begin(), fields.end());
    // A map keeps one entry for a name, so a state given twice makes three fields but two entries.
    // Both counts together demand three different names.
    if (fields.size() != 3 || brought.size() != 3) return std::nullopt;
    // The state ties the answer to the link made for this sign-in, so a code that came from
    // another attempt is not taken.
    const bool is_ours = same_secret(brought["state"], expected.state) && brought["iss"] == expected.issuer;
    return is_ours && is_token(brought["code"]) ? std::optional(brought["code"]) : std::nullopt;
}

Result<BrowserReturn> BrowserReturn::open() {
    BrowserReturn made(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    // Port 0 lets the system choose a free port, which getsockname below writes back into place.
    sockaddr_in place{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
    auto* address = reinterpret_cast<sockaddr*>(&place);
    socklen_t size = sizeof place;
    // If socket() failed, the descriptor is -1 and bind fails too, so that case is reported here.
    if (::bind(made.listener, address, size) || ::listen(made.listener, most_connections))
        return fail("Could not prepare the secure browser return. Try again.");
    if (::getsockname(made.listener, address, &size)) return fail("Could not prepare browser sign-in.");
    made.own_port = ntohs(place.sin_port);
    return made;
}

BrowserReturn::~BrowserReturn() {
    if (listener >= 0) ::close(listener);
}

std::string BrowserReturn::address() const { return fmt::format("http://127.0.0.1:{}{}", own_port, return_path); }

Result<std::string> BrowserReturn::wait_for_browser_return(const ExpectedReturn& expected, std::stop_token cancelled) {
    // From here the listener closes however this call ends, and the object is left with -1, which
    // its destructor skips.
    const Socket door{std::exchange(listener, -1)};
    int connections = 0;
    for (auto end = steady_now() + 300s; steady_now() < end;) {
        if (cancelled.stop_requested()) return fail("Sign-in cancelled.");
        pollfd waiting{door.descriptor, POLLIN, 0};
        // Waking each tenth of a second is what lets a stop request or the deadline be noticed
        // while nobody connects.
        if (::poll(&waiting, 1, 100) <= 0) continue;

        sockaddr_in peer{};
        socklen_t size = sizeof peer;
        const Socket connection{::accept4(door.descriptor, reinterpret_cast<sockaddr*>(&peer), &size, SOCK_CLOEXEC)};
        if (connection.descriptor < 0) {
            // A visitor may leave between poll and accept. The listener does not block, so this
            // gives an error to pass over instead of a stuck wait.
            if (errno == EAGAIN || errno == EINTR || errno == ECONNABORTED) continue;
            return fail("The browser return closed. Start sign-in again.");
        }
        if (++connections > most_connections) return fail("Too many invalid browser returns. Start sign-in again.");
        if (ntohl(peer.sin_addr.s_addr) >> 24 != 127) continue;
        // The accepted connection blocks, so without these half-second limits a silent visitor
        // could hold up the whole wait.
        const timeval patience{0, 500'000};
        if (::setsockopt(connection.descriptor, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience) ||
            ::setsockopt(connection.descriptor, SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience))
            return fail("Could not receive the browser return. Start sign-in again.");

        auto code = returned_code(read_request(connection.descriptor), expected);
        const auto answer = code ? response("200 OK", return_page())
                                 : response("400 Bad Request", "Invalid Tolvu sign-in return.");
        ::send(connection.descriptor, answer.data(), answer.size(), MSG_NOSIGNAL);
        if (code) return std::move(*code);
        let_finish(connection.descriptor);
    }
    return fail("Sign-in timed out. Start again when you’re ready.");
}

Result<BrowserSignIn> prepare_browser_sign_in(const std::string& site, const std::string& issuer, bool remember) {
    auto back = TRY(BrowserReturn::open());
    // The link carries only the SHA-256 of the verifier, as PKCE's S256 method asks; the verifier
    // itself stays in the returned BrowserSignIn.
    const std::string state = random_hex_token(), verifier = random_hex_token();
    const std::string link = site + "/desktop-sign-in?" + encode_form({
        {"client_id", std::string(client_id)},
        {"response_type", "code"},
        {"redirect_uri", back.address()},
        {"code_challenge", base64_url(text_of(sha256(verifier)))},
        {"code_challenge_method", "S256"},
        {"state", state},
        {"scope", std::string(sign_in_scope)},
        {"remember", remember ? "true" : "false"}});
    // Takes the port before the next line moves the listener's owner away.
    const ExpectedReturn expected{back.port(), state, issuer};
    return BrowserSignIn{std::move(back), expected, verifier, link, remember};
}

}
