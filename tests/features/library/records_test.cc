/*
 * Pins the stored JSON of library entries, installed versions and the download queue: which
 * defaults reading fills in, which members writing leaves out and which input is refused.
 */
#include "downloads/records.h"
#include "json/read.h"
#include "library/records.h"
#include <doctest/doctest.h>

TEST_CASE("a library entry gains its defaults and leaves out what is rarely there") {
    // The unknown member `later` is accepted and then dropped on writing.
    auto entry = json::read<library::Entry>(
        R"({"gameId":"openttd","title":"OpenTTD","executable":"/g/o.exe","sha256":"00","later":[1]})");
    REQUIRE(entry);
    CHECK(
        json::compact(*entry) ==
        R"({"gameId":"openttd","title":"OpenTTD","executable":"/g/o.exe","sha256":"00","addedAt":0,"arguments":[],)"
          R"("workingDirectory":null,)"
        R"("versionLabel":"","custom":false,"managed":null,)"
          R"("updates":{"mode":"manual","hold":false,"duringPlay":"inherit"}})");
    // Empty roots are left out above; one pair is enough to have them written, as the last member.
    entry->relocated_roots["/old"] = "/new";
    CHECK(json::compact(*entry).ends_with(R"(,"relocatedRoots":{"/old":"/new"}})"));
    // A missing hash, a null label (though a missing one is fine), an unknown update mode, and a
    // nested target with no more than executable, hash and arguments.
    for (
        auto refused :
        {R"({"gameId":"a","title":"A","executable":"x"})",
         R"({"gameId":"a","title":"A","executable":"x","sha256":"0","versionLabel":null})",
         R"({"gameId":"a","title":"A","executable":"x","sha256":"0","updates":{"mode":"never"}})",
         R"({"gameId":"a","title":"A","executable":"x","sha256":"0",)"
         R"("otherSetupTarget":{"executable":"x","sha256":"0","arguments":[]}})"})
        CHECK_FALSE(json::read<library::Entry>(refused));
}

TEST_CASE("an installed version may be the list of its values") {
    // Without names the position decides the meaning, so the order of the members is part of the
    // format. Here `true` lands in `data_prepared` and the 3 after it in `archive_bytes`.
    const auto version = json::read<library::InstalledVersion>(
        R"(["/g/1","/g/1/o.exe","v1",1,2,"o.zip","","","00","",null,true,3,4,[["o.exe","00",4]]])");
    REQUIRE(version);
    CHECK(version->data_prepared);
    CHECK(version->archive_bytes == 3);
    CHECK(version->files[0].path == "o.exe");
}

TEST_CASE("a queue without remote requests is written with its jobs alone") {
    CHECK(json::compact(downloads::Document{}) == R"({"version":1,"jobs":[]})");
    // The id of a receipt is normalised to lower case.
    auto late = json::read<downloads::Document>(
        R"({"version":1,"jobs":[],"remote_receipts":{"0123ABCD-0123-4567-89ab-0123456789ab":5}})");
    REQUIRE(late);
    CHECK(json::compact(*late) ==
          R"({"version":1,"jobs":[],"remote_receipts":{"0123abcd-0123-4567-89ab-0123456789ab":5}})");
}
