/*
 * Runs the node tools that maintain the release documents, on copies of the data folder, and reads
 * the results with the catalogue's own types. packages_in() boils a folder down to a set of lines,
 * which is compared with a kept list or with the same folder at an earlier moment. complete() runs
 * pins.mjs and comes before each such comparison. For reviews, a WebServer with answer() stands in
 * for the release host, so the outcome does not hang on what is published today.
 */
#include "catalogue/recipes.h"
#include "catalogue/release_feed.h"
#include "json/read.h"
#include "support/folder.h"
#include "support/web_server.h"
#include <algorithm>
#include <doctest/doctest.h>
#include <fmt/ranges.h>
#include <set>
#include <sstream>

using namespace catalogue;

namespace {

// JSON text with its quotes, as answer() pastes the digest in unchanged; that is how a bare null
// can stand in the same column. It also marks the one release that answer() gives out as the
// latest.
const std::string newest_digest = '"' + ("sha256:" + std::string(64, 'a')) + '"';

// The release host as Freedoom and its engine need it: one file has a digest there, the other has none.
support::Reply answer(const support::Asked& asked) {
    struct Published { std::string repository, tag, file; int size, release, asset; std::string digest; };
    static const Published all[] = {
        {"freedoom/freedoom", "v0.13.0", "freedoom-0.13.0.zip", 24143781, 11, 148625434, "null"},
        {"freedoom/freedoom", "v0.14.0", "freedoom-0.14.0.zip", 7, 13, 14, newest_digest},
        {"fabiangreffrath/crispy-doom", "crispy-doom-7.2", "crispy-doom-7.2.0-win64.zip", 9924686, 12, 633334505,
         R"("sha256:c04feca63c00fd4c381c53cce8444a2bb520020be38368ce80da60484c94f2ab")"}};
    // By tag all three rows can be had, by "latest" only the one with newest_digest. The path
    // alone decides; the method and the query are not looked at.
    for (auto& one : all)
        if (asked.path == fmt::format("/repos/{}/releases/tags/{}", one.repository, one.tag) ||
            (one.digest == newest_digest && asked.path == fmt::format("/repos/{}/releases/latest", one.repository)))
            return {200, fmt::format(R"({{"id": {4}, "tag_name": "{1}", "prerelease": false,
                "html_url": "https://github.com/{0}/releases/tag/{1}", "assets": [{{
                    "id": {5}, "name": "{2}", "size": {3}, "digest": {6},
                    "browser_download_url": "https://github.com/{0}/releases/download/{1}/{2}"}}]}})",
                                     one.repository, one.tag, one.file, one.size, one.release, one.asset, one.digest)};
    // Reached for projects outside the table too, which the review of nanosaur below counts on.
    return {404};
}

template <class T> T read(const std::filesystem::path& path) { return json::read<T>(text_in(path)).value(); }

// All that the documents in the folder let players install or restore, by digest: "GAME PACKAGE", also "with COMPANION".
std::set<std::string> packages_in(const std::filesystem::path& folder) {
    // A set, because a package may stand in several documents, and because set_difference() and
    // includes() need sorted input.
    std::set<std::string> all;
    for (auto& [game, support] : read<InstallerRegistry>(folder / "installers.json")) {
        if (!support.recipe) continue;
        for (auto& pin : support.recipe->pins) all.insert(fmt::format("{} {}", game, pin.sha256));
        // Companions count as packages of their own, former ones as well as the present one, so
        // that losing one shows.
        for (auto& companion : support.recipe->historical_dependencies)
            all.insert(fmt::format("{} {}", game, companion.sha256));
        if (auto& companion = support.recipe->dependency) all.insert(fmt::format("{} {}", game, companion->sha256));
    }
    // With a companion the line names both digests, so a file that is paired with another
    // companion counts as another entry. Without one, the line has the form of a pin's and merges
    // with it.
    for (auto& [game, files] : read<DistributionReview>(folder / "distribution-review.json").game_assets)
        for (auto& file : files)
            all.insert(fmt::format("{} {}{}", game, file.sha256,
                                   file.dependency ? " with " + file.dependency->archive_sha256 : ""));
    for (auto& [game, pins] : read<OfficialDistributions>(folder / "official-distributions.json"))
        for (auto& pin : pins) all.insert(fmt::format("{} {}", game, pin.sha256));
    return all;
}

void complete(const std::filesystem::path& folder) {
    // REQUIRE ends the test case here if the tool fails, before anything is concluded from
    // half-made documents.
    REQUIRE(std::system(fmt::format("node '{}' '{}'", PROJECT "/tools/pins.mjs", folder.native()).c_str()) == 0);
}

}

TEST_CASE("what players may have installed can still be restored") {
    TemporaryFolder folder;
    // The tools get a copy to work on, so the project's own data stays as it is. Without a
    // recursive option, copy() takes the files of this folder but not what lies in folders within.
    std::filesystem::copy(PROJECT "/data", folder.path);
    complete(folder.path);
    std::set<std::string> listed;
    std::istringstream lines(text_in(PROJECT "/tests/tools/offered.txt"));
    for (std::string line; std::getline(lines, line);) if (!line.starts_with('#')) listed.insert(line);

    std::vector<std::string> dropped, unlisted;
    const auto now = packages_in(folder.path);
    // With A and B listed and B and C there now, A is dropped and C is unlisted. The first means
    // that something can no longer be restored, the second that offered.txt lacks a line.
    std::ranges::set_difference(listed, now, std::back_inserter(dropped));
    std::ranges::set_difference(now, listed, std::back_inserter(unlisted));
    // Joined into one text, so that a failure prints the very lines in question.
    CHECK(fmt::format("{}", fmt::join(dropped, "\n")) == "");
    CHECK(fmt::format("{}", fmt::join(unlisted, "\n")) == "");             // add these lines
}

