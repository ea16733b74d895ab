/*
 * Covers the two ways a library target comes in. A deep link goes through parse_deep_link, which
 * gives a checked target or nothing. A target from another window is JSON and passes two steps:
 * json::read settles its shape, types and member names, then validate_library_target judges the
 * values by the rules of the page. The tests keep these steps apart, so a target may be read well
 * and still be invalid.
 */
#include "community/library_target.h"
#include "json/read.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace community;

namespace {
const std::string id = "0b7c1f4e-8a51-4d0e-9c3b-2f6a7d8e9a10", other = "6f1d2c3b-4a59-4e87-8b7a-1c2d3e4f5a6b";
}

TEST_CASE("a deep link names a place in the library, or nothing") {
    const std::string tag(64, 'a');
    // Path and expected target as JSON, with "null" for a refused link. Numbers must be written
    // plainly and fit: 007 and 0 are refused, and 4294967303 is 2^32 + 7, which would pass as
    // edition 7 if it were cut to 32 bits. In the same way 296 is 256 + 40 and would pass as
    // revision 40 in 8 bits. Extra parts, a query or an unknown game refuse the link as well.
    const std::pair<std::string, std::string> cases[] = {
        {"library/", R"({"screen":"section","value":"library"})"},
        {"library/favourites", R"({"screen":"section","value":"favorites"})"},
        {"library/favorites", "null"},
        {"library/play-next/", "null"},
        {"library/add-game/", R"({"screen":"section","value":"add-game"})"},
        {"Library", "null"},
        {"library/collection/my-games/" + tag, R"({"screen":"library-collection","value":{"id":"my-games","ownerTag":")" + tag + "\"}}"},
        {"library/collection/my-games", "null"},
        {"people/", "null"},
        {"people/abc", "null"},
        {"people/abcd", R"({"screen":"people","value":"abcd"})"},
        {"people/abcd-", "null"},
        {"catalogue-creator/0", "null"},
        {"catalogue-creator/42", R"({"screen":"catalogue-creator","value":"42"})"},
        {"catalogue-creator/123456789012345678901", "null"},
        {"inbox/", "null"},
        {"inbox/GROUPS", "null"},
        {"inbox/testlab-decisions", R"({"screen":"inbox","value":"testlab-decisions"})"},
        {"discussion/" + id, R"({"screen":"discussion","value":{"threadId":")" + id + R"(","postId":null}})"},
        {"discussion/" + id + "/" + other + "/x", "null"},
        {"guides/" + id + "/7", R"({"screen":"guide-edition","value":{"id":")" + id + R"(","edition":7}})"},
        {"guides/" + id + "/007", "null"},
        {"guides/" + id + "/0", "null"},
        {"guides/" + id + "/", "null"},
        {"guides/" + id + "/4294967303", "null"},
        {"groups/" + id, R"({"screen":"community-group","value":{"groupId":")" + id + R"(","section":"overview","itemId":""}})"},
        {"groups/" + id + "/posts/" + other, R"({"screen":"community-group","value":{"groupId":")" + id + R"(","section":"posts","itemId":")" + other + "\"}}"},
        {"groups/" + id + "/posts/", "null"},
        {"groups/" + id + "/" + other, "null"},
        {"playtest/openttd/" + id, R"({"screen":"playtest-invitation","value":{"gameId":"openttd","invitationId":")" + id + "\"}}"},
        {"playtest-round/no-such-game/" + id, "null"},
        {"preview/" + id, R"({"screen":"private-preview","value":")" + id + "\"}"},
        {"preview/00000000-0000-0000-0000-000000000000", "null"},
        {"workshop-collection/" + id + "/40", R"({"screen":"workshop-collection","value":{"id":")" + id + R"(","revision":40}})"},
        {"workshop-collection/" + id + "/41", "null"},
        {"workshop-collection/" + id + "/296", "null"},
        {"game/openttd", R"({"screen":"game","value":"openttd"})"},
        {"game-rtx/openttd", R"({"screen":"game-rtx","value":"openttd"})"},
        {"game/openttd?x=1", "null"},
        {"game/no-such-game", "null"},
    };
    for (auto& [path, target] : cases) {
        CAPTURE(path);
        CHECK(json::compact(parse_deep_link("tolvu-rarozuv://" + path)) == target);
    }
    // The scheme is required and compared with its case.
    CHECK_FALSE(parse_deep_link("TOLVU-RAROZUV://library"));
    CHECK_FALSE(parse_deep_link("library"));
}

