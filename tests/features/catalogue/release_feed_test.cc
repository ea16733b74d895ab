/*
 * Checks how a release on GitHub becomes an offer to install. The first tests hand single files to
 * select_release_asset and write the outcome as a short string; the next ones judge addresses and
 * choose a release from a page. The last one runs the whole way against a local service: a
 * scripted reply goes through fetch_latest_release, and either the release or the sentence for the
 * user comes back. The helpers below keep ids, tag and addresses in step, because a file is
 * offered only if they belong together.
 */
#include "catalogue/release_feed.h"
#include "base/version.h"
#include "catalogue/recipes.h"
#include "json/read.h"
#include "support/folder.h"
#include "support/local_service.h"
#include <doctest/doctest.h>
#include <fmt/format.h>
#include <regex>

using namespace catalogue;

namespace {

const std::string digest(64, 'a');

// The id 7, the size 10 and the address under team/game and v1 fit the release that offered() asks
// about and the pin used further down. Change them together.
GitHubAsset file(std::string name, std::optional<std::string> said = "sha256:" + digest) {
    return {.id = 7,
            .name = name,
            .size = 10,
            .browser_download_url = "https://github.com/team/game/releases/download/v1/" + name,
            .digest = said};
}

Recipe recipe() {
    Recipe made;
    made.executable = "Game.exe";
    made.format = "zip";
    made.includes = {"game"};
    return made;
}

// Writes the choice as one string, such as "managed github aa + engine": whether the program
// installs the file itself, where the digest comes from, its first two digits, and the companion.
// A dash means that the file is not offered at all.
std::string offered(const GitHubAsset& asset, const Recipe* recipe, std::string_view game = "some-game") {
    auto chosen = select_release_asset({game, "team/game", recipe, 5, "v1"}, asset);
    if (!chosen) return "-";
    return fmt::format("{}{}{}{}", chosen->managed ? "managed " : "", chosen->integrity_source,
                       chosen->sha256 ? " " + chosen->sha256->substr(0, 2) : "",
                       chosen->dependency ? " + " + chosen->dependency->name : "");
}

// A release of Nanosaur as the host tells it.
std::string release(std::string tag, std::string more = "", std::string repository = "jorio/Nanosaur") {
    const std::string file = "Nanosaur-" + tag + "-windows-x64.zip",
                      releases = "https://github.com/" + repository + "/releases";
    return fmt::format(R"({{"id": 5, "tag_name": "{0}", "html_url": "{1}/tag/{0}", "author": {{"id": 1}}, "assets": [
        {{"id": 7, "name": "{2}", "size": 10, "browser_download_url": "{1}/download/{0}/{2}"}}]{3}}})",
                       tag, releases, file, more);
}

}

TEST_CASE("a release's file is offered when the recipe or its name speaks for it") {
    const Recipe plain = recipe();
    // Without a recipe the name has to speak of Windows, in any case of letters, and the file is
    // then offered but not managed.
    CHECK(offered(file("Other-WINDOWS.ZIP"), nullptr) == "github aa");
    CHECK(offered(file("game-linux.zip"), nullptr) == "-");
    // The recipe asks for "game" and .zip and nothing else, so here it takes even a name with
    // "linux" in it.
    CHECK(offered(file("game-linux.zip"), &plain) == "managed github aa");
    CHECK(offered(file("game.tar.gz"), &plain) == "-");
    // The recipe does not fit, but the name still speaks of Windows, so the file falls back to a
    // plain offer.
    CHECK(offered(file("other-win64.zip"), &plain) == "github aa");
    // The three digests are one digit short, have a letter that is no hex digit, or are of another
    // kind. Each is dropped, and without a digest the file is offered but no longer managed.
    for (auto odd : {"sha256:" + digest.substr(1), "sha256:" + digest.substr(1) + "g", "md5:" + digest})
        CHECK(offered(file("game.zip", odd), &plain) == "github");
    GitHubAsset big = file("game.zip");
    // The limit is 1 GiB, 2 to the power of 30, and a file of exactly that size still passes.
    big.size = 1'073'741'824;
    CHECK(offered(big, &plain) != "-");
    ++big.size;
    CHECK(offered(big, &plain) == "-");
    GitHubAsset foreign = file("game.zip");
    foreign.browser_download_url = "https://github.com/other/game/releases/download/v1/game.zip";
    CHECK(offered(foreign, &plain) == "-");
}