TEST_CASE("an earlier release is known with the name that its program had") {
    TemporaryFolder folder;
    std::filesystem::copy(PROJECT "/data", folder.path);
    const std::string id = R"("id": "angband",)", digest(64, 'a');
    std::string index = text_in(folder / "projects.json");
    // The text has to match to the space. Without it find() would give npos, and insert() would
    // throw instead of telling what is wrong.
    REQUIRE(index.contains(id));
    // Goes in right before the "id" and ends with a comma, so "earlier" becomes a field of the
    // same project and the JSON stays whole.
    index.insert(index.find(id), fmt::format(R"("earlier": [{{"release": {{"tag": "4.2.5", "file": "angband-4.2.5.zip",
                                                "sha256": "{}", "executable": "angband-old.exe"}}}}], )", digest));
    write_text(folder / "projects.json", index);
    complete(folder.path);
    const auto pins = read<InstallerRegistry>(folder / "installers.json").at("angband").recipe.value().pins;
    // Looked up by the made-up digest, so neither the order of the pins nor their number matters.
    const auto pin = std::ranges::find(pins, digest, &Pin::sha256);
    REQUIRE(pin != pins.end());
    CHECK(pin->executable == "angband-old.exe");
}

TEST_CASE("a reviewed project gets what the launcher needs to install it") {
    TemporaryFolder folder;
    std::filesystem::copy(PROJECT "/data", folder.path);
    // Port 0 takes a free port, so runs side by side do not collide; the command below asks for
    // the number. The tool may speak plain HTTP, as the server takes both.
    support::WebServer host({}, 0, answer);
    // Gives the exit status of the tool, 0 for success. What it prints, errors included, replaces
    // the text in "said" each time, so that has to be read before the next review.
    auto review = [&](std::string_view ids) {
        const auto command = fmt::format("DATA='{}' GITHUB_API=http://127.0.0.1:{} node '{}' {} > '{}' 2>&1",
                                         folder.path.native(), host.port(),
                                         PROJECT "/tools/review.mjs", ids, (folder / "said").native());
        return std::system(command.c_str());
    };
    CHECK(review("freedoom-1") == 0);
    // Without --latest the tool stays with v0.13.0, although the host has v0.14.0 as well.
    CHECK(text_in(folder / "said") == "freedoom-1: reviewed v0.13.0\n");

    const auto recipe = read<InstallerRegistry>(folder / "installers.json").at("freedoom-1").recipe.value();
    const auto release = read<Releases>(folder / "reviewed-releases.json").at("freedoom-1");
    const auto reviewed = read<DistributionReview>(folder / "distribution-review.json").game_assets.at("freedoom-1");
    const ReleaseAsset& file = release.assets.at(0);
    REQUIRE(recipe.dependency);
    CHECK(file.dependency == recipe.dependency);
    // The size in the host's row for the engine, not for the game's own file.
    CHECK(file.dependency->bytes == 9924686);
    REQUIRE(reviewed.size() == 1);                            // in the place of the old row
    CHECK(reviewed[0].dependency->archive_sha256 == file.dependency->sha256);

    // The launcher makes the same of the host's answer.
    auto offered =
        select_release_asset({"freedoom-1", "freedoom/freedoom", &recipe, release.release_id, release.tag},
                             {.id = file.id, .name = file.name, .size = file.size, .browser_download_url = file.url});
    // The asset went in without a digest, as the host has null for v0.13.0, and has to be accepted
    // all the same.
    REQUIRE(offered);
    // As JSON text, all fields that are written get compared at once, and a failure shows both
    // sides.
    CHECK(json::compact(*offered) == json::compact(file));

    // A newer release takes nothing away.
    complete(folder.path);
    // Taken after complete(), like the set it is compared with, so the review is what makes the
    // difference.
    const auto before = packages_in(folder.path);
    CHECK(review("--latest freedoom-1") == 0);
    complete(folder.path);
    // Additions are welcome, losses are not: each line from before must still be there.
    CHECK(std::ranges::includes(packages_in(folder.path), before));
    const auto newer = read<InstallerRegistry>(folder / "installers.json").at("freedoom-1").recipe.value();
    CHECK(*reviewed_tag(newer) == "v0.14.0");
    // v0.14.0 joins the older pins instead of replacing one. RECIPE was read before the first
    // complete(), so pins.mjs must not change their number either.
    CHECK(newer.pins.size() == recipe.pins.size() + 1);

    // Two projects that fail for different reasons: the first must not keep the second from being
    // tried and told of, and the status has to show the failure.
    CHECK(review("nanosaur zelda64") != 0);                   // this host does not know them
    CHECK(text_in(folder / "said") ==
          "nanosaur: jorio/Nanosaur: the release host answers 404\nzelda64: the catalogue has no release for it\n");
}
