/*
 * Drives uploads of project media against a local service and looks at what arrived there, what
 * was sent and what the player is told. Creator does it through the launcher's commands: choose a
 * file, begin, then ask for the state until the transfer no longer runs. Transfers go on in the
 * background, so a test waits with end or wait_for_part before it checks a result. Scripted
 * replies make the service silent, wrong or refusing at a chosen step. The last test uses
 * uploads::Uploads without a launcher, because it changes the session in the middle of a part.
 */
#include "json/read.h"
#include "preferences/document.h"
#include "support/pictures.h"
#include "support/player.h"
#include "support/profile.h"
#include "support/project_media.h"
#include "support/soon.h"
#include "uploads/uploads.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

namespace {

constexpr const char* space = "6f1b3c52-8a0d-4e57-9c21-3d5e7a90b412";
// 5 MiB, the size in which a film is cut: 2 * part + 1 bytes make three parts, the last of a
// single byte.
constexpr std::size_t part = 5'242'880;

// Appends the length so far in hexadecimal, c, d, e, f, 10, 12 and so on, so that the parts differ
// from one another and a swapped or repeated one shows. The same start gives the same bytes:
// film(n - 1) is film(n) without its last byte.
std::string film(std::size_t size) {
    std::string content = "....ftypisom";
    while (content.size() < size) content += fmt::format("{:x}", content.size());
    content.resize(size);
    return content;
}

// A player whose launcher has synchronised its uploads once. After another start() a test has to
// send project_media_upload_sync itself.
struct Creator : Player {
    Creator() : Player("") { (*this)("project_media_upload_sync"); }

    json::Value status() { return json::read<json::Value>((*this)("project_media_upload_state")).value(); }
    // Needs at least one transfer in the list; the tests here have one at a time.
    json::Value upload() { return status().find<json::Array>("operations")->at(0); }
    std::string said(const char* member) {
        // The value is held in a variable because text points into it until it is copied.
        const json::Value one = upload();
        const auto* text = one.find<std::string>(member);
        return text ? *text : "none";
    }
    // Adds the action's name to its data and wraps both as {"data":{...}}, the form that the
    // command reads.
    std::string act(std::string_view action, json::Object data) {
        data["action"] = std::string(action);
        return (*this)("project_media_upload_action", json::compact(json::Value(json::Object{{"data", data}})));
    }
    // The id of the selection.
    std::string choose(const std::string& content) {
        // The same path is written again at each call, so a later choice replaces the content
        // behind an earlier one. The dialog's answer is given before the command that opens it.
        write_text(home / "chosen", content);
        launcher->say(fmt::format(R"({{"dialog":"{}"}})", (home / "chosen").native()));
        const auto answer = (*this)("choose_project_media");
        INFO(answer);
        const auto chosen = json::read<json::Value>(answer).value();
        return *chosen.find<std::string>("id");
    }
    void begin(const std::string& content) {
        const auto answer = act("begin", {{"selectionId", choose(content)}, {"spaceId", space}, {"projectId", "paper-boats"}});
        INFO(answer);
        // An upload that starts is answered with its id. A refusal would begin with "!" and stop
        // the test here instead of in a later wait.
        REQUIRE(answer.starts_with(R"({"id":)"));
    }
    // Its phase once it no longer runs.
    std::string end() {
        // This can follow begin or resume directly because they mark the transfer as active before
        // they answer; otherwise the former phase would be read.
        REQUIRE(soon([&] { return !*upload().find<bool>("active"); }));
        return said("phase");
    }
    void wait_for_part(std::size_t count) {
        // More parts may be confirmed between two looks, so the count is a lower bound.
        REQUIRE(soon([&] { return upload().find("confirmedParts")->whole() >= count; }));
    }
    std::string arrived() {                                   // what the service has of the only upload
        // Files with an extension in the service's folder are not the upload itself and are passed
        // over. Without an upload the result is empty.
        for (auto& file : std::filesystem::directory_iterator(home / "service/media"))
            if (!file.path().has_extension()) return text_in(file.path());
        return {};
    }
    // The parts that were sent to the service's own storage, in order.
    std::string parts_sent() {
        // The numbers are joined without a separator, which stays readable below ten parts: 123 is
        // three parts in order, and a part sent twice stands there twice.
        std::string all;
        for (auto& asked : service.asked("PUT /api/project-media/upload-part")) all += asked.field("part");
        return all;
    }
    // Being a set, it holds a repeated request once. A size of one therefore says that all
    // requests of this action bore the same key.
    std::set<std::string> keys_sent(std::string_view action) {
        std::set<std::string> keys;
        for (auto& asked : service.asked(fmt::format("POST /api/project-media/{}", action)))
            keys.insert(*json::read<json::Value>(asked.body)->find<std::string>("requestKey"));
        return keys;
    }
};

}

