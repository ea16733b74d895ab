#include "catalogue/recipes.h"
#include "catalogue/release_feed.h"
#include "json/read.h"
#include "support/folder.h"
#include "support/web_server.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace catalogue;

namespace {

// The release host as Freedoom and its engine need it: one file has a digest there, the other has none.
support::Reply answer(const support::Asked& asked) {
    struct Published { std::string repository, tag, file; int size, release, asset; std::string digest; };
    static const Published all[] = {
        {"freedoom/freedoom", "v0.13.0", "freedoom-0.13.0.zip", 24143781, 11, 148625434, "null"},
        {"fabiangreffrath/crispy-doom", "crispy-doom-7.2", "crispy-doom-7.2.0-win64.zip", 9924686, 12, 633334505,
         R"("sha256:c04feca63c00fd4c381c53cce8444a2bb520020be38368ce80da60484c94f2ab")"}};
    for (auto& one : all)
        if (asked.path == fmt::format("/repos/{}/releases/tags/{}", one.repository, one.tag))
            return {200, fmt::format(R"({{"id": {4}, "tag_name": "{1}", "prerelease": false,
                "html_url": "https://github.com/{0}/releases/tag/{1}", "assets": [{{
                    "id": {5}, "name": "{2}", "size": {3}, "digest": {6},
                    "browser_download_url": "https://github.com/{0}/releases/download/{1}/{2}"}}]}})",
                                     one.repository, one.tag, one.file, one.size, one.release, one.asset, one.digest)};
    return {404};
}

template <class T> T read(const std::filesystem::path& path) { return json::read<T>(text_in(path)).value(); }

}

TEST_CASE("a reviewed project gets what the launcher needs to install it") {
    TemporaryFolder folder;
    std::filesystem::copy(PROJECT "/data", folder.path);
    support::WebServer host({}, 0, answer);
    auto review = [&](std::string_view ids) {
        const auto command = fmt::format("DATA='{}' GITHUB_API=http://127.0.0.1:{} node '{}' {} > '{}' 2>&1",
                                         folder.path.native(), host.port(),
                                         PROJECT "/tools/review.mjs", ids, (folder / "said").native());
        return std::system(command.c_str());
    };
    CHECK(review("freedoom-1") == 0);
    CHECK(text_in(folder / "said") == "freedoom-1: reviewed v0.13.0\n");

    const auto recipe = read<InstallerRegistry>(folder / "installers.json").at("freedoom-1").recipe.value();
    const auto release = read<Releases>(folder / "reviewed-releases.json").at("freedoom-1");
    const auto reviewed = read<DistributionReview>(folder / "distribution-review.json").game_assets.at("freedoom-1");
    const ReleaseAsset& file = release.assets.at(0);
    REQUIRE(recipe.dependency);
    CHECK(file.dependency == recipe.dependency);
    CHECK(file.dependency->bytes == 9924686);
    REQUIRE(reviewed.size() == 1);                            // in the place of the old row
    CHECK(reviewed[0].dependency->archive_sha256 == file.dependency->sha256);

    // The launcher makes the same of the host's answer.
    auto offered =
        select_release_asset({"freedoom-1", "freedoom/freedoom", &recipe, release.release_id, release.tag},
                             {.id = file.id, .name = file.name, .size = file.size, .browser_download_url = file.url});
    REQUIRE(offered);
    CHECK(json::compact(*offered) == json::compact(file));

    CHECK(review("nanosaur zelda64") != 0);                   // this host does not know them
    CHECK(text_in(folder / "said") ==
          "nanosaur: jorio/Nanosaur: the release host answers 404\nzelda64: the catalogue has no release for it\n");
}
