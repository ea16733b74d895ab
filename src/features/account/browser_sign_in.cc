/*
 * Signs the player in through the browser. prepare_browser_sign_in opens a port on this machine
 * and builds the link to visit, and wait_for_browser_return then serves that port until a visit
 * brings the code, the time runs out or the player cancels. The link and the ExpectedReturn hold
 * the same `state`, by which returned_code tells this sign-in's answer from other visits. The port
 * has to be open before the link is built, because the link contains its number.
 */
#include "account/browser_sign_in.h"
#include "account/token_service.h"
#include "base/address.h"
#include "base/base64.h"
#include "base/clock.h"
#include "base/digest.h"
#include "base/text.h"
#include "platform/local_port.h"
#include "shell/assets.h"
#include <fmt/format.h>
#include <map>
#include <poll.h>
#include <sys/socket.h>

namespace account {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view return_path = "/tolvu/sign-in/callback";
constexpr int most_connections = 40;

// What the browser shows once it has brought the code. It carries its own font, because it may load nothing.
std::string return_page() {
    // A missing page or font makes the answer poorer but does not stop the sign-in.
    auto page = shell::asset("/sign-in-return.html").value_or("");
    constexpr std::string_view place = "TOLVU_ONEST";
    if (auto at = page.find(place); at != page.npos)
        page.replace(at, place.size(), base64(shell::asset("/fonts/Onest-Latin.woff2").value_or("")));
    return page;
}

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

// A socket that is closed with unread bytes takes back its answer.
void let_finish(int connection) {
    ::shutdown(connection, SHUT_WR);
    char rest[65'536];
    // Takes about 1.5 seconds at most: the clock is tested before each recv, and one begun just
    // within the second can wait the half second set on the socket.
    for (const auto end = steady_now() + 1s; steady_now() < end && ::recv(connection, rest, sizeof rest, 0) > 0;);
}

}

std::optional<std::string> returned_code(std::string_view request, const ExpectedReturn& expected) {
    const auto asked = platform::read_local_request(request, expected.port);
    if (!asked) return std::nullopt;
    const auto address = Address::parse(fmt::format("http://{}{}", asked->header("host"), asked->target));
    if (!address || address->path != return_path || address->fragment) return std::nullopt;

    const auto fields = decode_form(address->query.value_or(""));
    std::map<std::string, std::string> brought(fields.begin(), fields.end());
    // Both counts are needed: `code=a&code=b&state=s` has three fields but only two names, and any
    // fourth field fails the first test.
    if (fields.size() != 3 || brought.size() != 3) return std::nullopt;
    const bool is_ours = same_secret(brought["state"], expected.state) && brought["iss"] == expected.issuer;
    return is_ours && is_token(brought["code"]) ? std::optional(brought["code"]) : std::nullopt;
}

Result<BrowserReturn> BrowserReturn::open() {
    BrowserReturn made(platform::open_local_port(most_connections));
    if (!made.listener) return fail("Could not prepare the secure browser return. Try again.");
    made.own_port = platform::port_of(made.listener);
    if (!made.own_port) return fail("Could not prepare browser sign-in.");
    return made;
}

std::string BrowserReturn::address() const { return fmt::format("http://127.0.0.1:{}{}", own_port, return_path); }

Result<std::string> BrowserReturn::wait_for_browser_return(const ExpectedReturn& expected, std::stop_token cancelled) {
    // Takes the listener out of the object, so a BrowserReturn can wait only once.
    const files::File door = std::move(listener);
    int connections = 0;
    for (auto end = steady_now() + 300s; steady_now() < end;) {
        if (cancelled.stop_requested()) return fail("Sign-in cancelled.");
        pollfd waiting{door.fd(), POLLIN, 0};
        // Waits 100 milliseconds at a time so that a cancel is soon noticed. An interrupted poll
        // just goes round again.
        if (::poll(&waiting, 1, 100) <= 0) continue;

        const auto visitor = platform::accept(door);
        if (!visitor) return fail("The browser return closed. Start sign-in again.");
        const files::File& connection = *visitor;
        if (!connection) continue;
        // The 41st connection ends the wait, even if much of the 300 seconds is left.
        if (++connections > most_connections) return fail("Too many invalid browser returns. Start sign-in again.");
        const timeval patience{0, 500'000};
        if (::setsockopt(connection.fd(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience) ||
            ::setsockopt(connection.fd(), SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience))
            return fail("Could not receive the browser return. Start sign-in again.");

        auto code = returned_code(platform::read_head(connection.fd()), expected);
        const auto answer = code ? response("200 OK", return_page())
                                 : response("400 Bad Request", "Invalid Tolvu sign-in return.");
        ::send(connection.fd(), answer.data(), answer.size(), MSG_NOSIGNAL);
        // The page has been sent by now, and the code is returned whether or not that worked.
        if (code) return std::move(*code);
        let_finish(connection.fd());
    }
    return fail("Sign-in timed out. Start again when you’re ready.");
}

Result<BrowserSignIn> prepare_browser_sign_in(const std::string& site, const std::string& issuer, bool remember) {
    auto back = TRY(BrowserReturn::open());
    // The link carries only the digest of the verifier. The verifier itself stays in the result,
    // so that whoever redeems the code can show that the sign-in began here.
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
    // The port has to be read before the next line moves `back` away.
    const ExpectedReturn expected{back.port(), state, issuer};
    return BrowserSignIn{std::move(back), expected, verifier, link, remember};
}

}
