/*
 * Lets a scripted website ask a computer for installs and follows each request until its end is
 * reported. A call of look() polls the website, compares every request with the official package,
 * has it admitted and puts it into the download queue; later calls tell the website about
 * progress. This happens only while the computer is offered through configure. The last test runs
 * the same path with the built-in site and a whole player.
 */
#include "downloads/remote_installs.h"
#include "base/clock.h"
#include "catalogue/games.h"
#include "catalogue/official.h"
#include "downloads/queue.h"
#include "json/read.h"
#include "preferences/document.h"
#include "support/local_service.h"
#include "support/player.h"
#include "support/profile.h"
#include "support/soon.h"
#include <cstring>
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace downloads;
using support::Asked, support::Reply;

namespace {

Reply reply(json::Object members) { return {200, json::compact(json::Value(std::move(members)))}; }

// A computer, and a website that says what the test wants.
struct Home : Profile {
    // The order of these members matters: the client needs the service's endpoints, and the
    // installs need the client.
    support::LocalService service{{.folder = folder.path, .hosts = {"api.github.com"}}};
    net::Client client{service.endpoints()};
    RemoteInstalls installs{store, client};
    const std::string device = Uuid::random().text();
    const catalogue::ReleaseInfo release = catalogue::reviewed_official_release("dolphin").value();
    // The answer to the next poll. Tests change it in place, and the script below builds its reply
    // from it anew at each request.
    json::Object poll{{"enabled", true}, {"requests", json::Array()}, {"tracked", json::Array()}};

