/*
 * Starts the local service on the samples beside the test program and goes the way of a new
 * player: the catalogue, the versions of its first listing, a download grant for each, then the
 * file. Ids and links come from the answer before, so a break between two steps shows. The bytes
 * that arrive are hashed and compared with the digest that was told.
 */
#include "base/clock.h"
#include "base/digest.h"
#include "catalogue/games.h"
#include "json/read.h"
#include "support/folder.h"
#include "support/local_service.h"
#include <doctest/doctest.h>

using json::Value;

TEST_CASE("a newcomer finds the sample's packs and mods, and each file is the one that is told of") {
    if (!catalogue::find_game("paper-boats")) return;         // a build for players
    TemporaryFolder folder;
    // The link leads to the running program, so the samples are found from whatever folder the
    // test is started.
    const auto build = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    support::LocalService service({.folder = folder.path, .releases = build / "sample/releases"});
    net::Client client(service.endpoints());
    const std::string origin = "https://community.tolvu.example/api/";
    const auto ask = [&](const std::string& path) {
        return json::read<Value>(client.send({}, {.address = origin + path})->body).value();
    };
    const auto digest_at = [&](const std::string& address) {
        return sha256_hex(client.send({}, {.address = address})->body);
    };

    const Value catalogue = ask("marketplace/catalogue?project=zelda64");
    const Value listing = catalogue.find<json::Array>("listings")->at(0);
    const Value versions = ask("marketplace/workshop-versions?storefrontPublicationId=" +
                               *listing.find<std::string>("storefrontPublicationId"));
    CHECK(versions.find<json::Array>("versions")->size() == 2);
    for (const Value& version : *versions.find<json::Array>("versions")) {
        // The publication's id is all that is sent; the service has to find the listing by itself.
        const auto granted = client.send({}, {
            .method = "POST", .address = origin + "marketplace/workshop-download",
            .body = json::compact(Value(json::Object{{"publicationId", *version.find("publicationId")}}))});
        const Value grant = json::read<Value>(granted->body).value();
        const std::string link = *grant.find<std::string>("downloadUrl");
        CHECK(digest_at(link) == *version.find<std::string>("archiveSha256"));
        const auto expires_at = parse_date_time(*grant.find<std::string>("downloadExpiresAt")).value();
        // The date told and the number in the link must be the same second. The "&" closes the
        // number: without it, 170 would also be found in "expires=1700".
        CHECK(link.contains("expires=" + std::to_string(expires_at) + "&"));
    }
    const Value mods = ask("mods?format=3");
    // Only this provider's mods need to have "managed" with an address and a digest.
    for (const Value& mod : *mods.find<json::Array>("mods"))
        if (*mod.find<std::string>("provider") == "tolvu")
            CHECK(digest_at(*mod.find("managed")->find<std::string>("archiveUrl")) ==
                  *mod.find("managed")->find<std::string>("archiveSha256"));
    CHECK(ask("content-sources?kind=mod&q=sky&game=zelda64&source=&page=1").find("total")->whole() == 2);
}
