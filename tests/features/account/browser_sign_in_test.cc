/*
 * Checks the browser's way back to the launcher in two parts. returned_code is given request texts
 * directly and must find the code in the expected one alone; BrowserReturn is tried over a real
 * local port, where waiting runs on a second thread while the test plays the strangers. What a
 * listener may be asked, and for how long, is limited: it ends after forty wrong requests or five
 * minutes.
 */
#include "account/browser_sign_in.h"
#include "base/clock.h"
#include "support/local_service.h"
#include <doctest/doctest.h>
#include <fmt/format.h>
#include <future>

using namespace account;
using namespace std::chrono_literals;

namespace {

const std::string code(64, 'c'), state(64, '5');
// The port must match the Host header, the state the query, and the address its iss member.
const ExpectedReturn expected{4000, state, "https://a.example/api/native"};

// The host text brings its own line end, so an empty one leaves the header out and a longer one
// can add further headers.
std::string request(std::string_view line, std::string_view host = "Host: 127.0.0.1:4000\r\n") {
    return fmt::format("{}\r\n{}Accept: */*\r\n\r\n", line, host);
}
}

TEST_CASE("only the return of this very sign-in counts") {
    const std::string query = "code=" + code + "&state=" + state + "&iss=https%3A%2F%2Fa.example%2Fapi%2Fnative",
                      path = "/tolvu/sign-in/callback";
    const std::string good = "GET " + path + "?" + query + " HTTP/1.1";
    // The first form has iss percent-encoded. The second has it plain and shows that the order of
    // the members, HTTP/1.0, the header's case and spaces around its value make no difference.
    CHECK(returned_code(request(good), expected) == code);
    CHECK(returned_code(request("GET " + path + "?iss=https://a.example/api/native&state=" + state + "&code=" + code +
                                    " HTTP/1.0",
                                "hOST:127.0.0.1:4000 \r\n"),
                        expected) == code);

    // Each of these departs from a good request in one respect, such as a doubled member, a
    // foreign state, a code in capitals or 63 characters long, or a missing Host.
    for (auto& wrong :
         {request("POST " + path + "?" + query + " HTTP/1.1"),
          request("GET " + path + "?" + query + " HTTP/2"),
          request("GET  " + path + "?" + query + " HTTP/1.1"),
          request("GET " + path + "/?" + query + " HTTP/1.1"),
          request("GET /" + path + "?" + query + " HTTP/1.1"),
          request("GET " + path + "?" + query + "#x HTTP/1.1"),
          request("GET http://127.0.0.1:4000" + path + "?" + query + " HTTP/1.1"),
          request("GET " + path + "?" + query + "&x=1 HTTP/1.1"),
          request("GET " + path + "?" + query + "&state=" + state + " HTTP/1.1"),
          request("GET " + path + "?code=" + code + "&state=" + state + " HTTP/1.1"),
          request("GET " + path + "?code=" + code + "&state=" + std::string(64, '6') +
                  "&iss=https://a.example/api/native HTTP/1.1"),
          request("GET " + path + "?code=" + code + "&state=" + state + "&iss=https://b.example/api/native HTTP/1.1"),
          request("GET " + path + "?code=" + std::string(64, 'C') + "&state=" + state +
                  "&iss=https://a.example/api/native HTTP/1.1"),
          request("GET " + path + "?code=" + code.substr(1) + "&state=" + state +
                  "&iss=https://a.example/api/native HTTP/1.1"),
          request(good, ""),
          request(good, "Host: localhost:4000\r\n"),
          request(good, "Host: 127.0.0.1:4000\r\nHost: 127.0.0.1:4000\r\n"),
          request(good, "Host 127.0.0.1:4000\r\n"),
          request(good, "Host: 127.0.0.1:4000\r\nX: \xc3\xa4\r\n"),
          request(good, "Host: 127.0.0.1:4000\r\nX: " + std::string(8192, 'x') + "\r\n"),
          request(good) + "body",
          good,
          std::string()}) {
        CAPTURE(wrong);
        CHECK_FALSE(returned_code(wrong, expected));
    }
}

TEST_CASE("the listener refuses forty strangers and then gives up") {
    auto back = BrowserReturn::open().value();
    // The wait blocks until it has a result, so it runs beside the test, which acts as the
    // browser.
    auto waiting = std::async(std::launch::async, [&] { return back.wait_for_browser_return(expected, {}); });
    // Far longer than a request may be. Every fourth stranger sends it, ten in all, and must still
    // receive the full refusal.
    const std::string many_cookies = "GET / HTTP/1.1\r\nCookie: " + std::string(100'000, 'x') + "\r\n\r\n";
    for (int i = 0; i < 40; ++i)
        CHECK(support::exchange(back.port(), i % 4 == 0 ? many_cookies : "GET / HTTP/1.1\r\n\r\n")
                  .ends_with("Connection: close\r\n\r\nInvalid Tolvu sign-in return."));
    // The forty-first gets no answer at all: the listener has given up and stays closed after the
    // error has been collected.
    CHECK(support::exchange(back.port(), "GET / HTTP/1.1\r\n\r\n") == "");
    CHECK(waiting.get().error().text == "Too many invalid browser returns. Start sign-in again.");
    CHECK(support::exchange(back.port(), "GET / HTTP/1.1\r\n\r\n") == "");
}

TEST_CASE("the listener waits for five minutes, whoever holds the line") {
    auto back = BrowserReturn::open().value();
    const auto start = steady_now();
    auto waiting = std::async(std::launch::async, [&] { return back.wait_for_browser_return(expected, {}); });
    // The blank line that ends a request is missing. The listener must not wait for it without
    // end, but answers and goes on listening.
    CHECK(support::exchange(back.port(), "GET / HTTP/1.1").starts_with("HTTP/1.1 400 Bad Request\r\n"));
    {
        ClocksAhead later(299s);
        // Waits 200 real milliseconds for an end that should not come at 299 seconds.
        const bool waits = waiting.wait_for(200ms) == std::future_status::timeout;
        CHECK((waits || steady_now() - start >= 300s));       // a busy machine may need that last second for itself
    }
    // The earlier jump is over, so this one starts afresh: 300 seconds plus the time already spent
    // pass the limit.
    ClocksAhead later(300s);
    CHECK(waiting.get().error().text == "Sign-in timed out. Start again when you’re ready.");
}