    // Starts online and signed in, with a website that agrees to everything. The scripts hold a
    // pointer to this object, so it has to stay where it is.
    Home() {
        change([](auto& next) { next.settings.offline = false; });
        sign_in();
        service.script("GET /api/remote-install/poll", [this](const Asked&) { return reply(poll); });
        // Repeats the label it was sent and grants two hours from now. Switching off is answered
        // without label or time.
        service.script("POST /api/remote-install/configure", [this](const Asked& asked) {
            const auto data = json::read<json::Value>(asked.body).value();
            if (!*data.find<bool>("enabled")) return reply({{"enabled", false}});
            return reply({{"enabled", true}, {"label", *data.find("label")}, {"until", now_unix_ms() + 7'200'000}});
        });
        admit([](auto&) {});
    }
    // Requests name the computer by this id. The refresh token stands for a sign-in that is
    // remembered, without which configure refuses.
    void sign_in() {
        auto core = store.lock();
        (*core)->sessions->account->authorization_id = device;
        (*core)->sessions->account->refresh_token = "refresh";
    }
    void change(auto&& edit) { REQUIRE((*store.lock())->preferences->change(edit)); }
    // A request in which every field fits the official package and this computer, and which lasts
    // a minute. Tests spoil one field at a time.
    json::Object request() const {
        const auto& asset = release.assets.at(0);
        return {{"id", Uuid::random().text()}, {"deviceId", device}, {"gameId", "dolphin"},
                {"releaseTag", release.tag}, {"assetId", asset.id}, {"archiveSha256", *asset.sha256},
                {"expiresAt", now_unix_ms() + 60'000}};
    }
    void ask(json::Array requests) { poll["requests"] = std::move(requests); }
    // What the website hands out, with a change.
    void admit(std::function<void(json::Object&)> edit) {
        // The edit is captured by value because the script is used long after this call has
        // returned.
        service.script("POST /api/remote-install/admit", [this, edit](const Asked& asked) {
            const auto id = *json::read<json::Value>(asked.body)->find("id");
            for (auto& one : std::get<json::Array>(poll["requests"]))
                if (*one.find("id") == id) {
                    // A copy, so what is admitted can differ from what the poll has offered.
                    auto admitted = std::get<json::Object>(one);
                    edit(admitted);
                    return reply({{"request", std::move(admitted)}});
                }
            return Reply{404, "{}"};
        });
    }
    std::size_t asked(std::string_view action) const {
        return service.asked(fmt::format("POST /api/remote-install/{}", action)).size();
    }
    std::vector<Job> jobs() { return (*store.lock())->downloads->jobs(); }
    std::string configure(bool enabled, const std::string& label = "Desk") {
        auto view = installs.configure(enabled, label);
        return view ? json::compact(*view) : view.error().text;
    }
    RemoteInstallView settings() { return remote_install_settings(**store.lock()); }
};

std::string id_of(const json::Object& request) { return std::get<std::string>(request.at("id")); }

}

TEST_CASE("a computer is offered by its name, and can always be taken back") {
    Home home;
    const std::string bad_name = "Enter a PC name of up to 48 characters.",
                      not_remembered = "Connect Tolvu and sign in with Remember this PC to change remote installs.";
    // One character too many, nothing but blanks, and a control character.
    for (auto name : {std::string(49, 'a'), std::string("  "), std::string("a\tb")})
        CHECK(home.configure(true, name) == bad_name);
    ::setenv("COMPUTERNAME", "De\xc2\x85s\tk\x7f ü ", true);
    // The suggested name drops control characters and the blank at the end, while a name that is
    // typed in is refused for them.
    CHECK(home.settings().default_label == "Desk ü");
    ::unsetenv("COMPUTERNAME");
    std::string umlauts;
    // These 48 characters take 96 bytes in UTF-8, so the limit counts characters. The blanks
    // around them are trimmed first.
    for (int i = 0; i < 48; ++i) umlauts += "ü";
    CHECK(home.configure(true, " " + umlauts + " ").contains(umlauts));
    CHECK(home.settings().enabled);
    {
        // The offer ends by itself after the granted two hours, but the name is kept for the next
        // time.
        ClocksAhead later(std::chrono::hours(2));
        CHECK_FALSE(home.settings().enabled);
        CHECK(home.settings().label == umlauts);
    }
    CHECK(home.configure(false, "") == R"({"enabled":false,"label":null,"until":null})");
    CHECK(text_in(home.folder / "remote-install-v1.json") == "null");

    REQUIRE(home.configure(true).contains("Desk"));
    home.service.script("POST /api/remote-install/configure", {503, "{}"});
    CHECK(home.configure(true) == "The PC could not be enabled. Try again when Tolvu is online.");
    // The failed renewal leaves the earlier offer in force.
    CHECK(home.settings().enabled);
    // Taking the offer back works here first. The website's failure is reported but does not undo
    // it.
    CHECK(home.configure(false) == "Requests have stopped on this PC. The website could not be updated.");
    CHECK_FALSE(home.settings().enabled);
    home.service.script("POST /api/remote-install/configure", [&](const Asked&) {
        // The sign-in changes while the request is under way, so the answer belongs to somebody
        // else's session and is thrown away.
        ++(*home.store.lock())->sessions->identity;
        return reply({{"enabled", true}, {"label", "Desk"}, {"until", now_unix_ms() + 1000}});
    });
    CHECK(home.configure(true) == "The Windows sign-in changed. Reopen remote install settings.");
    // Without an end time the setting is not accepted.
    home.service.script("POST /api/remote-install/configure", reply({{"enabled", true}, {"label", "Desk"}}));
    CHECK(home.configure(true) == "Tolvu received an invalid device setting.");
    (*home.store.lock())->sessions->account->refresh_token.reset();
    CHECK(home.configure(true) == not_remembered);
    CHECK(home.configure(false) == not_remembered);
}

TEST_CASE("a request becomes a download once, and the website hears how it ends") {
    Home home;
    const auto request = home.request();
    home.ask({request});
    CHECK(home.installs.look());
    CHECK(home.service.asked().empty());                      // nobody offered this computer
    REQUIRE(home.configure(true).contains("Desk"));
    // The website still lists the request at the second look. It is told again that the request is
    // queued, but no second download is made.
    for (int i = 0; i < 2; ++i) CHECK(home.installs.look());
    REQUIRE(home.jobs().size() == 1);
    CHECK(home.jobs()[0].id == "download-remote-" + id_of(request));
    CHECK(home.asked("queued") == 2);

    // Lets the website name the status it knows and returns the last one it was told. Reports add
    // up over the test, so an empty result means that none was ever sent.
    const auto track = [&](const char* known) {
        home.ask({});
        home.poll["tracked"] = json::Array{json::Object{{"id", id_of(request)}, {"status", known}}};
        CHECK(home.installs.look());
        const auto told = home.service.asked("POST /api/remote-install/progress");
        return told.empty() ? "" : *json::read<json::Value>(told.back().body)->find<std::string>("status");
    };
    const auto set = [&](Status status) {
        (*home.store.lock())->downloads->stored.touch([&](Document& now) { now.jobs.at(0).status = status; });
    };
    CHECK(track("queued") == "");
    set(Status::verifying);
    // Verifying is told as installing, so a website that already knows this hears nothing.
    CHECK(track("installing") == "");
    CHECK(track("queued") == "installing");
    set(Status::complete);
    REQUIRE(home.configure(false) == R"({"enabled":false,"label":null,"until":null})");
    // The job is gone and the offer withdrawn, but the end noted by clearing is still enough to
    // report the install.
    REQUIRE(clear_finished_downloads(*(*home.store.lock())->downloads));
    CHECK(home.jobs().empty());
    CHECK(track("installing") == "installed");
    ClocksAhead later(std::chrono::hours(49));
    CHECK_FALSE(has_recent_remote_activity(*(*home.store.lock())->downloads));
}

TEST_CASE("what is not exactly a reviewed package for this computer is never installed") {
    Home home;
    REQUIRE(home.configure(true).contains("Desk"));
    struct Lie { const char* field; json::Value value; };
    // Each entry spoils one field of a good request. The last adds a field that such a request
    // does not have, as this package has no dependency.
    for (auto& [field, value] : {Lie{"deviceId", Uuid::random().text()}, Lie{"expiresAt", now_unix_ms() - 1},
                                 Lie{"id", "d9428888-122b-11e1-b85c-61cd3cbb3210"}, Lie{"gameId", "gone"},
                                 Lie{"releaseTag", "other"}, Lie{"assetId", -1},
                                 Lie{"archiveSha256", std::string(64, 'A')},
                                 Lie{"dependencySha256", std::string(64, 'a')}}) {
        CAPTURE(field);
        auto request = home.request();
        request[field] = value;
        home.ask({request});
        CHECK(home.installs.look());
    }
    // All were turned down as soon as they were polled, before the website was asked to admit
    // them.
    CHECK(home.asked("admit") == 0);

    home.ask({home.request()});
    // What is admitted is compared again. This one lasts 1,000 seconds where the request had 60,
    // so no download comes of it.
    home.admit([](auto& admitted) { admitted["expiresAt"] = now_unix_ms() + 1'000'000; });
    CHECK(home.installs.look());
    // The offer is withdrawn between the question and the answer, and the admitted request must
    // not be queued any more.
    home.admit([&](auto&) { CHECK(home.configure(false).contains("false")); });
    CHECK_FALSE(home.installs.look());                        // the player took the offer back meanwhile
    CHECK(home.asked("admit") == 2);
    CHECK(home.jobs().empty());

    home.admit([](auto& admitted) { admitted["gameId"] = "gone"; });
    REQUIRE(home.configure(true).contains("Desk"));
    home.ask({home.request(), home.request(), home.request(), home.request(), home.request()});
    CHECK(home.installs.look());
    // Two were asked before, so four of the five requests went out: one look admits no more than
    // that.
    CHECK(home.asked("admit") == 6);
    // An entry that lacks nearly everything makes the look itself fail, unlike a complete request
    // that does not fit.
    home.ask({json::Object{{"id", "x"}}});
    CHECK_FALSE(home.installs.look());
    home.ask({});
    // The website has ended the offer, so the computer forgets its own, name included.
    home.poll["enabled"] = false;
    CHECK(home.installs.look());
    CHECK_FALSE(home.settings().label);
}

TEST_CASE("a click on the website installs the sample game at home") {
    if (!catalogue::find_game("paper-boats")) return;         // a build for players
    Player player;
    REQUIRE(player("remote_install_configure", R"({"enabled":true,"label":"Desk"})").contains("Desk"));
    // The service wants the bare host, so the scheme in front is cut off.
    const auto site = player.service.endpoints()->site.substr(std::strlen("http://"));
    const auto page = [&] { return player.service.answer({.method = "GET", .host = site, .path = "/installs"}).body; };
    // Finds where the computer's id begins in the form of the page. The id is a UUID, hence the 36
    // characters taken below.
    const auto at = page().find("name=\"computer\" value=\"") + std::strlen("name=\"computer\" value=\"");
    const auto form = "computer=" + page().substr(at, 36) + "&game=paper-boats";
    const auto click = [&] {
        return player.service.answer({.method = "POST", .host = site, .path = "/installs", .body = form}).status;
    };
    CHECK(click() == 303);
    REQUIRE(player("remote_install_configure", R"({"enabled":true,"label":"Desk"})").contains("Desk"));  // looks at once
    // The computer works in the background, so the page is asked again until the request has been
    // picked up.
    CHECK(soon([&] { return !page().contains("Waiting for the computer"); }));
    CHECK(click() == 303);
    CHECK_FALSE(page().contains("Waiting for the computer")); // what is under way is not asked for again
    // The version shows up in the snapshot once the install is through, which also takes a while.
    CHECK(soon([&] {
        return player("snapshot", R"({"includeReleases":false})").contains(R"("versionLabel":"v1.1.0")");
    }));
}
