/*
 * Follows one release of the sample game all the way: the local service offers it, the client
 * fetches it, the cache records it over the older one known beforehand, and the asset's own
 * address then delivers the package. The size and first bytes of the download are compared with
 * what the release promised.
 */
#include "catalogue/games.h"
#include "catalogue/release_feed.h"
#include "catalogue/releases.h"
#include "support/folder.h"
#include "support/local_service.h"
#include <doctest/doctest.h>

using namespace catalogue;

TEST_CASE("the sample's newest release comes from the local service, and its file may be installed") {
    if (!find_game("paper-boats")) return;                    // a build for players
    // Found from the running executable, so the working directory does not matter.
    const auto releases = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "sample/releases";
    TemporaryFolder folder;
    support::LocalService service({.folder = folder.path, .releases = releases});
    net::Client client(service.endpoints());
    auto fetched = fetch_latest_release(client, "paper-boats");
    REQUIRE(fetched);

    ReleaseCache cache(folder / "releases-v1.json");
    CHECK(cache.find("paper-boats")->tag == "v1.0.0");       // known beforehand
    const auto stored = cache.record(*fetched).value();
    CHECK(stored->checked_at == fetched->checked_at);
    CHECK(stored->tag == "v1.1.0");
    REQUIRE(stored->assets.size() == 1);
    const ReleaseAsset& file = stored->assets[0];
    CHECK(file.managed);
    auto package = client.send(github_download_profile("https://site.example"), {.address = file.url});
    REQUIRE(package);
    CHECK(package->body.size() == file.size);
    // ZIP archives with content start with these two letters.
    CHECK(package->body.starts_with("PK"));
}