TEST_CASE("a pinned file has its reviewed digest, and counts by it where it has a program of its own") {
    Recipe pinned = recipe();
    pinned.pins = {{.release_id = 5, .asset_id = 7, .name = "game.zip", .bytes = 10, .sha256 = std::string(64, 'b')}};
    // GitHub gives no digest here, so the pin's steps in and is named as the source.
    CHECK(offered(file("game.zip", std::nullopt), &pinned) == "managed reviewed-pinned bb");
    // A digest from GitHub goes before the pin's, and since the recipe takes the name, the
    // difference between the two does not matter.
    CHECK(offered(file("game.zip"), &pinned) == "managed github aa");
    pinned.pins[0].executable = "Other.exe";
    // Once the pin names its own program the digest must match. GitHub says "aa" and the pin "bb",
    // so the file is not managed any more.
    CHECK(offered(file("game.zip"), &pinned) == "github aa");
    pinned.pins[0].name = "odd.zip";                          // no name rule would take it
    CHECK(offered(file("odd.zip", std::nullopt), &pinned) == "managed reviewed-pinned bb");

    Recipe installer = recipe();
    installer.format = "exe";
    installer.installer_payload = InstallerPayload::inno;
    // An installer that has to be unpacked is not managed without a pin, although its name fits
    // and GitHub gives a digest.
    CHECK(offered(file("game.exe"), &installer) == "github aa");
}

TEST_CASE("a file is installed only with the companion package that belongs to its release") {
    Recipe made = recipe();
    made.dependency = Dependency{.name = "engine", .required_tag = "v2"};
    // The file belongs to v1 and the companion to v2, so the file is offered without being
    // managed.
    CHECK(offered(file("game.zip"), &made) == "github aa");
    made.dependency->required_tag = "v1";
    CHECK(offered(file("game.zip"), &made) == "managed github aa + engine");
    made.dependency->required_tag = "";
    // A companion with an empty tag is not enough for an ordinary game, but it is for freedoom-1.
    CHECK(offered(file("game.zip"), &made) == "github aa");
    CHECK(offered(file("game.zip"), &made, "freedoom-1") == "managed github aa + engine");
    made.dependency.reset();
    // This game cannot do without a companion, so the recipe alone does not make the file managed.
    CHECK(offered(file("game.zip"), &made, "doukutsu-rs") == "github aa");
}

TEST_CASE("an address belongs to a repository's releases or not") {
    // The owner and the name of the repository are compared without regard to case, but the rest
    // must be an HTTPS address on github.com without a port, a query or a fragment. The address
    // with dots would resolve to /team/x and so leave the repository.
    auto is_page = [](const char* address) { return is_repository_release_url(address, "Team/Game", "tag/"); };
    CHECK(is_page("https://github.com/team/GAME/releases/tag/v1"));
    for (auto odd :
         {"https://github.com/team/game/releases/tag/v1?a", "https://github.com/team/game/releases/tag/v1#a",
          "https://github.com:444/team/game/releases/tag/v1", "https://github.com/team/games/releases/tag/v1",
          "https://github.com/team/game/releases/download/v1", "https://github.com/team/game/releases/tag/../../../x",
          "https://example.org/team/game/releases/tag/v1", "http://github.com/team/game/releases/tag/v1", "github.com"})
        CHECK_FALSE(is_page(odd));
}

TEST_CASE("a page gives the first release that fits the channel and the recipe") {
    auto read = [](std::string flags) { return json::read<GitHubRelease>(release("v1", flags)).value(); };
    // The order is part of the test: the draft stands first and is passed over on both channels,
    // and the prerelease stands before the stable one.
    const std::vector<GitHubRelease> page = {read(R"(, "draft": true)"), read(R"(, "prerelease": true)"), read("")};
    Recipe nanosaur = *installer_recipe("nanosaur");
    nanosaur.channel = Channel::stable_windows;
    // The result points into the page itself, so the page has to live as long as it is used.
    CHECK(pick_feed_release(page, nanosaur) == &page[2]);
    nanosaur.channel = Channel::prerelease;
    CHECK(pick_feed_release(page, nanosaur) == &page[1]);
    // This recipe asks for "game", which "Nanosaur-v1-windows-x64.zip" does not contain, so no
    // release on the page fits.
    CHECK_FALSE(pick_feed_release(page, recipe()));
}

