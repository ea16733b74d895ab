/*
 * Runs the release commands of the catalogue against a local service that answers in place of
 * GitHub. Each test scripts a reply, sets the player's preferences, calls a command through the
 * shared states, and then looks at the answer and at what the release cache holds. Fresh
 * preferences are offline, so a test must switch that off before a request can go out.
 */
#include "catalogue/releases.h"
#include "json/read.h"
#include "preferences/document.h"
#include "support/local_service.h"
#include "support/profile.h"
#include <doctest/doctest.h>

using namespace catalogue;

namespace {

// The order of the members matters: the service needs the folder of the base, and the client is
// built from the endpoints of the service, so each must exist before the next.
struct Library : Profile {
    support::LocalService service{{.folder = folder.path, .hosts = {"api.github.com"}}};
    net::Client client{service.endpoints()};

    Library() { states.add(client); }
    // The page and the download are both built from the one repository name, so a release
    // published here belongs to its project. The digest is 64 hex digits, the length of a SHA-256.
    void publish(std::string repository, std::string tag) {
        const std::string page = "https://github.com/" + repository + "/releases/";
        service.script("GET https://api.github.com/repos/" + repository + "/releases/latest", support::Reply{200,
            R"({"id": 5, "tag_name": ")" + tag + R"(", "html_url": ")" + page + "tag/" + tag + R"(", "assets": [{"id": 7, "name": "ares-windows-x64.zip",
                "size": 10, "digest": "sha256:)" + std::string(64, 'a') + R"(", "browser_download_url": ")" + page + "download/" + tag + R"(/a.zip"}]})"});
    }
    // The lock is a temporary that ends with the statement, so a command called next can take the
    // store.
    void prefer(auto change) { CHECK((*store.lock())->preferences->change(change)); }
    std::string stored(std::string_view game) {
        // Gives "-" for a game without a stored release, so that absence can be compared like a
        // tag.
        return *store.read([&](const Core& core) { auto* release = core.releases->find(game); return release ? release->tag : std::string("-"); });
    }
};

}

TEST_CASE("releases are checked only with the player's leave, and what was checked is remembered") {
    Library library;
    library.publish("ares-emulator/ares", "v149");
    CHECK(ask(library.states, "check_release", R"({"gameId": "ares"})") == "! Enable online features in Settings to contact GitHub.");
    CHECK(ask(library.states, "check_followed_releases") == "! Enable online features to check followed projects.");
    library.prefer([](preferences::PreferencesDocument& next) { next.settings.offline = false; });
    // The player follows no game yet, so nothing is checked although the service has a release
    // ready.
    CHECK(ask(library.states, "check_followed_releases") == R"({"checked":0,"available":0,"errors":[]})");

    auto release = json::read<ReleaseInfo>(ask(library.states, "check_release", R"({"gameId": "ares"})"));
    REQUIRE(release);
    CHECK(release->assets.at(0).managed);
    CHECK(library.stored("ares") == "v149");
    CHECK(ask(library.states, "check_release", R"({"gameId": "gone"})") == "! Unknown PC catalogue project.");
}

TEST_CASE("a release host that answers wrongly changes nothing that was stored") {
    Library library;
    library.publish("ares-emulator/ares", "v149");
    library.prefer([](preferences::PreferencesDocument& next) { next.settings.offline = false; });
    CHECK(ask(library.states, "check_release", R"({"gameId": "ares"})").starts_with("{"));
    // The whole file is kept as text, so that even a change which leaves the tag alone would be
    // noticed.
    const std::string latest = "GET https://api.github.com/repos/ares-emulator/ares/releases/latest",
                      stored = text_in(library.folder / "releases-v1.json");
    // Takes the repository of the page and that of the files apart, so that either can be wrong
    // while the other is right. Id, tag and digest all differ from the stored v149, so an unwanted
    // write would show.
    const auto published = [](std::string page, std::string files) {
        return support::Reply{200, R"({"id": 6, "tag_name": "v150", "html_url": "https://github.com/)" + page +
            R"(/releases/tag/v150", "assets": [{"id": 8, "name": "ares-windows-x64.zip", "size": 10, "digest": "sha256:)" +
            std::string(64, 'b') + R"(", "browser_download_url": "https://github.com/)" + files + R"(/releases/download/v150/a.zip"}]})"};
    };
    const std::string own = "ares-emulator/ares", other = "somebody/else";
    const std::string foreign = "! The release does not match its bundled repository.",
                      unreachable = "! Could not reach GitHub. Check the connection and try again.";
    struct Case { support::Reply reply; std::string answer; };
    // Only the beginning of an answer is compared, since a release that is told goes on with
    // further fields. The redirect leads to a host that merely begins with the permitted name, and
    // it must end like a lost connection.
    for (auto& [reply, answer] : {
             Case{published(other, own), foreign},
             Case{published(own, other), R"({"gameId":"ares","releaseId":6,"tag":"v150")"},       // told, but it has no file
             Case{{302, "", {{"Location", "https://api.github.com.example/repos/ares-emulator/ares/releases/latest"}}}, unreachable},
             Case{{200, "<html>"}, "! GitHub returned invalid release information."},
             Case{{.fault = support::Reply::Fault::headless}, unreachable},
             Case{{.fault = support::Reply::Fault::hangs_up}, unreachable}}) {
        // Scripting the same request again replaces the earlier reply, so each case starts from
        // the same stored v149.
        library.service.script(latest, reply);
        CHECK(ask(library.states, "check_release", R"({"gameId": "ares"})").starts_with(answer));
        CHECK(text_in(library.folder / "releases-v1.json") == stored);
        CHECK(library.stored("ares") == "v149");
    }
}

TEST_CASE("one followed game that cannot be checked does not keep the others waiting") {
    Library library;
    library.publish("ares-emulator/ares", "v149");
    library.prefer([](preferences::PreferencesDocument& next) {
        next.settings.offline = false;
        // The loop yields plain pointers, so the name is compared as a string_view, by its
        // characters and not by its address. Stella gets an entry too, but not a followed one.
        for (auto game : {"angband", "ares", "stella"}) next.games[game].followed = game != std::string_view("stella");
    });
    // Nothing is scripted for angband, so it adds its message to the errors, while ares is still
    // checked and counted as 1.
    CHECK(ask(library.states, "check_followed_releases") == R"({"checked":1,"available":0,"errors":["angband: The developer has not published a )"
        R"(release on this project's selected channel yet."]})");
    CHECK(library.stored("ares") == "v149");
    CHECK(library.stored("stella") == "-");

    // The handler runs while the request is under way, so offline mode begins between two games.
    // Angband still reports its 502, then the round stops before ares, which is why checked is 0.
    // The handler takes the store itself, so a check must not hold it while waiting for GitHub.
    library.service.script("GET https://api.github.com/repos/angband/angband/releases/latest", [&](const support::Asked&) {
        library.prefer([](preferences::PreferencesDocument& next) { next.settings.offline = true; });
        return support::Reply{502};
    });
    CHECK(ask(library.states, "check_followed_releases") ==
          R"({"checked":0,"available":0,"errors":["angband: GitHub returned HTTP 502.","Stopped: offline mode was enabled."]})");
}
