/*
 * Starts the service on temporary folders and talks to it through a `net::Client` that is given
 * its endpoints, so that names such as api.github.com lead to the local server. The expected
 * digests, ranges and signatures follow from files a few bytes long that each case writes itself.
 * The folder outlives the service, which lets a second service in the same folder show what is
 * kept.
 */
#include "support/local_service.h"
#include "base/base64.h"
#include "base/digest.h"
#include "json/read.h"
#include "support/folder.h"
#include <doctest/doctest.h>

using support::LocalService;

TEST_CASE("the local service offers a folder of releases as their host would") {
    TemporaryFolder folder;
    // Each file holds its own tag, two bytes, so digests and ranges can be foretold.
    for (const char* tag : {"v1", "v2"}) {
        std::filesystem::create_directories(folder / "releases/team/game" / tag);
        write_text(folder / "releases/team/game" / tag / "game.zip", tag);
    }
    // Makes the newer tag a prerelease, so that "latest" has to pass over it and give v1.
    write_text(folder / "releases/team/game/v2/release.json", R"({"prerelease": true, "name": "Second"})");
    // The dot in the name makes this a host rather than an owner.
    std::filesystem::create_directories(folder / "releases/mirror.test/old");
    write_text(folder / "releases/mirror.test/old/game.zip", "old");
    LocalService service({.folder = folder.path, .releases = folder / "releases"});
    net::Client client(service.endpoints());
    auto get = [&](std::string address, net::Headers headers = {}) {
        return client.send({}, {.address = address, .headers = headers}).value();
    };

    CHECK(get("https://api.github.com/repos/team/game/releases").body.find(R"("name":"Second")") != std::string::npos);
    auto latest = get("https://api.github.com/repos/team/game/releases/latest").body;
    CHECK(latest.find(R"("tag_name":"v1")") != std::string::npos);
    CHECK(latest.find("sha256:" + sha256_hex("v1")) != std::string::npos);
    CHECK(latest.find("https://github.com/team/game/releases/download/v1/game.zip") != std::string::npos);
    CHECK(get("https://api.github.com/repos/team/other/releases/latest").status == 404);

    // From byte 1 on, "v2" leaves just "2": bytes 1 to 1 of 2.
    auto part = get("https://github.com/team/game/releases/download/v2/game.zip", {{"Range", "bytes=1-"}});
    CHECK(part.status == 206);
    CHECK(part.header("content-range") == "bytes 1-1/2");
    CHECK(part.body == "2");
    CHECK(get("https://mirror.test/old/game.zip").body == "old");
}

TEST_CASE("the local service hands out private packages by signed links only, and takes them the same way") {
    TemporaryFolder folder;
    LocalService service({folder.path});
    net::Client client(service.endpoints());
    auto link = service.packages().sign("/build.zip", 3, sha256_hex("zip"), std::chrono::minutes(1)).address;
    // "zap" has the signed length of 3 but another digest, so the link alone is not enough.
    CHECK(client.send({}, {.method = "PUT", .address = link, .body = "zap"})->status == 422);
    CHECK(client.send({}, {.method = "PUT", .address = link, .body = "zip"})->body == R"({"pathname":"build.zip"})");
    CHECK(client.send({}, {.address = link})->body == "zip");
    // One more character at the end of the link is enough for a refusal.
    CHECK(client.send({}, {.address = link + "0"})->status == 403);
    // A lifetime of zero has run out by the time the request arrives.
    const auto late = service.packages().sign("/build.zip", 3, sha256_hex("zip"), std::chrono::milliseconds(0)).address;
    CHECK(client.send({}, {.address = late})->status == 403);
}

TEST_CASE("the local service offers the launcher that was built last, signed by a key that it keeps") {
    TemporaryFolder folder;
    const auto program = folder / "launcher";
    const auto build = [&](std::string_view version) {
        std::filesystem::remove(program);
        // A shell script stands for the launcher. It answers `--version` with the version that the
        // feed is expected to name.
        write_text(program, "#!/bin/sh\n[ \"$1\" = --version ] && echo " + std::string(version));
        std::filesystem::permissions(program, std::filesystem::perms::owner_all);
    };
    std::string key;
    // Both rounds use the same folder with a new service each, so the second has to find the key
    // that the first one kept.
    for (const std::string version : {"0.36.224", "0.36.225"}) {
        build(version);
        LocalService service({.folder = folder.path, .launcher = program});
        if (!key.empty()) CHECK(service.endpoints()->update_key == key);
        key = service.endpoints()->update_key;
        net::Client client(service.endpoints());
        const std::string feed = service.endpoints()->updates + "/rarozuv/latest.json";
        const auto offered = json::read<json::Value>(client.send({}, {.address = feed})->body).value();
        const json::Value& package = *offered.at("/platforms/linux-x86_64");
        CHECK(offered.has("version", version));
        CHECK(client.send({}, {.address = *package.find<std::string>("url")})->body == text_in(program));
        // Decoded from Base64, the signature contains a line with the version, so the two are tied
        // together.
        CHECK(from_base64(*package.find<std::string>("signature"))->contains("version:" + version + "\n"));

        // With the program gone while the service still runs, the feed has nothing to offer and
        // answers 204.
        std::filesystem::remove(program);
        CHECK(client.send({}, {.address = feed})->status == 204);
    }
}