TEST_CASE("the newest release is asked of GitHub, and odd answers get a sentence") {
    TemporaryFolder folder;
    support::LocalService service({.folder = folder.path, .hosts = {"api.github.com"}});
    net::Client client(service.endpoints());
    const std::string latest = "GET https://api.github.com/repos/jorio/Nanosaur/releases/latest";
    // Replaces the scripted reply and asks again, so the cases can follow each other with one
    // service and one client.
    auto fetch = [&](support::Reply reply) {
        service.script(latest, std::move(reply));
        auto fetched = fetch_latest_release(client, "nanosaur");
        return fetched ? fetched->tag + " " + fetched->name : fetched.error().text;
    };
    const std::string name(300, 'n');
    // The name is cut to 240 characters, not bytes: the ä counts as one, and 239 of the 300
    // letters follow it.
    CHECK(fetch({200, release("v2", fmt::format(R"(, "name": "ä{}")", name))}) == "v2 ä" + name.substr(0, 239));
    auto asked = service.asked(latest).at(0);
    CHECK(asked.header("accept") == "application/vnd.github+json");
    CHECK(asked.header("x-github-api-version") == "2022-11-28");
    CHECK(asked.header("user-agent") == agent(" (+" + service.endpoints()->site + ")"));

    const std::string limit =
        "GitHub's public request limit was reached. Cached release information is still available.";
    const std::string foreign = "The release does not match its bundled repository.";
    struct Case { support::Reply reply; std::string answer; };
    // A tag of 161 characters counts as foreign just as another repository does. The redirect is
    // not followed but ends as a failed connection. The filler of 2'097'152 spaces is 2 MiB by
    // itself, so the answer with the rest around it is over the limit.
    for (auto& [reply, answer] :
         {Case{{403}, limit}, Case{{429}, limit}, Case{{502}, "GitHub returned HTTP 502."},
          Case{{404}, "The developer has not published a release on this project's selected channel yet."},
          Case{{200, "[]"}, "GitHub returned invalid release information."},
          Case{{200, release("v2", R"(, "draft": true)")}, "Draft releases cannot be installed."},
          Case{{200, release("v2", "", "other/project")}, foreign},
          Case{{200, release(std::string(161, 'v'))}, foreign},
          Case{{302, "", {{"Location", "https://github.com/jorio/Nanosaur"}}},
               "Could not reach GitHub. Check the connection and try again."},
          Case{{200, release("v2", ", \"x\": \"" + std::string(2'097'152, ' ') + "\"")},
               "Release metadata exceeds its size limit."},
          Case{{200, release("v2"), {}, support::Reply::Fault::cut_off}, "Could not read release information."}})
        CHECK(fetch(reply) == answer);

    // A project whose builds are all prereleases: the first page alone is asked for.
    const std::string cxbx = "GET https://api.github.com/repos/Cxbx-Reloaded/Cxbx-Reloaded/releases";
    const std::string build = release("CI-1", R"(, "prerelease": true)", "Cxbx-Reloaded/Cxbx-Reloaded");
    // The reply names a second page, and the count of one request below shows that it is not
    // fetched. The file is still called Nanosaur here, so the recipe finds nothing.
    service.script(cxbx, {200, "[" + build + "]", {{"Link", R"(<https://api.github.com/x?page=2>; rel="next")"}}});
    CHECK(fetch_latest_release(client, "cxbx-reloaded").error().text == "No downloadable build on this channel.");
    CHECK(service.asked(cxbx).size() == 1);
    // The pattern stands in the file's name and in its address, so both change together and still
    // agree.
    const std::string fitting = std::regex_replace(build, std::regex("Nanosaur-CI-1"), "CxbxReloaded-Release");
    service.script(cxbx, {200, "[" + fitting + "]"});
    CHECK(fetch_latest_release(client, "cxbx-reloaded")->tag == "CI-1");

    CHECK(fetch_latest_release(client, "dolphin")->tag == "2609b");       // asks nobody
    CHECK(fetch_latest_release(client, "banjo-raraduiled").error() ==
          Error("This project does not have a supported GitHub repository."));
}
