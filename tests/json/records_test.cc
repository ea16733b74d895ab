/*
 * Reads JSON texts into the sample records and writes them again, comparing the outcome with an
 * expected text. Most cases are rows of a table: through turns a text into its rewritten form or
 * its refusal, and check compares that with the row. The tables cover defaults, number ranges,
 * enumerations, tagged choices and the limits of the reader. The last case starts from values in
 * memory instead and checks indented, free and failing output.
 */
#include "support/sample_records.h"
#include <doctest/doctest.h>

using namespace samples;

namespace {

// What a text reads as, written again; or the refusal.
template <class T> std::string through(std::string_view text) {
    // The exclamation mark keeps a refusal apart from a result, as no JSON text begins with one.
    auto read = json::read<T>(text);
    return read ? json::compact(*read) : "! " + read.error().text;
}

// A plain function pointer lets one table mix rows for different record types, since each instance
// of through has the same signature.
struct Case { std::string (*through)(std::string_view); std::string_view text, result; };
constexpr std::string_view same = "same";

void check(std::initializer_list<Case> cases) {
    for (auto& [through, text, result] : cases) {
        CAPTURE(text);
        // The bare word same is neither JSON nor a refusal, so it cannot be mistaken for a result
        // that a row really expects.
        CHECK(through(text) == (result == same ? text : result));
    }
}

std::string nested(int levels, std::string inner) { return std::string(levels, '[') + inner + std::string(levels, ']'); }

}

// A default stands in only for an absent key: null for offline is refused, and so is a second
// view. Settings passes over a key it does not know, even a repeated one, while RecoveryPick
// refuses it. A record may also come as an array in field order, so [["a"],true] fills homeShelves
// and offline and leaves three defaults. RetryState has no default for attempts when read by
// itself, yet a job without retry gets one with zeros.
TEST_CASE("records: defaults, missing and repeated keys, wrong types") {
    // This is also the written form of an untouched record: fields come out in the record's own
    // order, whatever the order in the text.
    constexpr auto defaults = R"({"homeShelves":["recent","pinned","featured"],"offline":true,"view":"grid","downloadLimitKib":0,"downloadEnd":360})";
    // The numbers sit at the edges of their types: 4294967296 is one past u32, 256 one past u8 and
    // 2147483648 one past i32, while -2147483648 and 18446744073709551615 still fit. 1.0 is
    // refused although it is whole, because it is spelled as a floating point number. An absent
    // exitCode is written as null, an absent playSessionId not at all. UUID keys given in capitals
    // come out in lower case, and the map is written in sorted order.
    check({
        {through<Settings>, "{}", defaults},
        {through<Settings>, R"({"x":[1,{}],"x":2})", defaults},
        {through<Settings>, R"({"offline":false,"homeShelves":[]})",
         R"({"homeShelves":[],"offline":false,"view":"grid","downloadLimitKib":0,"downloadEnd":360})"},
        {through<Settings>, R"([["a"],true])",
         R"({"homeShelves":["a"],"offline":true,"view":"grid","downloadLimitKib":0,"downloadEnd":360})"},
        {through<Settings>, R"({"offline":null})", "! invalid type: null, expected a boolean"},
        {through<Settings>, R"({"downloadLimitKib":4294967296})", "! invalid value: integer `4294967296`, expected u32"},
        {through<Settings>, R"({"downloadLimitKib":-1})", "! invalid value: integer `-1`, expected u32"},
        {through<Settings>, R"({"downloadLimitKib":1.0})", "! invalid type: floating point `1.0`, expected u32"},
        {through<Settings>, R"({"downloadLimitKib":"1"})", "! invalid type: string \"1\", expected u32"},
        {through<Settings>, R"({"view":5})", "! invalid type: integer `5`, expected a string"},
        {through<Settings>, R"({"view":"a","view":"a"})", "! duplicate field `view`"},
        {through<Settings>, R"("x")", "! invalid type: string \"x\", expected struct Settings"},

        {through<PlaySession>, "{}", R"({"startedAt":0,"exitCode":null})"},
        {through<PlaySession>, R"({"startedAt":18446744073709551615,"exitCode":-2147483648,"playSessionId":"0123abcd-0123-4567-89ab-0123456789ab"})", same},
        {through<PlaySession>, R"({"exitCode":2147483648})", "! invalid value: integer `2147483648`, expected i32"},
        {through<PlaySession>, R"({"playSessionId":5})", "! invalid type: integer `5`, expected a formatted UUID string"},

        {through<RetryState>, R"({"attempts":256,"nextAt":0})", "! invalid value: integer `256`, expected u8"},
        {through<RetryState>, R"({"nextAt":0})", "! missing field `attempts`"},
        {through<RetryState>, "[1]", "! invalid length 1, expected struct RetryState with 2 elements"},
        {through<RetryState>, "[1,2,3]", "! trailing characters"},
        {through<Downloads>, R"({"version":1,"jobs":[{"id":"a"}]})", R"({"version":1,"jobs":[{"id":"a","retry":{"attempts":0,"nextAt":0}}]})"},
        {through<Downloads>, R"({"version":1,"jobs":[{"id":"a","reused":1,"retry":[2,3],"adoptionSource":"/games/ü"}],)"
                             R"("remote_receipts":{"ffffffff-0123-4567-89ab-0123456789ab":2,"0123ABCD-0123-4567-89ab-0123456789ab":1},)"
                             R"("remote_outcomes":{"0123abcd-0123-4567-89ab-0123456789ab":[4,true]}})",
         R"({"version":1,"jobs":[{"id":"a","reused":1,"retry":{"attempts":2,"nextAt":3},"adoptionSource":"/games/ü"}],)"
         R"("remote_receipts":{"0123abcd-0123-4567-89ab-0123456789ab":1,"ffffffff-0123-4567-89ab-0123456789ab":2},)"
         R"("remote_outcomes":{"0123abcd-0123-4567-89ab-0123456789ab":{"created_at":4,"installed":true}}})"},

        {through<RecoveryPick>, R"({"id":"a","title":1})", "! unknown field `title`, expected one of `id`, `status`, `downloaded`, `createdAt`"},
        {through<RecoveryPick>, R"({"createdAt":4,"downloaded":3,"status":"s","id":"a"})", R"({"id":"a","status":"s","downloaded":3,"createdAt":4})"},
    });
}