TEST_CASE("a picture goes to the blob store in one piece, a film to the service's own storage in parts") {
    Creator creator;
    const std::string picture = png(100, 50), long_film = film(2 * part + 1);
    SUBCASE("picture") {
        creator.begin(picture);
        CHECK(creator.end() == "ready");
        CHECK(creator.arrived() == picture);
        CHECK(creator.service.asked("PUT https://vercel.com/api/blob/").size() == 1);
        // A selection is used up by the transfer that has become ready.
        CHECK(creator.status().find<json::Array>("selections")->empty());
    }
    SUBCASE("film") {
        creator.begin(long_film);
        CHECK(creator.end() == "ready");
        CHECK(creator.arrived() == long_film);
        CHECK(creator.parts_sent() == "123");
    }
    SUBCASE("film, where the service has no storage of its own") {
        const std::string reserve = "POST /api/project-media/upload-reserve";
        // Answers once. It takes itself away first, so that answer gives the service's own reply,
        // and then renames the member rawStorage, whose name has 10 characters, so that the
        // launcher does not find it.
        creator.service.script(reserve, [&](const support::Asked& asked) {
            creator.service.unscript(reserve);
            auto reply = creator.service.answer(asked);
            reply.body.replace(reply.body.find("rawStorage"), 10, "notStorage");
            return reply;
        });
        creator.begin(long_film);
        CHECK(creator.end() == "ready");
        CHECK(creator.arrived() == long_film);
        // One request opens the multipart upload, three bring the parts and one completes it.
        CHECK(creator.service.asked("POST https://vercel.com/api/blob/mpu").size() == 5);
    }
    // The session stands in no address, and the blob store never sees it.
    const std::string session = creator.service.asked("GET /api/project-media/account")[0].header("x-quellspire-session");
    // An empty text is contained in every other, so the checks below mean something only with a
    // real session.
    REQUIRE(session.size() == 64);
    for (auto& asked : creator.service.asked()) {
        CHECK_FALSE((asked.path + asked.query).contains(session));
        CHECK((asked.host != "vercel.com" || asked.header("x-quellspire-session").empty()));
    }
}

