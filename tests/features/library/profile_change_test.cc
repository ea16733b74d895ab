/*
 * Reads JSON into a profile change or a program binding and writes it back, so one string
 * comparison shows what is accepted, how it is normalised and how a refusal is worded.
 */
#include "library/profile_change.h"
#include "json/read.h"
#include <doctest/doctest.h>

using namespace library;

namespace {

// A failed read gives "! " and the message. No JSON text starts that way, so the two outcomes
// cannot be mixed up.
template <class T> std::string again(std::string_view text) {
    auto value = json::read<T>(text);
    return value ? json::compact(*value) : "! " + value.error().text;
}

}

TEST_CASE("a change of the launch profiles is one of three") {
    const std::string id = "0c8d3b6e-1111-4222-8333-444455556666";
    // Capitals, braces, missing hyphens and a URN prefix all come back as the same lower-case id.
    // Members may stand in either order, or as an array with the action first.
    for (auto text : {R"({"action":"remove","id":"0C8D3B6E-1111-4222-8333-444455556666"})",
                      R"({"id":"{0c8d3b6e-1111-4222-8333-444455556666}","action":"remove"})",
                      R"({"action":"remove","id":"0c8d3b6e111142228333444455556666"})",
                      R"(["remove","URN:uuid:0c8d3b6e-1111-4222-8333-444455556666"])"})
        CHECK(again<ProfileChange>(text) == R"({"action":"remove","id":")" + id + "\"}");
    // A missing optional member is written as null, but `remove` needs a real id and refuses null.
    // Action names are case-sensitive.
    for (auto [text, answer] :
         {std::pair(R"({"action":"select"})", R"({"action":"select","id":null})"),
          std::pair(R"({"action":"save","name":"n","arguments":""})",
                    R"({"action":"save","id":null,"name":"n","arguments":"","workingDirectory":null})"),
          std::pair(R"({"action":"Save"})", "! unknown variant `Save`, expected one of `save`, `select`, `remove`"),
          std::pair(R"({"id":null})", "! missing field `action`"),
          std::pair(R"({"action":"remove"})", "! missing field `id`"),
          std::pair(R"({"action":"remove","id":null})", "! invalid type: null, expected a formatted UUID string"),
          std::pair(R"({"action":"select","name":""})", "! unknown field `name`, expected `id`")})
        CHECK(again<ProfileChange>(text) == answer);
}

TEST_CASE("the program that a page saw is named exactly") {
    // Asset 0 is a value and must not turn into null.
    CHECK(again<ExecutableBinding>(R"({"executable":"/a","sha256":"b","assetId":0})") ==
          R"({"executable":"/a","sha256":"b","assetId":0})");
    CHECK(again<ExecutableBinding>(R"(["/a","b",null])") == R"({"executable":"/a","sha256":"b","assetId":null})");
    // Checks only that these are refused, leaving the wording free to change.
    for (auto text :
         {R"({"executable":"/a","sha256":"b","assetId":-1})", R"({"executable":"/a","sha256":"b","assetId":1.5})",
          R"({"executable":"/a","sha256":"b","more":0})", R"({"executable":"/a"})"})
        CHECK(again<ExecutableBinding>(text).starts_with("! "));
}