// In the first row the key b comes twice and the later value wins, which a map allows and a record
// does not. The mode x is kept as it came, but an unknown managedProfile is refused. zararadu is
// accepted on reading and written as lararadu, so that name does not survive a round trip.
TEST_CASE("enumerations and records given as arrays") {
    // A variant without content may be written as its name or as a map with that one key and null;
    // an empty map, a second key or another value is refused. An array may stop early only where
    // the remaining fields have defaults: Recipe accepts four of its five elements, but not three,
    // as pins must be given. The tags b, a, b come out as a, b, without the repetition and sorted.
    // Names of variants and keys are matched with their case, so AVX2 and Card fail.
    check({
        {through<Registry>,
         R"({"b":{"mode":"manual","notes":1},"a":{"mode":"engine","recipe":{"format":"zip","pins":[[1,"n"]],"managedProfile":"zararadu","cpuRequirement":{"avx2":null}}},"b":["x",null]})",
         R"({"a":{"mode":"engine","recipe":{"cpuRequirement":"avx2","managedProfile":"lararadu","format":"zip","pins":[{"releaseId":1,"name":"n","executable":null}],"historicalDependencies":[]}},"b":{"mode":"x","recipe":null}})"},
        {through<Support>, R"(["x"])", "! invalid length 1, expected struct Support with 2 elements"},
        {through<Recipe>, R"([null,"kartraradu","zip",[]])",
         R"({"cpuRequirement":null,"managedProfile":"kartraradu","format":"zip","pins":[],"historicalDependencies":[]})"},
        {through<Recipe>, R"([null,null,"zip"])", "! invalid length 3, expected struct Recipe with 5 elements"},
        {through<Recipe>, R"({"format":"zip"})", "! missing field `pins`"},
        {through<Recipe>, R"({"cpuRequirement":"AVX2"})", "! unknown variant `AVX2`, expected `avx2` or `ssse3-sse4.1`"},
        {through<Recipe>, R"({"cpuRequirement":{"avx2":1}})", "! invalid type: integer `1`, expected unit"},
        {through<Recipe>, R"({"cpuRequirement":{"avx2":null,"x":null}})", "! invalid value: map, expected map with a single key"},
        {through<Recipe>, R"({"cpuRequirement":{}})", "! invalid value: map, expected map with a single key"},
        {through<Recipe>, R"({"managedProfile":"x"})", "! unknown variant `x`, expected one of `stella`, `lararadu`, `zararadu`, `kartraradu`"},
        {through<Covers>, R"({"art":{"logo":"l","card":"c"},"tags":["b","a","b"],"games":["ffffffff-0123-4567-89ab-0123456789ab"],"two":[[1,"a"],[2,"b"]]})",
         R"({"art":{"card":"c","logo":"l"},"tags":["a","b"],"games":["ffffffff-0123-4567-89ab-0123456789ab"],"two":[{"releaseId":1,"name":"a","executable":null},{"releaseId":2,"name":"b","executable":null}]})"},
        {through<Covers>, R"({"two":[[1,"a"]]})", "! invalid length 1, expected an array of length 2"},
        {through<Covers>, R"({"art":{"Card":"c"}})", "! invalid value: string \"Card\", expected a key of its kind"},
    });
}

