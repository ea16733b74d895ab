/*
 * Drives the community client against a local server and compares, as plain text, what was sent
 * and what the caller gets back. Service ties the two together: calling it sends one action and
 * returns the answer or refusal as a string, and last() renders the newest request that the server
 * recorded. Tables of cases feed these two, first with requests that go out, then with ones
 * refused before sending, then with scripted replies, broken connections included. A reply has to
 * be scripted before the call that should meet it. Archives of saves have their own download
 * function and are tested last.
 */
#include "service/requests.h"
#include "base/base64.h"
#include "base/clock.h"
#include "base/version.h"
#include "commands/command.h"
#include "json/read.h"
#include "support/folder.h"
#include "support/local_service.h"
#include "support/pictures.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace account;
using support::Asked, support::LocalService, support::Reply;
using Fault = Reply::Fault;

namespace {

// TemporaryFolder stands first because bases are built in order and LocalService is handed its
// path. The client comes after both, so endpoints() is usable by the time it is built.
struct Service : TemporaryFolder, LocalService {
    Service() : LocalService({path}) {}
    net::Client client{endpoints()};

    // The answer's text, or "! " and the refusal.
    std::string operator()(const Area& area, std::string action, json::Value data = json::Object(),
                           net::Seconds patience = net::Seconds(20)) {
        // The token is the same 64 letters that last() looks for when it prints [session].
        const service::Request request{std::move(action), std::move(data), std::string(64, 'a'), patience};
        const auto answer = service::send_community_request(client, area, request);
        // Compact JSON cannot begin with an exclamation mark, so the prefix keeps a refusal apart
        // from any answer, even one that is a bare string.
        return answer ? json::compact(*answer) : "! " + commands::detail::told(answer.error()).text;
    }
    // The request as it came, with the headers that tell something.
    std::string last() {
        // back() needs at least one recorded request, so call this only after one has reached the
        // server.
        const Asked asked = this->asked().back();
        std::string text = asked.method + " " + asked.path + (asked.query.empty() ? "" : "?" + asked.query);
        // The token appears only as a tag, and only if it arrived unchanged. A missing or altered
        // one leaves the tag out and breaks the comparison.
        if (asked.header("x-quellspire-session") == std::string(64, 'a')) text += " [session]";
        for (auto* name : {"x-tolvu-friend-activity", "x-tolvu-archive-delivery"})
            if (auto value = asked.header(name); !value.empty()) text += " [" + value + "]";
        // A JSON body follows after a space, any other body without one. The expected GET lines
        // end at their address or tags, so they match only if no body was sent.
        return text + (asked.header("content-type") == "application/json" ? " " + asked.body : asked.body);
    }
};

json::Value data_of(std::string_view text) { return json::read<json::Value>(text).value(); }
// The braces, quotes, colon and key of {"a":""} take 8 bytes, so the compact text has exactly the
// size asked for: 10'001 gives 9'993 letters. A size below 8 would wrap, as the subtraction is
// unsigned.
json::Value data_of_size(std::size_t bytes) { return json::Object{{"a", std::string(bytes - 8, 'x')}}; }

}

