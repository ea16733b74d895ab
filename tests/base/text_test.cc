#include "base/base64.h"
#include "base/digest.h"
#include "base/text.h"
#include "base/uuid.h"
#include <doctest/doctest.h>

TEST_CASE("text rules follow Unicode") {
    CHECK(trim("\u3000\u0085 a b\u2028\t") == "a b");
    CHECK(trim(" \xff ") == "\xff");
    CHECK(single_spaced("\u3000a\t\n b\u00a0\xff ") == "a b \xff");
    CHECK(single_spaced(" ").empty());
    CHECK(lower_case("ÀΣ ΑΣ İ") == "àς ας i̇");
    CHECK(count_characters("ü😀") == 2);
    CHECK(valid_utf8("a\xe2\x82z\xff") == "a\ufffdz\ufffd");
    CHECK_FALSE(is_valid_utf8("\xed\xa0\x80"));
    CHECK(split("a,,b,", ',') == std::vector<std::string_view>{"a", "", "b", ""});
}

TEST_CASE("the text check counts before it trims") {
    CHECK(check_text(" a\tb\n", 5) == "a\tb");
    auto refused = Error("Use text up to 48 characters, without control characters.");
    CHECK(check_text(std::string(48, 'x') + "  ", 48).error() == refused);
    for (auto text : {"a\rb", "a\u0085b", "a\x7f", "a\vb"}) CHECK(check_text(text, 48).error() == refused);
    CHECK(text_within("ü", 1, 1));
    for (auto text : {"", "ab", "\t", "\n", "\u0085"}) CHECK_FALSE(text_within(text, 1, 1));
}

TEST_CASE("identifiers") {
    CHECK(is_slug("Abc-9"));
    for (auto& text : {std::string(), std::string(36, 'a'), std::string("a_b"), std::string("ä")}) CHECK_FALSE(is_slug(text));
    auto text = "0123abcd-4567-89ab-cdef-0123456789ab";
    CHECK(is_canonical_uuid(text));
    CHECK(Uuid::parse(text)->text() == text);
    CHECK(Uuid::parse("0123ABCD-4567-89AB-CDEF-0123456789AB") == Uuid::parse(text));
    for (auto wrong : {"", "0123abcd456789abcdef0123456789ab", "0123abcd-4567-89ab-cdef-0123456789a", "0123abcd-4567-89ab-cdef-0123456789ag"})
        CHECK_FALSE(Uuid::parse(wrong));
    CHECK_FALSE(is_canonical_uuid("0123ABCD-4567-89ab-cdef-0123456789ab"));
    CHECK(Uuid::random().version() == 4);
    CHECK(Uuid::random() != Uuid::random());
}

TEST_CASE("digests and Base64") {
    CHECK(sha256_hex("abc") == "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    CHECK(sha1_hex("abc") == "a9993e364706816aba3e25717850c26c9cd0d89d");
    CHECK(crc32(bytes_of("6789"), crc32(bytes_of("12345"))) == 0xcbf43926);
    CHECK(same_secret("ab", "ab"));
    CHECK_FALSE(same_secret("ab", "abc"));

    struct { std::string_view bytes, text, url; } cases[] = {
        {"", "", ""}, {"a", "YQ==", "YQ"}, {"ab", "YWI=", "YWI"}, {"\xfb\xff\xfe", "+//+", "-__-"}, {"abcd", "YWJjZA==", "YWJjZA"}};
    for (auto& [bytes, text, url] : cases) {
        CHECK(base64(bytes) == text);
        CHECK(base64_url(bytes) == url);
        CHECK(from_base64(text) == bytes);
    }
    for (auto wrong : {"YQ", "YR==", "YQ=", "Y===", "YQ==YQ==", "Y Q=", "-__-", "===="}) CHECK_FALSE(from_base64(wrong));
}
