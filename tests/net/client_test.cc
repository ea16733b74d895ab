/*
 * Checks the HTTPS client against a local server that answers with whatever a handler returns,
 * including broken and stalled replies. The table in Endpoints leads invented host names to that
 * server and names the authority that signed its certificate, so requests use ordinary addresses.
 * Each case builds a Server, sends through its client and compares the outcome as one short text.
 * Covered are exact transmission, limits of size and time, redirects, stopping, parallel requests
 * and the reach of the extra authority.
 */
#include "net/client.h"
#include "base/digest.h"
#include "base/version.h"
#include "net/endpoints.h"
#include "support/folder.h"
#include "support/web_server.h"
#include <atomic>
#include <doctest/doctest.h>
#include <fmt/format.h>
#include <thread>

using namespace net;
using support::Asked, support::Reply;
using Fault = Reply::Fault;
using Clock = std::chrono::steady_clock;

namespace {

// Members are built in the order of their declaration: the server needs the authority, and the
// client needs the endpoints, so neither pair may be swapped.
struct Server {
    TemporaryFolder folder;
    support::Authority authority;
    support::WebServer server;
    // Shared with the client, so entries made after the client was built, here or in a test, still
    // reach it.
    std::shared_ptr<Endpoints> endpoints = std::make_shared<Endpoints>();
    Client client{endpoints};

    // Port 0 lets the system pick a free port, which is why the table can be filled only once the
    // server exists.
    explicit Server(support::WebServer::Handler handler) : server(authority, 0, std::move(handler)) {
        write_text(folder / "ca.pem", authority.certificate());
        endpoints->certificate_authority = folder / "ca.pem";
        endpoints->connect["files.example"] = endpoints->connect["other.example"] =
            "127.0.0.1:" + std::to_string(server.port());
    }
};

std::string outcome(const std::expected<Answer, Failure>& answer) {
    // The names are looked up by the number of the failure, so they must stay in the order of
    // Failure's values.
    constexpr const char* names[] = {"unsendable", "no answer", "redirect", "interrupted", "too large", "stopped"};
    return answer ? std::to_string(answer->status) + " " + answer->body : names[static_cast<int>(answer.error())];
}

}

TEST_CASE("a request goes out as it was made, and its answer comes back as it is") {
    Server at([](const Asked& asked) {
        // The reply repeats what arrived, with empty places for headers that were not sent, so the
        // test can see the request from the server's side.
        std::string seen = asked.method + " " + asked.host + asked.path + "?" + asked.query + " [" +
                           asked.header("user-agent") + "|" + asked.header("x-key") + "|" +
                           asked.header("content-type") + "|" + asked.header("accept-encoding") + "] " + asked.body;
        // The body is not really gzip. It has to come back unchanged with its header, which shows
        // that the client does not decode.
        return Reply{404, seen, {{"Content-Encoding", "gzip"}, {"X-Odd", ""}}};
    });
    auto answer = at.client.send({.agent = "me/1"},
                                 {.address = "https://files.example/a%20b/../c?x=1&y", .headers = {{"X-Key", "k"}}});
    REQUIRE(answer);
    CHECK(answer->status == 404);
    // The dot segments are resolved before sending, so /a%20b/../c arrives as /c, and no
    // Accept-Encoding is added.
    CHECK(answer->body == "GET files.example/c?x=1&y [me/1|k||] ");
    CHECK(answer->header("content-encoding") == "gzip");
    // A header that is present but empty differs from one that is absent.
    CHECK(answer->header("x-odd") == "");
    CHECK_FALSE(answer->header("x-none"));

    answer = at.client.send({}, {.method = "PUT",
                                 .address = "https://files.example/",
                                 .headers = {{"Content-Type", "application/json"}},
                                 .body = "{}"});
    CHECK(answer->body == fmt::format("PUT files.example/? [tolvu/{}||application/json|] {{}}", program_version));

    std::string large(3'000'000, 'x');
    std::size_t given = 0;
    auto read = [&](std::span<std::byte> into) {
        // The callback fills whatever room it gets and never reports an end, so the size in Upload
        // decides where the body stops.
        return given += into.size(), std::ranges::fill(into, std::byte{'x'}), into.size();
    };
    // The reply has status 404 and repeats all 3,000,000 bytes, hence the lifted limit for
    // refusals.
    answer =
        at.client.send({.largest_refusal = no_limit},
                       {.method = "POST", .address = "https://files.example/", .upload = Upload{large.size(), read}});
    CHECK(answer->body.ends_with("] " + large));

    for (auto* address : {"http://files.example/", "files.example", ""})
        CHECK(outcome(at.client.send({}, {.address = address})) == "unsendable");
    // A line break in a value would start another header, so nothing is sent at all.
    CHECK(outcome(at.client.send(
              {}, {.address = "https://files.example/", .headers = {{"X-Key", "a\r\nX-Other: b"}}})) == "unsendable");
}