TEST_CASE("a killed launcher goes on with the same film behind the last confirmed part") {
    Creator creator;
    const std::string content = film(3 * part);
    const std::string put = "PUT /api/project-media/upload-part";
    // The first part passes; the second is under way when the launcher goes.
    creator.service.script(put, [&](const support::Asked& asked) -> support::Reply {
        if (asked.field("part") != "1") return {.fault = support::Reply::Fault::silent};
        creator.service.unscript(put);
        auto reply = creator.service.answer(asked);
        creator.service.script(put, support::Reply{.fault = support::Reply::Fault::silent});
        return reply;
    });
    creator.begin(content);
    creator.wait_for_part(1);
    // Part 2 may or may not have reached the service by now, so this is "1" or "12". What is sent
    // after the restart is compared from here on.
    const std::string sent_before = creator.parts_sent();
    creator.start();
    // The parts pass again only after the restart, so that the former launcher could not send the
    // rest itself.
    creator.service.unscript(put);
    creator("project_media_upload_sync");
    // The record of the transfer outlives the launcher, the selected file does not.
    CHECK(creator.said("phase") == "needs-file");
    // One confirmed part counts, 5'242'880 bytes; what was sent of the second does not.
    CHECK(creator.upload().find("transferredBytes")->whole() == part);

    const std::string id = creator.said("id");
    // Resuming without a file is accepted at first and then ends in the same phase, this time with
    // a sentence for the player.
    CHECK(creator.act("resume", {{"id", id}}) == fmt::format(R"({{"id":"{}"}})", id));
    CHECK(creator.end() == "needs-file");                     // nothing to send from
    CHECK(creator.said("error") == "Reselect the original file to continue sending its bytes.");
    // One byte shorter than the original and otherwise equal. It is refused in the answer to the
    // action, and the transfer stays as it was, so the right file can follow.
    CHECK(creator.act("resume", {{"id", id}, {"selectionId", creator.choose(film(3 * part - 1))}}) ==
          "! Choose the exact original file: its type, size and SHA-256 must match this transfer.");
    creator.act("resume", {{"id", id}, {"selectionId", creator.choose(content)}});
    CHECK(creator.end() == "ready");
    CHECK(creator.arrived() == content);
    // The end is compared and not the whole, because the hanging part 2 may have been noted after
    // sent_before was taken.
    CHECK(std::string_view(creator.parts_sent()).substr(sent_before.size()).ends_with("23"));
    CHECK_FALSE(std::string_view(creator.parts_sent()).substr(sent_before.size()).contains('1'));
    // The reservation and the completion keep their request key over the restart and over
    // repetitions, so the service can tell a repeated request from a new one.
    CHECK(creator.keys_sent("upload-reserve").size() == 1);
    CHECK(creator.keys_sent("upload-complete").size() == 1);
}

TEST_CASE("a transfer is paused at once, also by the end of the launcher, and goes on") {
    Creator creator;
    const std::string content = png(64, 64);
    std::string silent = "PUT https://vercel.com/api/blob/";
    SUBCASE("while bytes are sent") {}
    SUBCASE("while the service is asked") { silent = "POST /api/project-media/upload-token"; }
    // The service takes the request and does not reply, which keeps the transfer active for as
    // long as the test needs.
    creator.service.script(silent, support::Reply{.fault = support::Reply::Fault::silent});
    creator.begin(content);
    // Waits until the silent request has really been made; a pause before that would interrupt
    // something else.
    REQUIRE(soon([&] { return !creator.service.asked(silent).empty(); }));
    const std::string id = creator.said("id"), selection = creator.said("selectionId");
    // An active transfer holds both its record and its file, so neither can be given up before it
    // is paused.
    CHECK(creator.act("forget", {{"id", id}}) == "! Pause this transfer before clearing its local record.");
    CHECK(creator.act("release", {{"id", selection}}) ==
          "! Pause the active upload before releasing its selected file.");
    const auto before = std::chrono::steady_clock::now();
    SUBCASE("by the player") {
        CHECK(creator.act("pause", {{"id", id}}) == R"({"paused":true})");
        CHECK(creator.end() == "paused");
        // The silent request gets no reply, so a pause that waited for one would exceed this time.
        // The pause has to break the request off.
        CHECK(std::chrono::steady_clock::now() - before < std::chrono::seconds(15));
        CHECK(creator.act("pause", {{"id", id}}) == "! This transfer is not active.");
        creator.service.unscript(silent);
        // No selection is named here, unlike after a restart: the same launcher still holds the
        // file.
        creator.act("resume", {{"id", id}});
        CHECK(creator.end() == "ready");
        CHECK(creator.arrived() == content);
        CHECK(creator.act("forget", {{"id", id}}) == R"({"forgotten":true})");
        CHECK(creator.status().find<json::Array>("operations")->empty());
    }
    SUBCASE("by the end") {
        CHECK(creator.launcher->finish() == 0);
        CHECK(std::chrono::steady_clock::now() - before < std::chrono::seconds(15));
        // The phase is written to disk before the launcher ends, so that the next start finds a
        // paused transfer.
        CHECK(text_in(creator.data() / "private-media-uploads-v1/transfers-v1.json").contains(R"("phase": "paused")"));
    }
}

