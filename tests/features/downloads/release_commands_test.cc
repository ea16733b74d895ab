/*
 * Runs the release commands against a local service that plays the release host. A script says
 * what the host answers, the client fetches it, and the command either stores the release or
 * reports an error. The tests then look at the answer, at the release in the store and at the file
 * on disk, since a bad answer must leave the last two alone. Online features have to be switched
 * on first.
 */
#include "catalogue/releases.h"
#include "json/read.h"
#include "preferences/document.h"
#include "support/local_service.h"
#include "support/profile.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace catalogue;

namespace {

// The newest release of ares as the host tells it: its page and its file may lie in other repositories.
support::Reply release_of_ares(std::string_view tag, std::string_view page, std::string_view files, int id = 5) {
    // Page and file repositories are separate arguments, so a test can make just one of them
    // foreign. The digest is 64 hex digits long, as a SHA-256 has to be.
    return {200, fmt::format(R"({{"id": {4}, "tag_name": "{0}", "html_url": "https://github.com/{1}/releases/tag/{0}",
        "assets": [{{"id": 7, "name": "ares-windows-x64.zip", "size": 10, "digest": "sha256:{3}",
                     "browser_download_url": "https://github.com/{2}/releases/download/{0}/ares-windows-x64.zip"}}]}})",
                             tag, page, files, std::string(64, 'a'), id)};
}

const std::string ares = "ares-emulator/ares",
                  latest_ares = "GET https://api.github.com/repos/ares-emulator/ares/releases/latest";

// The service is declared before the client because members are built in that order and the client
// needs its endpoints.
struct Library : Profile {
    support::LocalService service{{.folder = folder.path, .hosts = {"api.github.com"}}};
    net::Client client{service.endpoints()};

    Library() {
        // The commands run on these states, so the client must be among them before the first
        // check.
        states.add(client);
        service.script(latest_ares, release_of_ares("v149", ares, ares));
    }
    void prefer(auto change) { CHECK((*store.lock())->preferences->change(change)); }
    std::string check_ares() { return ask(states, "check_release", R"({"gameId": "ares"})"); }
    std::string stored(std::string_view game) {
        // Gives the known release's tag, or a hyphen if the game has none.
        return *store.read([&](const Core& core) {
            const auto release = core.releases->find(game);
            return release ? release->tag : "-";
        });
    }
};

}

TEST_CASE("releases are checked only with the player's leave, and what was checked is remembered") {
    Library library;
    CHECK(library.check_ares() == "! Enable online features in Settings to contact GitHub.");
    CHECK(ask(library.states, "check_followed_releases") == "! Enable online features to check followed projects.");
    library.prefer([](preferences::PreferencesDocument& next) { next.settings.offline = false; });
    // No game is followed yet, so this succeeds without checking any.
    CHECK(ask(library.states, "check_followed_releases") == R"({"checked":0,"available":0,"errors":[]})");

    auto release = json::read<ReleaseInfo>(library.check_ares());
    REQUIRE(release);
    CHECK(release->assets.at(0).managed);
    CHECK(library.stored("ares") == "v149");
    CHECK(ask(library.states, "check_release", R"({"gameId": "gone"})") == "! Unknown PC catalogue project.");
}

TEST_CASE("a release host that answers wrongly changes nothing that was stored") {
    Library library;
    library.prefer([](preferences::PreferencesDocument& next) { next.settings.offline = false; });
    CHECK(library.check_ares().starts_with("{"));
    // A newer release whose file lies elsewhere: the known one stays, and counts as checked.
    library.service.script(latest_ares, release_of_ares("v150", ares, "somebody/else", 6));
    const auto known = json::read<ReleaseInfo>(library.check_ares());
    REQUIRE(known);
    CHECK(known->tag == "v149");
    // The known release counts as freshly checked although the newer one was turned down.
    CHECK(is_fresh(*known));

    // Read after the check above, which may have changed the file by noting the time. From here on
    // it must stay the same, byte for byte.
    const std::string stored = text_in(library.folder / "releases-v1.json");
    const std::string foreign = "! The release does not match its bundled repository.",
                      unreachable = "! Could not reach GitHub. Check the connection and try again.";
    struct Case { support::Reply reply; std::string answer; };
    // A foreign page is an error, while a foreign file above fell back to the known release. The
    // redirect leads to a host whose name merely begins with the right one, and is not followed.
    for (auto& [reply, answer] : {
             Case{release_of_ares("v150", "somebody/else", ares), foreign},
             Case{{302, "", {{"Location", "https://api.github.com.example/repos/ares/releases/latest"}}}, unreachable},
             Case{{200, "<html>"}, "! GitHub returned invalid release information."},
             Case{{.fault = support::Reply::Fault::headless}, unreachable},
             Case{{.fault = support::Reply::Fault::hangs_up}, unreachable}}) {
        library.service.script(latest_ares, reply);
        CHECK(library.check_ares().starts_with(answer));
        CHECK(text_in(library.folder / "releases-v1.json") == stored);
    }
}

TEST_CASE("one followed game that cannot be checked does not keep the others waiting") {
    Library library;
    library.prefer([](preferences::PreferencesDocument& next) {
        next.settings.offline = false;
        // Compared with a string_view because game is a plain pointer here, and two pointers would
        // be compared by address.
        for (auto game : {"angband", "ares", "stella"}) next.games[game].followed = game != std::string_view("stella");
    });
    // Nothing is scripted for angband, so its check fails. The error is listed and ares is checked
    // all the same.
    CHECK(ask(library.states, "check_followed_releases") ==
          R"({"checked":1,"available":0,"errors":["angband: The developer has not published a release on this )"
          R"(project's selected channel yet."]})");
    CHECK(library.stored("ares") == "v149");
    CHECK(library.stored("stella") == "-");

    const char* latest_angband = "GET https://api.github.com/repos/angband/angband/releases/latest";
    // The player goes offline while the first request is under way. Its own error is still
    // reported, but the loop stops before ares, so none is checked.
    library.service.script(latest_angband, [&](const support::Asked&) {
        library.prefer([](preferences::PreferencesDocument& next) { next.settings.offline = true; });
        return support::Reply{502};
    });
    CHECK(ask(library.states, "check_followed_releases") ==
          R"({"checked":0,"available":0,"errors":["angband: GitHub returned HTTP 502.",)"
          R"("Stopped: offline mode was enabled."]})");
}