// Three ways of marking a choice are covered. Request and Change carry the tag among their own
// fields, LibraryTarget keeps tag and content under two keys, and StoredJournal has no tag and is
// recognised by its shape. When no shape fits, the refusal can't say which field was at fault.
TEST_CASE("choices") {
    // The tag may come after the fields it governs, so what precedes it has to be kept until the
    // variant is known: name stands before action in the first Change. As an array, Change has its
    // tag first, and the length in the refusal leaves the tag out: ["save",null,"n"] counts as 2
    // of 4. Request can't be given as an array at all. Which fields are known depends on the
    // variant, so name is accepted for save and refused for remove.
    check({
        {through<Journal>,
         R"({"requests":[{"requestKey":"k","createdAt":1,"status":"pending","data":{"a":[1,2.5,-3,null,true,"x"],"z":{}}},{"requestKey":"k","createdAt":1,"status":"confirmed","receipt":{"state":null,"draftNumber":4}}],"drafts":[]})",
         same},
        {through<StoredJournal>, R"([{"status":"confirmed","receipt":{},"requestKey":"k","createdAt":1}])",
         R"([{"requestKey":"k","createdAt":1,"status":"confirmed","receipt":{"state":null,"draftNumber":null}}])"},
        {through<StoredJournal>, R"({"requests":[]})", "! data did not match any variant of untagged enum StoredJournal"},
        {through<Request>, R"({"requestKey":"k","createdAt":1,"status":"x"})", "! unknown variant `x`, expected `pending` or `confirmed`"},
        {through<Request>, R"({"requestKey":"k","createdAt":1})", "! missing field `status`"},
        {through<Request>, R"({"requestKey":"k","createdAt":1,"status":"pending"})", "! missing field `data`"},
        {through<Request>, R"(["k",1,"pending"])", "! invalid type: sequence, expected struct Record"},

        {through<Change>, R"({"name":"n","action":"save","arguments":""})", R"({"action":"save","id":null,"name":"n","arguments":"","workingDirectory":null})"},
        {through<Change>, R"({"action":"select"})", R"({"action":"select","id":null})"},
        {through<Change>, R"({"action":"save","color":1})", "! unknown field `color`, expected one of `id`, `name`, `arguments`, `workingDirectory`"},
        {through<Change>, R"({"action":"remove","name":1})", "! unknown field `name`, expected `id`"},
        {through<Change>, R"({"action":"remove"})", "! missing field `id`"},
        {through<Change>, R"({"action":"Save"})", "! unknown variant `Save`, expected one of `save`, `select`, `remove`"},
        {through<Change>, R"(["save",null,"n"])", "! invalid length 2, expected struct variant Change::Save with 4 elements"},
        {through<Change>, "5", "! invalid type: integer `5`, expected internally tagged enum Change"},

        {through<LibraryTarget>, R"({"value":"hero","screen":"section"})", R"({"screen":"section","value":"hero"})"},
        {through<LibraryTarget>, R"({"screen":"discussion","value":{"threadId":"t1"}})", R"({"screen":"discussion","value":{"threadId":"t1","postId":null}})"},
        {through<LibraryTarget>, R"({"screen":"marketplace-search","value":{"q":"1","genre":"2"}})", R"({"screen":"marketplace-search","value":{"genre":"2","q":"1"}})"},
        {through<LibraryTarget>, R"(["game","x"])", R"({"screen":"game","value":"x"})"},
        {through<LibraryTarget>, R"(["game"])", "! invalid length 1, expected adjacently tagged enum LibraryTarget"},
        {through<LibraryTarget>, R"({"screen":"game","value":"x","extra":1})", "! invalid value: string \"extra\", expected \"screen\" or \"value\""},
        {through<LibraryTarget>, R"({"screen":"game","screen":"x"})", "! duplicate field `screen`"},
        {through<LibraryTarget>, R"({"screen":"game"})", "! missing field `value`"},
    });
}