TEST_CASE("what the service says wrongly ends the upload, and the player can try again") {
    // The first answer has an asset id of the wrong form. The second has a well-formed one, but an
    // upload path that does not belong to it.
    const std::pair<const char*, const char*> lies[] = {
        {R"({"assetId":"A"})", "The upload reservation was not confirmed. Retry this original transfer."},
        {R"({"assetId":"6f1b3c52-8a0d-4e57-9c21-3d5e7a90b412","uploadPath":"elsewhere"})",
         "The server returned a different upload reservation. Retry the original request."}};
    Creator creator;
    const std::string reserve = "POST /api/project-media/upload-reserve";
    creator.service.script(reserve, {200, lies[0].first});
    creator.begin(png(20, 20));
    for (auto& [answer, sentence] : lies) {
        creator.service.script(reserve, {200, answer});
        // A transfer is resumed only after it has ended. In the first round this waits for what
        // begin started, in the second nothing runs any more.
        creator.end();
        creator.act("resume", {{"id", creator.said("id")}});
        CHECK(creator.end() == "error");
        CHECK(creator.said("error") == sentence);
    }
    creator.service.unscript(reserve);
    const std::string token = "POST /api/project-media/upload-token";
    // The reservation is answered properly again, so the transfer now gets as far as the token.
    creator.service.script(token, {200, R"({"clientToken":"vercel_blob_client_x_"})"});
    creator.act("resume", {{"id", creator.said("id")}});
    creator.end();
    CHECK(creator.said("error") == "The upload service returned an invalid or mismatched client token.");
    // The text that the service sends with a refusal is shown to the player word for word.
    creator.service.script(token, {409, R"({"code":"full","error":"No room."})"});
    creator.act("resume", {{"id", creator.said("id")}});
    creator.end();
    CHECK(creator.said("error") == "No room.");
    creator.service.unscript(token);
    // The same transfer becomes ready after all these errors, without a new begin.
    creator.act("resume", {{"id", creator.said("id")}});
    CHECK(creator.end() == "ready");
}

TEST_CASE("a damaged picture is refused when it has arrived, and the others are shown as before") {
    Creator creator;
    const std::string picture = png(200, 100);
    // The first half of a PNG still begins like a picture, so it can be chosen and sent. The
    // damage is reported when the transfer ends.
    creator.begin(picture.substr(0, picture.size() / 2));
    CHECK(creator.end() == "error");
    CHECK(creator.said("error") == "This picture is damaged.");
    CHECK(creator("project_media_request", R"({"action": "assets", "data": {}})").contains(R"("state":"uploading")"));
}

TEST_CASE("only who may upload can choose and send") {
    Creator creator;
    const std::string selection = creator.choose(png(20, 20));
    CHECK(creator.act("begin", {{"selectionId", selection}, {"spaceId", "X"}, {"projectId", "paper-boats"}}) ==
          "! Choose a creator workspace and catalogue project.");
    // The action's name is case-sensitive, and its members must be exactly those it needs: without
    // an id or with one too many it is refused.
    const char* unread = "! Choose a valid private upload action.";
    CHECK(creator.act("Pause", {{"id", "a"}}) == unread);
    CHECK(creator.act("pause", {}) == unread);
    CHECK(creator.act("pause", {{"id", "a"}, {"more", 1}}) == unread);
    // The data may also be a list, the action first and then its id. Releasing an id that was not
    // selected is answered like a real release.
    CHECK(creator("project_media_upload_action", R"({"data":["release","a"]})") == R"({"released":true})");

    // The account is connected but lacks a grant. Choosing is refused, the state shows nothing of
    // the earlier selection, and it cannot be released either.
    creator.service.script("GET /api/project-media/account",
                           {200, R"({"accountKey":"k","connected":true,"needsCommunityGrant":true,"profile":{"status":"active"}})"});
    const char* refused = "! Reconnect with Project media access and an active profile before uploading.";
    CHECK(creator("choose_project_media") == refused);
    CHECK(creator("project_media_upload_state") == R"({"needsIdentity":true,"operations":[],"selections":[]})");
    CHECK(creator.act("release", {{"id", selection}}) == "! Refresh the current media account before continuing.");
    creator.service.unscript("GET /api/project-media/account");
    creator("project_media_upload_sync");
    // The selection made before does not come back with the access.
    CHECK(creator.status().find<json::Array>("selections")->empty());
}

