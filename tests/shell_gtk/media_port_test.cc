/*
 * Tests the local web server through which a window's media player fetches films from the
 * program's own schemes. Most cases use a made-up film whose scheme answers in small pieces, and
 * compare what a player receives over a real socket with what the scheme was asked. The others
 * hold answers back, hang up or stay silent, to see that the port stops asking and can always be
 * ended.
 */
#include "shell_gtk/media_port.h"
#include "base/address.h"
#include "support/soon.h"
#include "support/web_server.h"
#include <algorithm>
#include <doctest/doctest.h>
#include <fmt/format.h>
#include <future>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>

using namespace shell;

namespace {

// A film of a thousand letters, which its scheme gives by hundreds.
struct Film {
    // The alphabet over and over. A piece is 100 letters, no multiple of 26, so a piece that is
    // repeated or left out shows in the comparison.
    std::string letters;
    // Guards what the port's calls read and change while a test runs.
    std::mutex mutex;
    std::vector<std::string> heard;
    std::size_t lost_at = 1'000, changes_at = 1'000;          // from there on there is nothing, or another film
    std::map<std::size_t, int> late;                          // how pieces are refused that come at the second try
    // Declared after all that its callback uses, so it is destroyed before them. The address below
    // needs the port and therefore follows it.
    MediaPort port{[this](const MediaRequest& asked, auto answer) { answer(give(asked)); }};
    const std::string address = port.admit("main") + "raradu-media/film";

