/*
 * Feeds hand-made save bytes to the BSON and MessagePack readers and compares what comes back with
 * an expected text. Both test cases give a reader and a table of rows to the same checking
 * function, which turns a tree into compact JSON and an error into its message. Most rows break
 * one rule only, or sit right at a limit, so the message shows which rule was met first.
 */
#include "json/read.h"
#include "save_formats/bson.h"
#include "save_formats/message_pack.h"
#include "support/saves.h"
#include <doctest/doctest.h>

using namespace saves_made_up;

namespace {

struct Case { std::string save, result; };

// The "! " before an error keeps it apart from results, as no JSON text begins so. The captured
// index names the row that failed.
void check(Result<json::Value> (*read)(std::string_view), const std::vector<Case>& cases) {
    for (std::size_t i = 0; i < cases.size(); ++i) {
        CAPTURE(i);
        const auto tree = read(cases[i].save);
        CHECK((tree ? json::compact(*tree) : "! " + tree.error().text) == cases[i].result);
    }
}

// So many documents, one inside the other.
std::string nested(int levels, std::string inner = {}) {
    // The innermost document counts as the first level: 33 levels are this one and 32 around it.
    std::string document = bson(inner);
    while (--levels > 0) document = bson(bson_element(3, "x", document));
    return document;
}

const std::string too_complex = "! Save structure exceeds the supported complexity.";
const std::string ends = "! The save ends before its data is complete.";

}

TEST_CASE("BSON: accepted values, and the first thing that is wrong") {
    // "{}" wrapped 32 times, which is the JSON for 33 documents.
    std::string nested_text = "{}";
    for (int i = 1; i < 33; ++i) nested_text = R"({"x":)" + nested_text + "}";
    const auto one = [](char type, std::string value) { return bson(bson_element(type, "a", value)); };
    // Two null fields without a document around them, so that a row can make them an object or an
    // array.
    const auto two = [](std::string first, std::string second) {
        return bson_element(0x0A, first, "") + bson_element(0x0A, second, "");
    };
    // The length 3 counts the closing zero. The string needs its explicit size, or it would end
    // before that zero.
    const std::string yes(1, '\1'), text = le32(3) + std::string("hi\0", 3);
    // The expected keys are in alphabetical order, whatever their order in the save. A string's
    // length includes its closing zero, so 1'048'578 announces a text one byte longer than 1 MiB.
    // Of the last three rows, 33 empty documents pass, but a null inside the innermost is already
    // too deep, as is a 34th document.
    check(save_formats::read_bson_save, {
        {bson(""), "{}"},
        {bson(bson_element(1, "real", little<std::uint64_t>(0x3FF8'0000'0000'0000)) + bson_element(2, "text", text) +
              bson_element(4, "list", bson(bson_element(8, "0", yes) + bson_element(0x0A, "1", ""))) +
              bson_element(0x10, "low", le32(0xFFFF'FFFF)) + bson_element(0x12, "long", little<std::uint64_t>(5))),
         R"({"list":[true,null],"long":5,"low":-1,"real":1.5,"text":"hi"})"},
        {"", ends},
        {le32(4), "! Invalid BSON save length."},
        {le32(33'554'433), "! Invalid BSON save length."},
        {le32(6) + '\0', "! Truncated BSON save."},
        {bson("") + "x", "! Trailing BSON save bytes."},
        {le32(5) + "x", "! Invalid BSON document terminator."},
        {one(1, little<std::uint64_t>(0x7FF8'0000'0000'0000)), "! Non-finite BSON number."},
        {one(2, le32(1) + '\0'), R"({"a":""})"},
        {one(2, le32(0) + '\0'), "! Invalid BSON string."},
        {one(2, le32(2) + "hi"), "! Unterminated BSON string."},
        {one(2, le32(1'048'578)), "! Save string exceeds its limit."},
        {one(8, "\2"), "! Invalid BSON boolean."},
        {one(9, ""), "! Unsupported BSON save field type."},
        {one(0x12, "1234567"), "! BSON value crosses its document boundary."},
        {bson(bson_element(9, std::string(1025, 'k'), "")), "! Unterminated save string."},
        {bson(two("a", "a")), "! Duplicate BSON save key."},
        {one(4, bson(two("1", "0"))), "! Invalid BSON array order."},
        {one(4, bson(two("0", "01"))), "! Invalid BSON array order."},
        {nested(33), nested_text},
        {nested(33, bson_element(0x0A, "x", "")), too_complex},
        {nested(34), too_complex}});
}

TEST_CASE("MessagePack: accepted values, and the first thing that is wrong") {
    // A list of five lists with 20'000 nulls each. No list is too long by itself, as 20'001 is the
    // first refused length, but the 100'000 nulls and six lists together are too many.
    const std::string hundred_thousand = "\x95" + [] {
        std::string lists;
        for (int i = 0; i < 5; ++i) lists += "\xDC\x4E\x20" + std::string(20'000, '\xC0');
        return lists;
    }();
    // Literals are split after "\xA1" because the hex escape would swallow the letter "a", and
    // zero bytes come from sized strings because a plain literal would end there. The bare header
    // for 20'000 elements passes the size check and fails only for want of data. A null within 32
    // lists is accepted, within 33 it is not.
    check(save_formats::read_msgpack_save, {
        {"\xC0", "null"},
        {"\x9B\xC2\xC3\x7F\xFF\xD0\xFF\xD0\x05\xD1\xFF\xFE\xCD\x01\x02"
         "\xCA\x3F\xC0" + std::string(2, '\0') + "\xD9\x02hi\xA1!",
         R"([false,true,127,-1,-1,5,-2,258,1.5,"hi","!"])"},
        {"\xCF" + std::string(8, '\xFF'), "18446744073709551615"},
        {"\xD3" + std::string(8, '\xFF'), "-1"},
        {"\xDE" + std::string("\0\1", 2) + "\xA1" "a\x80", R"({"a":{}})"},
        {"\xCA\x7F\xC0" + std::string(2, '\0'), "! Non-finite save number."},
        {"\xC4", "! Unsupported MessagePack save value."},
        {"\x81\x01", "! Save map keys must be strings."},
        {"\x82\xA1" "a\x01\xA1" "a", "! Duplicate save map key."},
        {"\xDC\x4E\x21", "! Save array is too large."},
        {"\xDE\x4E\x21", "! Save map is too large."},
        {"\xDC\x4E\x20", ends},
        {"\xD9\x01\xFF", "! Unsupported save text encoding."},
        {"\xDB" + std::string(4, '\xFF'), "! Save string exceeds its limit."},
        {std::string(32, '\x91') + "\xC0", std::string(32, '[') + "null" + std::string(32, ']')},
        {std::string(33, '\x91') + "\xC0", too_complex},
        {hundred_thousand, too_complex}});
}
