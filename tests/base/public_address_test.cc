#include "base/public_address.h"
#include <doctest/doctest.h>

TEST_CASE("hosts of this machine and of inner networks are blocked") {
    for (auto host : {"", ".", "localhost", "LOCALHOST.", "a.localhost", "printer.local", "printer.local.",
                      "x.internal", "10.1.2.3", "172.16.0.1", "172.31.255.255", "192.168.1.1", "169.254.0.1",
                      "127.0.0.1", "0.0.0.0", "255.255.255.255", "[::1]", "[::]", "[fd00::1]", "[fe80::1]"}) {
        INFO(host);
        CHECK(is_blocked_host(host));
    }
    for (auto host : {"example.org", "example.org.", "local", "internal.example", "172.32.0.1", "8.8.8.8",
                      "[2001:db8::1]", "127.1"}) {
        INFO(host);
        CHECK_FALSE(is_blocked_host(host));
    }
}

TEST_CASE("public addresses are HTTPS to a domain") {
    for (auto text : {"https://example.org", "https://example.org:8443/a?b#c"})
        CHECK(is_public_https_address(*Address::parse(text)));
    for (auto text : {"http://example.org", "https://user@example.org", "https://:secret@example.org",
                      "https://example", "https://8.8.8.8", "https://a.local"})
        CHECK_FALSE(is_public_https_address(*Address::parse(text)));
}

TEST_CASE("the source of a medium is a plain link") {
    const std::string longest = "https://example.org/" + std::string(1480, 'a');
    for (auto& text : {std::string("https://example.org/clip?id=1"), std::string("https://example.org:443/"), longest})
        CHECK(is_media_source_url(text));
    for (auto& text :
         {std::string("https://user@example.org/"), std::string("https://example.org:8443/"),
          std::string("https://example.org/#part"), std::string("https://127.0.0.1/"), std::string("https://0x7f.1/"),
          std::string("https://example/"), std::string("http://example.org/"), std::string("https://example.org/a b"),
          std::string("https://example.org/\n"),
          std::string("https://example.org/\u0085v"), std::string("https://example.org/\u00a0v"),
          std::string("clip"), longest + "a"}) {
        INFO(text);
        CHECK_FALSE(is_media_source_url(text));
    }
}