    Film() { for (int i = 0; i < 1'000; ++i) letters += char('a' + i % 26); }
    MediaAnswer give(const MediaRequest& asked) {
        const std::lock_guard lock(mutex);
        const std::string range = asked.headers.at("range");
        heard.push_back(asked.window + ' ' + asked.address + ' ' + range);
        // Skips "bytes=", and the number ends at the dash: "bytes=250-999" gives 250.
        const std::size_t from = std::stoul(range.substr(6));
        if (from >= lost_at) return {.status = 503};
        // Taking the entry out makes the refusal happen once, so the next request for the same
        // place is served.
        if (const auto refused = late.extract(from)) return {.status = refused.mapped()};
        const std::string tag = from >= changes_at ? "\"two\"" : "\"one\"";
        // As HTTP has it, a tag that no longer fits brings the whole film with status 200 instead
        // of a piece.
        if (const auto wanted = asked.headers.find("if-range"); wanted != asked.headers.end() && wanted->second != tag)
            return {200, {{"etag", tag}}, letters};
        // At most 100 letters, however many were asked for: from 250 on, the range reads "bytes
        // 250-349/1000".
        const std::string piece = letters.substr(from, 100);
        return {206, {{"content-type", "video/mp4"}, {"etag", tag},
                      {"content-range", fmt::format("bytes {}-{}/1000", from, from + piece.size() - 1)}}, piece};
    }
    std::uint16_t number() const { return *Address::parse(address)->port; }
    std::string ask(std::string_view path, std::string_view headers = "") const {
        return say(fmt::format("GET {} HTTP/1.1\r\nHost: 127.0.0.1:{}\r\n{}\r\n", path, number(), headers));
    }
    std::string say(std::string_view request) const { return support::exchange(number(), request); }
    std::string path() const { return Address::parse(address)->path; }
};

// A visitor who does not wait for an answer.
files::File visit(std::uint16_t port, std::string_view text = "") {
    files::File socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    const sockaddr_in place{
        .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
    (void)::connect(socket.fd(), reinterpret_cast<const sockaddr*>(&place), sizeof place);
    if (text.empty()) return socket;
    // Being writable means that the connection has been made. Only then can the text be sent, in
    // one go.
    pollfd let_in = {socket.fd(), POLLOUT, 0};
    CHECK(::poll(&let_in, 1, 30'000) == 1);
    CHECK(::send(socket.fd(), text.data(), text.size(), MSG_NOSIGNAL) == ssize_t(text.size()));
    return socket;
}

std::string body_of(const std::string& answer) {
    return answer.substr(std::min(answer.find("\r\n\r\n") + 4, answer.size()));
}

}

TEST_CASE("the player gets all that it asked for, though the scheme gives pieces") {
    Film film;
    const auto whole = film.ask(film.path());
    CHECK(whole.starts_with("HTTP/1.1 200 OK\r\n"));
    CHECK(whole.contains("\r\nContent-Length: 1000\r\n"));
    CHECK(body_of(whole) == film.letters);
    const auto rest = film.ask(film.path(), "Range: bytes=250-\r\nOrigin: app://launcher\r\n");
    CHECK(rest.starts_with("HTTP/1.1 206 Partial Content\r\n"));
    CHECK(rest.contains("\r\nContent-Range: bytes 250-999/1000\r\n"));
    CHECK(body_of(rest) == film.letters.substr(250));
    CHECK(film.heard.at(0) == "main raradu-media://localhost/film bytes=0-1048575");
    // 1000 letters take ten pieces. The 750 from 250 on take eight, the last with 50 letters.
    CHECK(film.heard.size() == 10 + 8);
}

TEST_CASE("whoever is not the window's own player hears nothing, and neither do the schemes of him") {
    Film film;
    const std::string refusal = "HTTP/1.1 404 Refused\r\nContent-Length: 0\r\nConnection: close\r\n\r\n";
    // Changes the first character after the slash into one that surely differs.
    std::string wrong_key = film.path();
    wrong_key[1] = wrong_key[1] == '0' ? '1' : '0';
    CHECK(film.ask(wrong_key) == refusal);
    CHECK(film.ask("//raradu-media/film") == refusal);
    CHECK(film.ask("/") == refusal);
    CHECK(film.ask(film.path(), "Origin: https://example.org\r\n") == refusal);
    CHECK(film.say(fmt::format("GET {} HTTP/1.1\r\nHost: example.org\r\n\r\n", film.path())) == refusal);
    const std::string host = fmt::format("Host: 127.0.0.1:{}\r\n\r\n", film.number());
    CHECK(film.say("POST " + film.path() + " HTTP/1.1\r\n" + host) == refusal);
    CHECK(soon([&] {                                          // at once, whatever follows the head
        // One second is less than the two that an unfinished request is given, so a port that
        // waited for more would be noticed.
        const auto start = std::chrono::steady_clock::now();
        CHECK(film.say("POST " + film.path() + " HTTP/1.1\r\n" + host + "more") == refusal);
        return std::chrono::steady_clock::now() - start < std::chrono::seconds(1);
    }));
    CHECK(film.say("GET /") == refusal);                      // after two seconds
    // Admitted before "main" is forgotten, to show that forgetting one window leaves the other's
    // key in force.
    const std::string other = Address::parse(film.port.admit("friends-chat"))->path + "raradu-media/film";
    film.port.forget("main");
    CHECK(film.ask(film.path()) == refusal);
    // None of the refused requests above has reached the scheme.
    CHECK(film.heard.empty());
    CHECK(body_of(film.ask(other)) == film.letters);
    CHECK(film.heard.at(0).starts_with("friends-chat "));
}

TEST_CASE("a piece that does not come at once ends no film") {
    Film film;
    // The first piece, one in the middle and the last are each refused once. The 401 must be tried
    // again just as the 503 is.
    film.late = {{0, 503}, {300, 401}, {900, 503}};
    CHECK(body_of(film.ask(film.path())) == film.letters);
}

TEST_CASE("a film that is lost or changes on the way breaks off, and one that is refused says so") {
    Film film;
    film.lost_at = 300;
    // The pieces at 0, 100 and 200 have gone out when the loss shows, so the answer can only end
    // early. Below, the very first piece is missing and the status can still tell of it.
    CHECK(body_of(film.ask(film.path())) == film.letters.substr(0, 300));
    CHECK(film.ask(film.path(), "Range: bytes=300-\r\n").starts_with("HTTP/1.1 503 "));
    film.lost_at = 1'000, film.changes_at = 500;
    // From 500 on the tag is another one. None of the new film's letters may follow those of the
    // old.
    CHECK(body_of(film.ask(film.path())) == film.letters.substr(0, 500));
}

TEST_CASE("the end waits neither for a paused player nor for a silent service") {
    std::promise<void> is_asked;
    std::vector<std::function<void(MediaAnswer)>> unanswered;
    auto port = std::make_unique<MediaPort>([&](auto&, auto answer) {
        // Kept and never called while the port lives, as a service that does not answer would do.
        unanswered.push_back(answer);
        is_asked.set_value();
    });
    const auto address = *Address::parse(port->admit("main"));
    const auto waiting = std::async(std::launch::async, [&] {
        const std::string film = address.path + "raradu-media/film";
        return support::exchange(
            *address.port, fmt::format("GET {} HTTP/1.1\r\nHost: 127.0.0.1:{}\r\n\r\n", film, *address.port));
    });
    // The port must end while a question is open, so the test first waits until the scheme has
    // been asked.
    REQUIRE(is_asked.get_future().wait_for(std::chrono::seconds(60)) == std::future_status::ready);
    // Must return without the answer, and must also end the player's connection, or the waiting
    // exchange would not finish.
    port.reset();
    CHECK(waiting.wait_for(std::chrono::seconds(30)) == std::future_status::ready);
    unanswered[0]({.status = 200});                           // which nobody hears any more
}

TEST_CASE("whoever hangs up is not served any longer") {
    std::promise<std::stop_token> asked;
    std::function<void(MediaAnswer)> unanswered;
    MediaPort port([&](const MediaRequest& request, auto answer) {
        unanswered = answer;
        asked.set_value(request.stop);
    });
    const auto address = *Address::parse(port.admit("main"));
    auto player = visit(*address.port, fmt::format("GET {}raradu-media/film HTTP/1.1\r\nHost: 127.0.0.1:{}\r\n\r\n",
                                                   address.path, *address.port));
    const std::stop_token stop = asked.get_future().get();
    // Without this, a stop that had been requested from the start would pass the last check too.
    CHECK_FALSE(stop.stop_requested());
    // Closes the player's socket, the only sign the port gets that nobody listens any more.
    player = {};
    CHECK(soon([&] { return stop.stop_requested(); }));
}

TEST_CASE("sixteen silent visitors are let in, and the end waits for nobody") {
    // Listing the folder opens a file itself, but it does so in every count, so comparisons hold.
    const auto open_files = [] { return std::ranges::distance(std::filesystem::directory_iterator("/proc/self/fd")); };
    // Silence is over after two seconds, which a busy computer may need for all this: then once more.
    CHECK(soon([&] {
        auto port = std::make_unique<MediaPort>([](auto&, auto) {});
        const auto number = *Address::parse(port->admit("main"))->port;
        // Both ends of a connection are in this process: 40 files for the visitors and 16 for
        // those let in. The port's own files are already in the first count.
        const auto most = open_files() + 40 + 16;
        std::vector<files::File> visitors;
        for (int i = 0; i < 40; ++i) visitors.push_back(visit(number));
        CHECK(soon([&] { return open_files() == most; }));
        // Time for a seventeenth to be let in, if the port would do so.
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        CHECK(open_files() <= most);
        // The visitors are still connected. An end that waited out their silence would take about
        // two seconds and miss this limit.
        const auto start = std::chrono::steady_clock::now();
        port.reset();
        return std::chrono::steady_clock::now() - start < std::chrono::seconds(1);
    }));
}
