/*
 * Checks how the preference records are read from JSON and written back. Nearly every check goes
 * through again, which reads a text as type T and returns either the compact text of the result or
 * "! " and the reader's message, so one string comparison covers defaults, member order and
 * refusals. The string defaults is the shared reference for a document in which nothing is set.
 */
#include "json/read.h"
#include "preferences/records.h"
#include <doctest/doctest.h>

using namespace preferences;

namespace {

// The text as it would be written again, or the reader's explanation.
template <class T> std::string again(std::string_view text) {
    auto value = json::read<T>(text);
    return value ? json::compact(*value) : "! " + value.error().text;
}

// Member order matters here, since the comparison is by text. The member discoveryAccounts is
// absent, because it is not written while it is empty.
const std::string defaults =
    R"({"version":1,"games":{},"collections":[],"activity":{},)"
    R"("settings":{"homeShelves":["recent","pinned","featured"],"offline":true,"view":"grid","sort":"title",)"
    R"("density":"comfortable",)"
    R"("pauseDownloadsWhilePlaying":true,"checkUpdatesOnStart":false,"closeToTray":true,)"
    R"("downloadLimitKib":0,"downloadSchedule":false,)"
    R"("downloadStart":0,"downloadEnd":360},"wishlistOrder":[],"discovery":{)"
    R"("includeDevelopment":true,"useLibraryInterests":true,"matches":{},)"
    R"("managedOnly":false,"platform":"","systems":[],"genres":[],"excludedGenres":[],"excludedTags":[],)"
    R"("tagExcludedProjects":[],"queue":[],)"
    R"("cursor":0,"visited":[],"batch":0,"startedAt":0}})";
}

TEST_CASE("an empty document holds the defaults, and unknown members are dropped") {
    CHECK(again<StoredPreferences>("{}") == defaults);
    // The version inside the member with the empty name must not reach the document's own version,
    // which stays 1.
    CHECK(again<StoredPreferences>(R"({"extra":{"a":[null]},"":{"version":3},"settings":{"other":1}})") == defaults);
    // PreferencesDocument does not know discoveryAccounts, so even a number there is dropped like
    // an unknown member. StoredPreferences does read it and refuses a wrong type.
    CHECK(again<PreferencesDocument>(R"({"discoveryAccounts":5})") == defaults);
    CHECK(again<PreferencesDocument>("[1]") == defaults);
}

TEST_CASE("the discovery of accounts stands beside the document's members") {
    // Cuts the default discovery record out of defaults: from its opening brace to the end, less
    // one character, which is the closing brace of the whole document.
    const std::string key(32, 'a'), discovery = defaults.substr(defaults.find(R"({"includeDev)"),
                                                                defaults.size() - defaults.find(R"({"includeDev)") - 1);
    // The empty record under the key is filled with the same defaults as the document's own
    // discovery. The expected text drops the last brace of defaults, appends the new member and
    // closes both objects again.
    CHECK(again<StoredPreferences>(R"({"discoveryAccounts":{")" + key + R"(":{}},"version":1})") ==
          defaults.substr(0, defaults.size() - 1) + R"(,"discoveryAccounts":{")" + key + R"(":)" + discovery + "}}");
    // PreferencesDocument accepted this same array above, but StoredPreferences insists on an
    // object.
    CHECK(again<StoredPreferences>("[1]") == "! invalid type: sequence, expected struct StoredPreferences");
    CHECK(again<StoredPreferences>(R"({"discoveryAccounts":null})").starts_with("! "));
}

TEST_CASE("a repeated member is refused in a record and counts last in a map") {
    CHECK(again<StoredPreferences>(R"({"games":{},"games":{}})") == "! duplicate field `games`");
    // In the map the later value 2 replaces 1 without an error, unlike the repeated struct member
    // above.
    CHECK(again<GamePreferences>(R"({"achievements":{"a":1,"a":2}})").contains(R"("achievements":{"a":2})"));
}

TEST_CASE("members without a value are null or left out, as their readers expect") {
    const std::string game =
        R"({"achievements":{},"favorite":false,"wishlist":false,"librarySaved":false,"wishlistAddedAt":0,"hidden":false,)"
        R"("ignored":false,"followed":false,"collections":[],"notes":"","backlog":"","cover":null,)"
        R"("pinned":false,"tags":[],"seenRelease":""})";
    CHECK(again<GamePreferences>("{}") == game);
    // An artwork of null counts as absent and is left out again, whereas a missing cover is
    // written as null.
    CHECK(again<GamePreferences>(R"({"artwork":null,"cover":null})") == game);
    CHECK(again<GamePreferences>(R"({"artwork":{"title":"T"}})")
              .contains(R"("artwork":{"hero":null,"background":null,"logo":null,"title":"T"},)"));
    // The session id is read in upper case and written in lower case. When it is missing the
    // member disappears, while a missing exitCode is written as null.
    CHECK(
        again<PlaySession>(R"({"exitCode":-1,"playSessionId":"0C8D3B6E-1111-4222-8333-444455556666"})") ==
        R"({"startedAt":0,"endedAt":0,"seconds":0,"exitCode":-1,)"
        R"("playSessionId":"0c8d3b6e-1111-4222-8333-444455556666"})");
    CHECK(again<PlaySession>("{}") == R"({"startedAt":0,"endedAt":0,"seconds":0,"exitCode":null})");
    CHECK(again<Collection>(R"({"id":"a","name":"b","color":"c"})") ==
          R"({"id":"a","name":"b","color":"c","rules":null})");
}

TEST_CASE("values of another type or out of range are refused") {
    // Several numbers are one past their range: 4294967296 is 2^32, 65536 is 2^16 and 2147483648
    // is 2^31. Null does not stand for a default in settings or sessions.
    for (auto text : {R"({"settings":null})", R"({"version":4294967296})", R"({"version":-1})",
                      R"({"settings":{"downloadStart":65536}})", R"({"settings":{"offline":"true"}})",
                      R"({"activity":{"a":{"sessions":null}}})", R"({"activity":{"a":{"totalSeconds":-1}}})",
                      R"({"activity":{"a":{"sessions":[{"exitCode":2147483648}]}}})",
                      R"({"activity":{"a":{"sessions":[{"playSessionId":"x"}]}}})",
                      R"({"discovery":{"matches":{"a":{"genre":true}}}})", R"({"discovery":{"batch":4294967296}})"}) {
        INFO(text);
        CHECK(again<StoredPreferences>(text).starts_with("! "));
    }
    // The portable types are stricter than the stored ones: a missing member is an error here, and
    // so is an unknown one.
    CHECK(again<Layout>(R"({"view":"","sort":"","density":"","homeShelves":[]})") == "! missing field `collections`");
    CHECK(again<PortableCollection>(R"({"id":"","name":"","color":"","games":[],"more":1})") ==
          "! unknown field `more`, expected one of `id`, `name`, `color`, `rules`, `games`");
    // The projects behave as a sorted set, so the second b vanishes.
    CHECK(again<Discovery>(R"({"tagExcludedProjects":["b","a","b"]})").contains(R"("tagExcludedProjects":["a","b"])"));
}