TEST_CASE("a target from another window is checked by the rules of its page") {
    // The flag is the result of validation, not of reading. A target may be an object in any order
    // or an array of screen and value. The rules differ from those for links: an empty people
    // value is allowed here, and a guides value need not be a known game. A search needs something
    // to search for, and a version counts only together with a project.
    const std::pair<std::string, bool> cases[] = {
        {R"({"value":"mods","screen":"section"})", true},
        {R"(["people",""])", true},
        {R"(["people","Abcd"])", false},
        {R"(["creator","abc"])", true},
        {R"(["guides","no-such-game"])", true},
        {R"(["community-group",{"groupId":")" + id + R"(","section":"overview","itemId":")" + id + "\"}]", false},
        {R"(["marketplace-search",{}])", false},
        {R"(["marketplace-search",{"q":" x"}])", false},
        {R"(["marketplace-search",{"version":"1.0"}])", false},
        {R"(["marketplace-search",{"version":"1.0","project":"openttd"}])", true},
        {R"(["marketplace-search",{"platform":"linux"}])", false},
        {R"(["marketplace-search",{"colour":"red"}])", false},
    };
    for (auto& [text, valid] : cases) {
        CAPTURE(text);
        auto target = json::read<LibraryTarget>(text);
        // All of these have to be read without error, even the invalid ones; otherwise the check
        // below would say nothing about validation.
        REQUIRE(target);
        CHECK(validate_library_target(*target).has_value() == valid);
    }
    // A member too many is already refused on reading.
    CHECK_FALSE(json::read<LibraryTarget>(R"({"screen":"game","value":"x","extra":1})"));
}

TEST_CASE("what a target carries is read strictly, wherever it stands") {
    // The carried value may also be an object or an array in the order of its members, and screen
    // may come after it. 255 and 4294967295 are the largest numbers that 8 and 32 bits hold.
    for (auto* text : {R"({"value":{"threadId":"t"},"screen":"discussion"})", R"(["discussion",["t",null]])",
                       R"(["workshop-collection",["c",255]])", R"(["guide-edition",{"id":"g","edition":4294967295}])"})
        CHECK_MESSAGE(json::read<LibraryTarget>(text), text);
    // Just outside those rules: 256 and -1 do not fit, 1.0 is not an integer, and a section in the
    // wrong case, an unknown or repeated member and null for a text are refused too.
    for (auto* text : {R"(["workshop-collection",["c",256]])", R"(["workshop-collection",{"id":"c","revision":1.0}])",
                       R"(["community-group",{"groupId":"g","section":"Posts","itemId":"i"}])",
                       R"(["workshop-pack",{"spaceId":"s","listingId":"l","more":1}])",
                       R"(["workshop-pack",{"spaceId":"s","spaceId":"s","listingId":"l"}])",
                       R"(["guide-edition",{"id":"g","edition":-1}])", R"(["playtest-round",{"gameId":null,"campaignId":"c"}])"})
        CHECK_MESSAGE(!json::read<LibraryTarget>(text), text);
    // An array that is too short is an error that names the expected struct and its number of
    // elements.
    CHECK(json::read<LibraryTarget>(R"(["playtest-round",["g"]])").error().text.ends_with("struct PlaytestRoundTarget with 2 elements"));
}