TEST_CASE("a renewed session stops nothing, another account does") {
    Profile player;
    TemporaryFolder home;
    support::LocalService service{{.folder = home.path}};
    support::ProjectMedia media(home / "media");
    net::Client client(service.endpoints());
    REQUIRE((*player.store.lock())->preferences->change([](auto& next) { next.settings.offline = false; }));

    // The service forgets the former token at once, also for what is just on its way.
    std::string known(64, 'a');
    std::function<void(account::Sessions&)> happens = [](auto&) {};
    const auto answer = [&](const support::Asked& asked) -> support::Reply {
        if (asked.path.ends_with("upload-part") && asked.field("part") == "2") {
            auto core = player.store.lock();
            // Takes the event out before running it, so it happens once even if part 2 is sent
            // again. Afterwards known is the session's present token, and the request in hand,
            // which still bears the former one, gets 401 if the token was changed.
            std::exchange(happens, [](auto&) {})(*(*core)->sessions);
            known = (*core)->sessions->account->token;
        }
        if (asked.header("x-quellspire-session") != known) return {401, R"({"error":"Sign in again."})"};
        return media.answer(asked, std::string(32, 'b')).value();
    };
    for (auto* what : {"GET /api/project-media/account", "GET /api/project-media/upload-parts",
                       "PUT /api/project-media/upload-part", "POST /api/project-media/upload-reserve",
                       "POST /api/project-media/upload-complete"})
        service.script(what, answer);

    uploads::Uploads uploads(player.store, client, player.folder.path);
    REQUIRE(uploads.confirm_account());
    // Exactly two parts, so the event comes with the last one, after the first has been confirmed.
    write_text(home / "film", film(2 * part));
    // This file is chosen but not sent. It shows what becomes of the other selections.
    write_text(home / "next", png(20, 20));
    const std::string chosen = uploads.add_selection(home / "film").value().id;
    REQUIRE(uploads.add_selection(home / "next"));
    const auto end = [&] {
        uploads::Status status;
        REQUIRE(soon([&] {
            status = uploads.status().value();
            // The list can be empty while the identity is not confirmed, so that is asked before
            // the first transfer is looked at.
            return status.operations.empty() || !status.operations[0].active;
        }));
        return status;
    };
    SUBCASE("renewed") {
        // The token changes and the identity stays. Part 2 is refused once and has to be sent
        // again with the new token.
        happens = [](auto& sessions) { sessions.account->token = std::string(64, 'c'); };
        REQUIRE(uploads.begin(chosen, space, "paper-boats"));
        const auto status = end();
        CHECK(status.operations[0].phase == "ready");
        // The film's selection is used up, the picture's is still there.
        CHECK(status.selections.size() == 1);
        CHECK(*status.session_tag == account::session_tag(std::string(64, 'c')));
    }
    SUBCASE("another account") {
        // The identity is counted up and the token stays, so the service would go on accepting
        // requests. It is the upload that has to notice the change and stop.
        happens = [](auto& sessions) { ++sessions.identity; };
        REQUIRE(uploads.begin(chosen, space, "paper-boats"));
        CHECK(end().needs_identity);
        // Nothing of the former account can be touched until the present one is confirmed. Then
        // the selections are gone, but the transfer is kept with its reason.
        CHECK_FALSE(uploads.release_selection(chosen));
        REQUIRE(uploads.confirm_account());
        const auto status = end();
        CHECK(status.selections.empty());
        CHECK(status.operations[0].error ==
              "Upload paused because the account or connection changed. Your original reservation is kept.");
    }
}