TEST_CASE("an action's route decides its method, its address and what goes along") {
    Service service;
    struct Case { const Area& area; const char *action, *data, *sent; };
    // One action can take several routes by its data: profile with a handle is a GET, with
    // revision and bio a PUT. Fields that a route has no use for are dropped without a refusal,
    // such as accountKey or a page of -2. Query fields need not keep the order of the data: q is
    // given before handle but sent after it. A token is handed over each time, so a line without
    // [session] means that the client held it back for that route.
    for (auto& [area, action, data, sent] : {
        Case{hub, "profile", R"({"q":"a b&c","handle":"robin","revisions":1})",
             "GET /api/hub/profile?handle=robin&q=a+b%26c [session]"},
        Case{hub, "profile", R"({"revision":null,"bio":"Hi"})",
             R"(PUT /api/hub/profile [session] {"bio":"Hi","revision":null})"},
        Case{hub, "avatar", R"({"remove":false})",
             R"(POST /api/hub/avatar [session] {"remove":false})"},
        Case{hub, "year-recap", R"({"year":2025,"accountKey":7})", "GET /api/hub/year-recap?year=2025 [session]"},
        Case{hub, "community-game-tags", R"({"view":"discovery-index"})",
             "GET /api/hub/community-game-tags?view=discovery-index"},
        Case{hub, "community-game-tags", R"({"view":"discovery-index","action":"add"})",
             R"(POST /api/hub/community-game-tags [session] {"action":"add","view":"discovery-index"})"},
        Case{friends, "snapshot", R"({"page":2})", "GET /api/friends/snapshot [session] [gallery-v1]"},
        Case{creators, "snapshot", R"({"page":2,"head":1.5})", "GET /api/creators/snapshot?head=1.5 [session]"},
        Case{creators, "catalogue-profiles", R"({"page":2})", "GET /api/creators/catalogue-profiles?page=2 [session]"},
        Case{creators, "catalogue-profiles", R"({"page":-2})", "GET /api/creators/catalogue-profiles [session]"},
        Case{guides, "draft-history", R"({"revision":"3","after":"x","id":"g"})",
             "GET /api/guides/draft-history?id=g&revision=3 [session]"},
        Case{guides, "illustration", R"({"submission":"s","edition":2})",
             "GET /api/guides/illustration?edition=2 [session]"},
        Case{guides, "illustration", R"({"submission":"s","edition":2,"view":"submission"})",
             "GET /api/guides/illustration?view=submission&submission=s [session]"},
        Case{forums, "snapshot", R"({"q":7,"kind":"help"})", "GET /api/forums/snapshot?kind=help [session]"},
        Case{overlay_notes, "get", R"({"gameId":"angband"})",
             "GET /api/overlay-notes/notebook?gameId=angband [session]"},
        Case{overlay_notes, "put", "{}", "POST /api/overlay-notes/notebook [session] {}"},
        Case{collectibles, "identity", R"({"id":"x"})", "GET /api/collectibles/identity [session]"},
        Case{marketplace, "workshop-reviews", R"({"sort":"new"})", "GET /api/marketplace/workshop-reviews?sort=new"},
        Case{marketplace, "history", R"({"revision":5,"id":"x"})",
             "GET /api/marketplace/history?id=x&revision=5 [session]"},
        Case{marketplace, "saved-searches", "{}",
             "GET /api/marketplace/saved-searches?originalDataFilter=1&releaseFilter=1 [session]"},
        Case{marketplace_packages, "preview-download", "{}",
             "POST /api/marketplace/preview-download [session] [vps-v1] {}"},
        Case{marketplace_packages, "workshop-download", "{}",
             "POST /api/marketplace/workshop-download [vps-v1] {}"}}) {
        // The answer is ignored here. If an action were refused before sending, last() would still
        // show the request of the row before, and the comparison would fail.
        service(area, action, data_of(data));
        CHECK(service.last() == sent);
    }
    // last() leaves the user agent out, so it is checked separately, on the request of the final
    // row.
    CHECK(service.asked().back().header("user-agent") == agent());
}

