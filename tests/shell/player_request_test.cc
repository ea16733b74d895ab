/*
 * Tests how the head of a player's HTTP request is read into a key, a media address and a starting
 * byte. One helper builds the request and puts the outcome into a single text, or "nothing" for a
 * refusal.
 */
#include "shell/player_request.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using shell::read_player_request;

TEST_CASE("the player asks for a file of the media schemes, whole or from some byte on") {
    const auto ask = [](std::string_view headers,
                        std::string_view line = "GET /k3y/raradu-media/ab HTTP/1.1") {
        // Each header brings its own line end, so the last one here makes the empty line that
        // closes the head. 4000 is the port that Host must name.
        const auto asked = read_player_request(fmt::format("{}\r\n{}\r\n", line, headers), 4000);
        if (!asked) return std::string("nothing");
        // A missing start is not the same as byte 0, so it gets its own word.
        const std::string from = asked->from ? std::to_string(*asked->from) : "whole";
        return fmt::format("{} {} {}", asked->key, asked->address, from);
    };
    const std::string host = "Host: 127.0.0.1:4000\r\n";
    CHECK(ask(host) == "k3y raradu-media://localhost/ab whole");
    // Header names count in any case, and a known origin is accepted.
    CHECK(ask(host + "Origin: app://launcher\r\nRANGE: bytes=70-\r\n") == "k3y raradu-media://localhost/ab 70");
    CHECK(ask(host, "GET /k3y/raradu-private/a/b%2Fc?d HTTP/1.0") == "k3y raradu-private://localhost/a/b%2Fc?d whole");

    for (auto* headers : {"", "Host: localhost:4000\r\n", "Host: 127.0.0.1:4001\r\n", "Host: 127.0.0.1\r\n",
                          "Host: 127.0.0.1:4000\r\nHost: 127.0.0.1:4000\r\n"})
        CHECK(ask(headers) == "nothing");
    // Only "from this byte on" is understood. The twenty nines do not fit into 64 bits, and a
    // header given twice is refused even if both say the same.
    for (auto* header : {"Origin: http://127.0.0.1:4000", "Origin: null", "Origin:", "Range: bytes=-5",
                         "Range: bytes=1-2", "Range: bytes=-", "Range: bytes=1-,5-",
                         "Range: bytes=99999999999999999999-",
                         "Range: bytes=0-\r\nRange: bytes=0-", "Origin: app://launcher\r\nOrigin: app://launcher"})
        CHECK(ask(host + header + "\r\n") == "nothing");
    for (auto* line : {"HEAD /k3y/raradu-media/ab HTTP/1.1", "POST /k3y/raradu-media/ab HTTP/1.1", "GET / HTTP/1.1",
                       "GET /k3y HTTP/1.1", "GET /k3y/app/index.html HTTP/1.1", "GET /k3y/raradu-media HTTP/1.1",
                       "GET //k3y/raradu-media/ab HTTP/1.1", "GET http://127.0.0.1:4000/k3y/raradu-media/ab HTTP/1.1"})
        CHECK(ask(host, line) == "nothing");
}
