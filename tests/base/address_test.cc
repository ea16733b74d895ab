#include "base/address.h"
#include <doctest/doctest.h>

namespace {
std::string read(std::string_view text, std::string_view base = "") {
    auto from = Address::parse(base);
    auto address = Address::parse(text, from ? &*from : nullptr);
    return address ? address->text() : "no address";
}
}

TEST_CASE("addresses read as browsers read them") {
    struct { std::string_view text, reads; } cases[] = {
        {"https://example.org", "https://example.org/"},
        {" \n HTTPS:\\\\user:pa:ss@EXAMPLE.org:443\\a\\.\\b\\..\\c d?it's#x y \t", "https://user:pa%3Ass@example.org/a/c%20d?it%27s#x%20y"},
        {"http:example.org:80/%2e%2E/a%2eb/%2e", "http://example.org/a%2eb/"},
        {"https://////a.b///c", "https://a.b///c"},
        {"https://faß.Ünï.example/", "https://xn--fa-hia.xn--n-nga1b.example/"},
        {"https://ex%61mple.org", "https://example.org/"},
        {"http://0x7f.1", "http://127.0.0.1/"},
        {"http://2130706433./", "http://127.0.0.1/"},
        {"http://0177.0.0.0x1:8080", "http://127.0.0.1:8080/"},
        {"http://１.2.3.4", "http://1.2.3.4/"},
        {"http://256.1.1.1", "no address"},
        {"http://1.2.3.4.5", "no address"},
        {"http://a.0x1g", "http://a.0x1g/"},
        {"http://[1:0:0:2::3]:81/", "http://[1:0:0:2::3]:81/"},
        {"http://[0:0:1:0:0:0::ffff]/", "http://[0:0:1::ffff]/"},
        {"http://[::127.0.0.1]", "http://[::7f00:1]/"},
        {"http://[::1.2.3]", "no address"},
        {"http://[1::2::3]", "no address"},
        {"http://[1:2:3:4:5:6:7:8:9]", "no address"},
        {"http://[::1", "no address"},
        {"http://[::1]a", "no address"},
        {"https://", "no address"},
        {"https://user@/a", "no address"},
        {"https://:80/", "no address"},
        {"https://a:65536/", "no address"},
        {"https://a:8x/", "no address"},
        {"https://a b/", "no address"},
        {"https://a%20b/", "no address"},
        {"https://a%00/", "no address"},
        {"https://xn--a/", "no address"},
        {"https://a@b@c/", "https://a%40b@c/"},
        {"example.org", "no address"},
        {"", "no address"},
        {"steam://run/12//x", "steam://run/12//x"},
        {"mailto:Some One@example.org?subject=a b", "mailto:Some One@example.org?subject=a%20b"},
        {"odd:/.//a", "odd:/.//a"},
        {"odd://", "odd://"},
        {"odd://H%c3/a\\b", "odd://H%c3/a\\b"},
        {"odd://a<b", "no address"},
        {"file:c:\\games\\..\\..\\x", "file:///c:/x"},
        {"file://localhost/C|/a", "file:///C:/a"},
        {"file://server/share", "file://server/share"},
        {"file:", "file:///"},
        {"file:///1:/..", "file:///"},
    };
    for (auto& [text, reads] : cases) {
        CAPTURE(text);
        CHECK(read(text) == reads);
        if (reads != "no address") CHECK(read(reads) == reads);
    }
}

TEST_CASE("an address can continue another") {
    struct { std::string_view base, text, reads; } cases[] = {
        {"https://a.org/b/c?d#e", "", "https://a.org/b/c?d"},
        {"https://a.org/b/c?d#e", "#f", "https://a.org/b/c?d#f"},
        {"https://a.org/b/c?d#e", "?f", "https://a.org/b/c?f"},
        {"https://a.org/b/c?d#e", "f", "https://a.org/b/f"},
        {"https://a.org/b/c?d#e", "../../../f/", "https://a.org/f/"},
        {"https://u:p@a.org:81/b/c", "/f", "https://u:p@a.org:81/f"},
        {"https://a.org/b/c", "//f", "https://f/"},
        {"https://a.org/b/c", "\\\\f\\g", "https://f/g"},
        {"https://a.org/b/c", "https:f", "https://a.org/b/f"},
        {"https://a.org/b/c", "http:f", "http://f/"},
        {"odd://a/b", "..//c", "odd://a//c"},
        {"odd:a", "b", "no address"},
        {"odd:a", "#b", "odd:a#b"},
        {"file:///C:/a/b", "/d", "file:///C:/d"},
        {"file:///C:/a/b", "D:/d", "d:/d"},
        {"file:///C:/a/b", "D|/d", "file:///D:/d"},
        {"file:///C:/a", "../..", "file:///C:/"},
        {"file://h/a", "//i/b", "file://i/b"},
    };
    for (auto& [base, text, reads] : cases) {
        CAPTURE(text);
        CHECK(read(text, base) == reads);
    }
}

TEST_CASE("the parts of an address") {
    auto address = *Address::parse("https://user:word@Example.org:8443/a?b=c#d");
    CHECK(address.origin() == "https://example.org:8443");
    CHECK(address.host_kind == Address::Host::domain);
    CHECK(address.query == "b=c");
    CHECK(Address::parse("http://1.2")->host_kind == Address::Host::ipv4);
    CHECK(Address::parse("data:a")->origin() == "null");
}

TEST_CASE("forms and components") {
    CHECK(encode_component("a b&c=ü'!/+%") == "a%20b%26c%3D%C3%BC'!%2F%2B%25");
    std::vector<std::pair<std::string, std::string>> fields = {{"a b", "c+d&e"}, {"ü", ""}, {"*-._~", "="}};
    CHECK(encode_form(fields) == "a+b=c%2Bd%26e&%C3%BC=&*-._%7E=%3D");
    CHECK(decode_form(encode_form(fields)) == fields);
    CHECK(decode_form("&a&b=%zz%4&=c").size() == 3);
    CHECK(percent_decode("%41%4") == "A%4");
}