TEST_CASE("what may not be sent is refused before anybody is asked") {
    Service service;
    const std::string too_large = "! The community request is too large or invalid.";
    // With T1_ in front this makes 503 characters, which are refused beside the sort "new" but
    // sent beside "title" further down.
    const std::string x500(500, 'x');
    struct Case { const Area& area; const char* action; json::Value data; std::string refusal; };
    // Limits belong to the action, not to the area: my-plans refuses 10'001 bytes, while
    // directory, also in playtests, sends 24'500 below. Names are bound to their area too:
    // marketplace refuses workshop-download, which marketplace_packages sends. Marketplace history
    // wants its revision as a number, so the text "5" is refused, and so is 1'000'000'001. An
    // empty field name gets a refusal of its own instead of being dropped.
    for (auto& [area, action, data, refusal] : {
        Case{hub, "Snapshot", {}, "! Unknown community action."},
        Case{forums, "reply lock", {}, "! Unknown discussion action."},
        Case{marketplace, "workshop-download", {}, "! Choose an available marketplace listing action."},
        Case{automatic_cloud_saves, "export", {}, "! Unknown automatic cloud save action."},
        Case{hub, "snapshot", nullptr, too_large},
        Case{hub, "report", json::Array{}, too_large},
        Case{playtests, "my-plans", data_of_size(10'001), too_large},
        Case{creators, "update-comments", data_of_size(24'001), too_large},
        Case{marketplace, "preview-report-send", data_of_size(40'001), too_large},
        Case{collectibles, "craft", data_of_size(12'001), "! Collection request is too large."},
        Case{forums, "snapshot", json::Object{{"q", std::string(321, 'x')}}, "! That search is too long."},
        Case{marketplace, "catalogue", json::Object{{"sort", "new"}, {"after", "T1_" + x500}},
             "! That search is too long."},
        Case{marketplace, "listing-reviews", json::Object{{"", "x"}}, "! Choose a supported marketplace query field."},
        Case{marketplace, "preview-inbox-summary", json::Object{{"", "x"}},
             "! Choose a supported marketplace query field."},
        Case{marketplace, "history", json::Object{{"revision", "5"}}, "! Choose a current listing revision."},
        Case{marketplace, "history", json::Object{{"before", std::int64_t{0}}},
             "! Choose a current listing-history cursor."},
        Case{marketplace, "history", json::Object{{"revision", std::int64_t{1'000'000'001}}},
             "! Choose a current listing revision."},
        Case{marketplace, "history", json::Object{{"q", true}}, "! Choose a valid marketplace query value."}})
        CHECK(service(area, action, data) == refusal);
    // All rows share one service, so a request from any of them would show here. This also means
    // that the count below starts at zero.
    CHECK(service.asked().empty());

    // These must go out although they resemble refused rows. Their answers are not looked at:
    // three recorded requests prove that none was held back.
    service(playtests, "directory", data_of_size(24'500));
    service(creators, "update-delete", data_of_size(64'000));
    service(marketplace, "catalogue", json::Object{{"sort", "title"}, {"after", "T1_" + x500}});
    CHECK(service.asked().size() == 3);
}

TEST_CASE("a session is never sent to an address without encryption") {
    Service service;
    // This is a copy, so pointing community at the site address leaves the service's own endpoints
    // as they were. The client under test is the one built on the copy, not service.client.
    auto endpoints = *service.endpoints();
    endpoints.community = endpoints.site;
    net::Client client(std::make_shared<net::Endpoints>(endpoints));
    const auto answer = service::send_community_request(client, hub, {"snapshot", json::Object(), std::string(64, 'a')});
    CHECK(answer.error().text == "Could not open the community connection.");
    // The error alone would not be enough, since a request that failed after being sent would
    // already have given the session away.
    CHECK(service.asked().empty());
}

TEST_CASE("a page knows a refusal from an answer that got lost") {
    Service service;
    // The code tells whether the service decided. A 409 without a code becomes "refused" and a
    // code in the body is passed on, but a 503 or a lost answer leaves it empty, because the reply
    // may or may not have been carried out.
    for (auto& [reply, code] : {std::pair(Reply{409, "{}"}, "refused"), std::pair(Reply{503, "{}"}, ""),
                                std::pair(Reply{404, R"({"code": "not_found"})"}, "not_found"),
                                std::pair(Reply{200, "{}", {}, Fault::hangs_up}, "")}) {
        service.script("POST /api/forums/reply", reply);
        // A new client for each row keeps whatever the previous one held, such as a connection
        // that was hung up, out of this one.
        net::Client client(service.endpoints());
        CHECK(service::send_community_request(client, forums, {"reply"}).error().code == code);
    }
}

TEST_CASE("whatever the service answers, the page gets a value or a sentence, in time") {
    Service service;
    const std::string unconfirmed = "! The community service could not confirm this request. "
                                    "Your unsaved work is kept in this window.",
                      unreadable = "! Could not read the community response.",
                      too_large = "! The community response was too large.",
                      unexpected = "! The community service returned an unexpected response.",
                      no_picture = "! The community service returned an unexpected image.";
    // The two quotes count towards the size, so text(524'289) is a valid JSON string of 512 KiB
    // and one byte.
    auto text = [](std::size_t bytes) { return "\"" + std::string(bytes - 2, 'x') + "\""; };
    // Gives two bytes for each level. 200'000 levels are 400'000 bytes, less than the 524'289
    // refused for size, so that row is refused for its depth, and reading it must not exhaust the
    // stack.
    auto nested = [](int levels) { return std::string(levels, '[') + std::string(levels, ']'); };
    const net::Headers webp{{"Content-Type", "image/webp"}};

    struct Case { const Area& area; const char* action; Reply reply; std::string answer; };
    // The sentence depends on how far the exchange got: no answer is unconfirmed, a body that
    // breaks off is unreadable, a complete but unusable one is unexpected. Size limits vary with
    // action and status: library-preferences takes 524'289 bytes with 200 but not with 404. In
    // forums the code picks the form of a refusal: thread_locked comes as JSON with its status,
    // locked as the bare sentence. A redirect is reported as a 302 and not followed.
    for (auto& [area, action, reply, answer] : {
        Case{hub, "snapshot", {200, R"( {"b":1,"a":[1.0]} )"}, R"({"a":[1.0],"b":1})"},
        Case{hub, "snapshot", {200, "null"}, "null"},
        Case{hub, "snapshot", {200, ""}, unexpected},
        Case{hub, "snapshot", {200, "<html>"}, unexpected},
        Case{hub, "snapshot", {200, nested(127)}, nested(127)},
        Case{hub, "snapshot", {200, nested(128)}, unexpected},
        Case{hub, "snapshot", {200, nested(200'000)}, unexpected},
        Case{hub, "snapshot", {200, text(524'289)}, too_large},
        Case{hub, "library-preferences", {200, text(524'289)}, text(524'289)},
        Case{hub, "library-preferences", {404, text(524'289)}, too_large},
        Case{hub, "snapshot", {200, "{}", {}, Fault::silent}, unconfirmed},
        Case{hub, "snapshot", {200, "{}", {}, Fault::hangs_up}, unconfirmed},
        Case{hub, "snapshot", {200, "220 ready", {}, Fault::headless}, unconfirmed},
        Case{hub, "snapshot", {200, text(1'000), {}, Fault::cut_off}, unreadable},
        Case{hub, "snapshot", {200, text(1'000), {}, Fault::stalls}, unreadable},
        Case{hub, "snapshot", {302, "{}", {{"Location", "/api/hub/profile"}}},
             R"(! {"code":"request_failed","message":"The community request failed.","status":302})"},
        Case{hub, "snapshot", {403, R"({"error":"Not you."})"},
             R"(! {"code":"request_failed","message":"Not you.","status":403})"},
        Case{guides, "snapshot", {409, R"({"error":7,"code":"gone"})"},
             R"(! {"code":"gone","message":"The community request failed.","status":409})"},
        Case{forums, "snapshot", {409, R"({"error":"Locked.","code":"thread_locked"})"},
             R"(! {"code":"thread_locked","message":"Locked.","status":409})"},
        Case{forums, "snapshot", {409, R"({"error":"Locked.","code":"locked"})"}, "! Locked."},
        Case{community_groups, "snapshot", {500, "[]"}, "! The community request failed."},
        Case{collectibles, "snapshot", {500, "<html>"}, "! The collection service returned an unexpected response."},
        Case{collectibles, "snapshot", {409, R"({"error":"Traded.","code":"trade_resolved"})"},
             R"(! {"code":"trade_resolved","message":"Traded.","status":409})"},
        Case{project_media, "account", {200, "", {}, Fault::hangs_up},
             "! The media service could not confirm this request. "
             "Keep your current work and use its recovery controls before submitting again."},
        Case{hub, "avatar", {200, png(4, 4), webp},
             fmt::format(R"({{"dataUrl":"data:image/webp;base64,{}"}})", base64(png(4, 4)))},
        Case{hub, "avatar", {200, png(4, 4), {{"Content-Type", "image/webp; q=1"}}}, no_picture},
        Case{hub, "avatar", {200, "RIFF", webp}, no_picture},
        Case{hub, "avatar", {200, png_without_pixels(16'383, 16'383), webp}, no_picture},
        Case{hub, "avatar", {200, std::string(65'537, 'x'), webp}, too_large},
        Case{hub, "avatar", {404, R"({"error":"None."})"},
             R"(! {"code":"request_failed","message":"None.","status":404})"},
        Case{curators, "media", {200, "{}"}, no_picture}}) {
        CAPTURE(area.name);
        // Empty data makes these actions go out as GET. The address is built from area and action,
        // which does not fit every route: overlay_notes sends its get action to notebook, so such
        // a row would miss its reply.
        service.script(fmt::format("GET /api/{}/{}", area.name, action), reply);
        const auto start = steady_now();
        // These two faults keep the client waiting until its patience runs out, so they get a
        // short one. For the other rows 20 seconds is only a ceiling.
        const bool ends_by_time = reply.fault == Fault::silent || reply.fault == Fault::stalls;
        auto ends_with = [&](double patience) {
            return service(area, action, json::Object(), net::Seconds(patience)) == answer;
        };
        bool ends_well = ends_with(ends_by_time ? 0.3 : 20);
        // A stalled row expects the sentence for a body that broke off. If 0.3 seconds pass before
        // the answer has begun, the client reports the request as unconfirmed instead, hence the
        // second attempt with more time.
        if (reply.fault == Fault::stalls && !ends_well) ends_well = ends_with(5);       // busy machines begin later
        CHECK(ends_well);
        // The bound lies below the patience of 20 seconds, so a client that sits out its patience
        // on a broken connection fails here. A stalled row that needs both attempts, 0.3 and 5
        // seconds, still fits.
        CHECK(steady_now() - start < std::chrono::seconds(15));
    }
    // The same fault gave account a different sentence above. An upload may have arrived in spite
    // of the lost answer, so this one points to the original upload record.
    service.script("POST /api/project-media/upload-complete", {200, "", {}, Fault::hangs_up});
    CHECK(service(project_media, "upload-complete") ==
          "! The media service could not confirm this transfer. "
          "Use the original upload record to retry or check the result.");
    // The size that is too large for the picture is accepted in the JSON answer to a change.
    // Comparing lengths is enough, as the refusal sentences are far shorter than 65'537
    // characters.
    service.script("POST /api/hub/avatar", {200, text(65'537)});
    CHECK(service(hub, "avatar", json::Object{{"remove", true}}).size() == 65'537);
}

TEST_CASE("an archive of saves is taken only from the account that it belongs to") {
    Service service;
    const std::string key(32, 'b'), other = "The connected account changed.";
    auto zip = [&](std::string type, std::string account) {
        return net::Headers{{"Content-Type", type}, {"X-Tolvu-Account-Key", account}};
    };
    struct Case { Reply reply; std::string outcome; };
    // The call below allows 5 bytes, so "12345" passes and "123456" does not. An archive needs
    // status 200, the exact type and the exact account key: capital letters or a missing header
    // count as another account. A transfer that breaks off is named by what was being read, the
    // response with 404 and the archive with 200.
    for (auto& [reply, outcome] : {
        Case{{200, "12345", zip("application/zip", key)}, "12345"},
        Case{{200, "123456", zip("application/zip", key)}, "The cloud save archive is too large."},
        Case{{200, "12345", zip("application/zip", std::string(32, 'B'))}, other},
        Case{{200, "12345", {{"Content-Type", "application/zip"}}}, other},
        Case{{200, "12345", zip("application/zip; v=1", key)},
             "The cloud save service returned an unexpected response."},
        Case{{201, "12345", zip("application/zip", key)}, "The cloud save service returned an unexpected response."},
        Case{{404, R"({"error":"No saves."})"}, "No saves."},
        Case{{404, "\"" + std::string(9'000, 'x') + "\""}, "The cloud save service returned an unexpected response."},
        Case{{404, "{", {}, Fault::cut_off}, "Could not read the cloud save response."},
        Case{{200, "12345", zip("application/zip", key), Fault::cut_off}, "Could not read the cloud save archive."},
        Case{{200, "", {}, Fault::hangs_up}, "Could not download the cloud save archive. Try again."}}) {
        service.script("POST /api/cloud-saves/export-all", reply);
        const auto archive = service::download_cloud_save_archive(service.client, "angband", key, std::string(64, 'a'), 5);
        // Only the beginning is compared, so an error may go on after the expected sentence. An
        // empty outcome would match anything, so each row needs some text.
        CHECK((archive ? *archive : archive.error().text).starts_with(outcome));
    }
    // The connection of the last row is hung up without an answer, yet its request was recorded
    // and can be checked.
    CHECK(service.last() ==
          R"(POST /api/cloud-saves/export-all [session] {"accountKey":")" + key + R"(","gameId":"angband"})");
}