TEST_CASE("what goes wrong on the way has a name, and takes no longer than its limit") {
    Server at([](const Asked& asked) {
        // A headless reply brings its own status line and headers within the body, which allows
        // heads that are malformed or far too long.
        if (asked.path == "/long-head")
            return Reply{.body =
                             "HTTP/1.1 200 OK\r\nX: " + std::string(90'000, 'a') + "\r\n" + std::string(5'000'000, 'b'),
                         .fault = Fault::headless};
        if (asked.path == "/nonsense") return Reply{.body = "220 ready", .fault = Fault::headless};
        // The stated length alone must be enough to refuse, as the server stalls and the bytes
        // never come.
        if (asked.path == "/declared")
            return Reply{.headers = {{"Content-Length", "99999999999"}}, .fault = Fault::stalls};
        if (asked.path == "/endless")
            return Reply{.body = "HTTP/1.1 200 OK\r\n\r\n" + std::string(9'000'000, 'a'), .fault = Fault::headless};
        if (asked.path == "/trailers") {
            std::string lines = "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n2\r\n{}\r\n0\r\n";
            // These lines follow the last chunk, about 300,000 bytes of trailers, while the
            // content itself has only two.
            for (int i = 0; i < 60'000; ++i) lines += "X:y\r\n";
            return Reply{.body = lines + "\r\n", .fault = Fault::headless};
        }
        // The last digit of the path is the value of the Fault, so /0 to /5 depend on the order in
        // which Reply declares them.
        return Reply{200, std::string(1000, 'a'), {}, static_cast<Fault>(asked.path.back() - '0')};
    });
    // The ordinary body has exactly 1000 bytes, which fits the first limit and exceeds the second
    // by one.
    const Profile small{.largest_answer = 1000}, smaller{.largest_answer = 999};
    const std::string all = "200 " + std::string(1000, 'a');
    struct Case { const char* path; Profile profile; std::string outcome; };
    for (auto& [path, profile, expected] : {
             Case{"/0", small, all}, Case{"/0", smaller, "too large"}, Case{"/declared", small, "too large"},
             Case{"/endless", small, "too large"}, Case{"/1", {.head = Seconds(0.2)}, "no answer"}, Case{"/2", small, "no answer"},
             Case{"/3", small, "interrupted"}, Case{"/4", {.read = Seconds(0.2)}, "interrupted"},
             Case{"/5", {.whole = Seconds(4)}, "interrupted"}, Case{"/long-head", small, "no answer"},
             Case{"/trailers", small, "interrupted"}, Case{"/nonsense", small, "no answer"}}) {
        CAPTURE(path);
        const auto start = Clock::now();
        CHECK(outcome(at.client.send(profile, {.address = std::string("https://files.example") + path})) == expected);
        // The time is checked as well, because a right outcome that comes late would mean that a
        // limit did not work.
        CHECK(Clock::now() - start < std::chrono::seconds(10));
    }
}

TEST_CASE("a redirect is followed only by its rule") {
    // Atomic, as the handler may run on other threads than the test.
    std::atomic<int> asked_for = 0;
    Server at([&](const Asked& asked) {
        ++asked_for;
        if (asked.path == "/end")
            return Reply{.body = asked.host + asked.header("range") + asked.header("authorization") +
                                 asked.header("x-session")};
        // /away leads to the other host, and any other path leads to /away on the same host, by a
        // relative address.
        return Reply{302, "moved", {{"Location", asked.path == "/away" ? "https://other.example/end" : "/away"}}};
    });
    Profile profile;
    // Without a rule the redirect is an ordinary answer, with its status and body.
    CHECK(outcome(at.client.send(profile, {.address = "https://files.example/away"})) == "302 moved");
    profile.follows = [](const Address& next) { return next.host == "other.example"; };
    // The rule would allow the next host, but the number of redirects still has its default, so
    // the request fails.
    CHECK(outcome(at.client.send(profile, {.address = "https://files.example/away"})) == "redirect");
    profile.most_redirects = 1;
    const Headers headers{{"Range", "bytes=2-"}, {"Authorization", "me"}, {"X-Session", "secret"}};
    auto send_to = [&](const char* address) {
        return outcome(at.client.send(profile, {.address = address, .headers = headers}));
    };
    // Range goes along to another host, but Authorization and X-Session do not. On the next line
    // the host stays the same and all three arrive.
    CHECK(send_to("https://files.example/away") == "200 other.examplebytes=2-");
    CHECK(send_to("https://other.example/away") == "200 other.examplebytes=2-mesecret");
    // The next address is on files.example, which the rule refuses.
    CHECK(outcome(at.client.send(profile, {.address = "https://files.example/"})) == "redirect");
    CHECK(outcome(at.client.send(profile, {.method = "POST", .address = "https://files.example/away"})) == "302 moved");
    // The six requests above cause 1, 1, 2, 2, 1 and 1 calls, so no refused redirect reached the
    // server.
    CHECK(asked_for == 8);
}

TEST_CASE("a request can be stopped at any moment, by its token or by letting go of its answer") {
    Server at([](const Asked& asked) {
        return Reply{.body = std::string(100'000, 'a'),
                     .fault = asked.path == "/silent" ? Fault::silent : Fault::stalls};
    });
    // The first address is stopped while no answer has come, the second in the middle of a body.
    for (auto* address : {"https://files.example/silent", "https://files.example/"}) {
        std::stop_source source;
        // Declared after source, so it is joined before source goes away, in every round.
        std::jthread stopper(
            [&] { std::this_thread::sleep_for(std::chrono::milliseconds(100)), source.request_stop(); });
        auto start = Clock::now();
        CHECK(outcome(at.client.send({}, {.address = address, .stop = source.get_token()})) == "stopped");
        CHECK(Clock::now() - start < std::chrono::seconds(10));
    }
    // The stream is let go at the end of the test with most of its body unread, and that must not
    // wait for the stalled server.
    auto stream = at.client.open({}, {.address = "https://files.example/"});
    REQUIRE(stream);
    std::array<std::byte, 10> piece;
    CHECK(stream->read(piece) == 10);
}

TEST_CASE("a hundred requests at once do not wait for each other") {
    std::atomic<int> inside = 0;
    Server at([&](const Asked& asked) {
        ++inside;
        // Each handler waits until a hundred are inside, but at most about ten seconds. The count
        // never falls, so once it is reached all of them leave.
        for (int i = 0; i < 1000 && inside < 100; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
        return Reply{.body = asked.path};
    });
    std::atomic<int> good = 0;
    {
        // Leaving this block joins all the threads, so good is final when it is checked.
        std::vector<std::jthread> callers;
        for (int i = 0; i < 100; ++i)
            callers.emplace_back([&, i] {
                good += outcome(at.client.send({}, {.address = "https://files.example/" + std::to_string(i)})) ==
                        "200 /" + std::to_string(i);
            });
    }
    CHECK(good == 100);
}

TEST_CASE("the extra authority is trusted for the hosts of the table only") {
    Server at([](const Asked&) { return Reply{}; });
    // With an empty table the server is addressed directly. The authority is still set, but does
    // not count for a host outside the table.
    at.endpoints->connect.clear();
    CHECK(outcome(at.client.send({}, {.address = "https://127.0.0.1:" + std::to_string(at.server.port()) + "/"})) ==
          "no answer");

    // The longest matching entry wins: /team/game/file fits all three and gets "3".
    at.endpoints->connect = {{"a.example", "1"}, {"a.example/team/", "2"}, {"a.example/team/game/", "3"}};
    auto detour = [&](const char* address) {
        // The result is a pointer, null when no entry fits. The address is used without a check,
        // so it must be one that parses.
        auto* found = at.endpoints->detour(*Address::parse(address));
        return found ? *found : "";
    };
    CHECK(detour("https://a.example/") == "1");
    CHECK(detour("https://a.example/team/other") == "2");
    CHECK(detour("https://a.example/team/game/file") == "3");
    // A subdomain does not match its parent's entry, nor does a host name that only appears in the
    // path.
    CHECK(detour("https://b.a.example/team/") == "");
    CHECK(detour("https://b.example/a.example/") == "");
}