TEST_CASE("texts at the limits of numbers and nesting") {
    // The first row holds the smallest and the largest double, a negative zero and the switch to
    // exponents, and must come back letter for letter. A free value takes the last of repeated
    // keys, b becoming 3. Numbers beyond 64 bits do no harm under a key that is passed over, and
    // the digits after the escaped quote are still part of a string. In startedAt,
    // 18446744073709551616 is one too many for u64, is taken as floating point, and is refused for
    // its type.
    check({
        {through<json::Value>, R"([1e+16,100000.0,1.5,0.1,1e-07,-0.0,5e-324,1.7976931348623157e+308,"\u0001\n\"\\/é"])", same},
        {through<json::Value>, R"({"b":1,"a":2,"b":3})", R"({"a":2,"b":3})"},
        {through<PlaySession>, R"({"beyond":[18446744073709551616,-9223372036854775809,"\"123456789012345678901"],"startedAt":18446744073709551615})",
         R"({"startedAt":18446744073709551615,"exitCode":null})"},
        {through<PlaySession>, R"({"startedAt":18446744073709551616})", "! invalid type: floating point `1.8446744073709552e+19`, expected u64"},
    });
    // Among these are a byte order mark, a byte that is not UTF-8, half of a surrogate pair, and a
    // number too large for a double, which is refused rather than read as infinity.
    for (auto wrong : {"", " ", "{", "[1,]", "1 2", "\xef\xbb\xbf{}", "\"\xff\"", "\"\\ud800\"", "01", "1e400", "nul"}) {
        CAPTURE(wrong);
        CHECK_FALSE(json::read<json::Value>(wrong));
    }
    for (auto inner : {"", "1"}) {
        // 127 levels are the deepest that can be read. A number in the innermost array does not
        // count as a level of its own.
        CHECK(json::read<json::Value>(nested(127, inner)));
        CHECK_FALSE(json::read<json::Value>(nested(128, inner)));
    }
}

TEST_CASE("writing: indented, sorted, and paths without a text") {
    const Request request = {"k", 1, Pending{json::Object{{"a", json::Array{std::int64_t(1), json::Object()}}}, {}}};
    // Filled objects and arrays get a line for each member and two spaces a level, while an empty
    // one stays together as {}.
    CHECK(json::indented(request) == R"({
  "requestKey": "k",
  "createdAt": 1,
  "status": "pending",
  "data": {
    "a": [
      1,
      {}
    ]
  }
})");
    // A free value keeps its keys sorted, so data now comes before status, the tag that decides
    // how data is read. Reading it back must not depend on their order.
    const json::Value free = json::free(request);
    CHECK(json::compact(free) == R"({"createdAt":1,"data":{"a":[1,{}]},"requestKey":"k","status":"pending"})");
    CHECK(json::read_free<Request>(free)->request_key == "k");
    CHECK(*free.find("createdAt") == json::Value(std::int64_t(1)));
    CHECK(free.find("x") == nullptr);

    Job job;
    job.adoption_source = "/games/\xff";
    // A path may hold bytes that are not UTF-8, which a JSON string can't express. Writing then
    // gives an error instead of a changed path.
    CHECK(json::write(job).error() == "path contains invalid UTF-8 characters");
}
