/*
 * The tests read JSON text into the journal and listing types, write the result back with
 * json::compact and compare the two strings, so reader and writer are checked together. Text that
 * is refused shows as an empty string in the journal tests and as an empty result in the listing
 * test.
 */
#include "json/read.h"
#include "marketplace/publishing/records.h"
#include <doctest/doctest.h>

using namespace publishing;

namespace {

// The journal as it is written again; nothing when it cannot be read.
std::string again(std::string_view text) {
    const auto stored = json::read<StoredJournal>(text);
    if (!stored) return {};
    return std::visit([](auto& form) { return json::compact(form); }, *stored);
}
std::string with(std::string_view record) {
    return R"({"requests":[{"requestKey":"k","action":"a","hash":"h","createdAt":1,)" + std::string(record) +
           R"(}],"drafts":[]})";
}

}

TEST_CASE("a journal is written as it was read, with what its records know") {
    const std::string pending = R"("status":"pending","data":{"a":1.0,"b":[18446744073709551615,null]})",
                      draft = R"("local_draft":{"target":{"spaceId":"s","listingId":null},"ownershipRevision":1,)"
                              R"("savedAt":2,"snapshot":null})",
                      confirmed = R"("status":"confirmed","receipt":{"state":null,"draftNumber":null})";
    // The number 18446744073709551615 is the largest of 64 bits and 1.0 keeps its fraction, so
    // data must not pass through a double or be reduced to integers. The empty std::string gives
    // the list one element type.
    for (auto& same : {pending, pending + "," + draft, R"("status":"pending","data":null)" + std::string(), confirmed})
        CHECK(again(with(same)) == with(same));
    // Members of data come out sorted and the later of two equal names wins, here 1.0 over 2. A
    // null local_draft is left out.
    CHECK(again(with(R"("status":"pending","data":{"b":[18446744073709551615,null],"a":2,"a":1.0},)"
                     R"("local_draft":null)")) == with(pending));
    CHECK(again(with(R"("status":"confirmed","receipt":{},"data":1,"more":2)")) == with(confirmed));
    CHECK(again(R"([])") == R"([])");                         // the older form: only requests
    // The last of these repeats createdAt, which with() has already written.
    for (const char* wrong : {R"("status":"pending")", R"("status":"Pending","data":1)", R"("status":"confirmed")",
                              R"("status":"pending","status":"pending","data":1)",
                              R"("status":"pending","data":1,"createdAt":1)"})
        CHECK(again(with(wrong)).empty());
    for (const char* wrong : {R"({"requests":[]})", "{}", "null", R"({"requests":[],"drafts":[]} x)"})
        CHECK(again(wrong).empty());
}

TEST_CASE("a listing is named by its exact members") {
    const std::string names = R"("accountKey":"a","spaceId":"s","listingId":"l",)",
                      members = names + R"("listingRevision":0,"ownershipRevision":1)";
    const auto target = json::read<ListingTarget>("{" + members + R"(,"format":null})");
    REQUIRE(target);
    CHECK_FALSE(target->format);
    CHECK(json::compact(*target) == "{" + members + "}");
    CHECK(json::read<ListingTarget>("{" + members + R"(,"format":"rt64-texture-v1"})")->format == "rt64-texture-v1");
    // Unlike a journal record, a target refuses a member it does not know.
    for (const char* more : {R"(,"format":1)", R"(,"more":1)", R"(,"spaceId":"s")"})
        CHECK_FALSE(json::read<ListingTarget>("{" + members + more + "}"));
    CHECK_FALSE(json::read<ListingTarget>("{" + names + R"("listingRevision":-1,"ownershipRevision":1})"));
}
