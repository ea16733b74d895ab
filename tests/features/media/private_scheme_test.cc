/*
 * Requests for private media go through serve_private_media against a local service whose replies
 * a test can spoil. An address carries a tag of the session, a file id, a scope and a size; the
 * code reads it, checks window, origin and session, asks the service for the head and then the
 * content, and answers with a body only if everything agrees. The tests follow that path from the
 * address to a session that changes while the file is coming.
 */
#include "media/private_scheme.h"
#include "account/session.h"
#include "base/digest.h"
#include "preferences/document.h"
#include "support/local_service.h"
#include "support/profile.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace media;
using support::Asked, support::Reply;

namespace {

// The content has 22 bytes, which the range checks below count on, and its ETag is its SHA-256 in
// quotes, so a reply can be checked against its own name.
const std::string id = "6f9619ff-8b86-4011-b42d-00c04fc964ff", content = "the creator's own film",
                  etag = '"' + sha256_hex(content) + '"';

// A signed-in player, and a service that has one file for him.
struct Creator : Profile {
    // The client takes its endpoints from the service, which therefore has to be declared first.
    // The scripted replies refer to type and spoil of this object and read them at each request,
    // so a test may change both later.
    support::LocalService service{{folder.path}};
    net::Client client{service.endpoints()};
    std::string type = "video/mp4";
    std::function<void(const Asked&, Reply&)> spoil = [](auto&, auto&) {};

    Creator() {
        // While the setting is on, requests are answered with 503 before the service is asked.
        REQUIRE((*store.lock())->preferences->change([](auto& next) { next.settings.offline = false; }));
        for (auto* what : {"/api/project-media/asset", "/api/messages/clip", "/api/hub/gallery-video"})
            for (std::string method : {"GET ", "HEAD "}) service.script(method + what, [&](const Asked& asked) {
                Reply reply = support::file_reply(asked, content, type);
                reply.headers.emplace_back("ETag", etag);
                // The spoiling comes last so that it can change the status, the headers and the
                // body of a reply that is otherwise right.
                spoil(asked, reply);
                return reply;
            });
    }
    // With no address in the request, one is built from rest and the tag of the token of 64 a's;
    // with an address, rest is not used.
    shell::MediaAnswer operator()(std::string_view rest, shell::MediaRequest request = {"main", "GET", {}, {}}) {
        if (request.address.empty())
            request.address = fmt::format("raradu-private://localhost/{}/{}/{}/{}",
                                          account::session_tag(std::string(64, 'a')), std::string(32, 'b'), id, rest);
        return serve_private_media(store, client, request);
    }
};

}

TEST_CASE("addresses of private media are read exactly") {
    const std::string keys = std::string(32, 'a') + '/' + std::string(32, 'b') + '/' + id + '/';
    // The result is flattened into a word so that a refused address and a read one compare the
    // same way. A draft has no scope and shows as "own".
    const auto read = [&](std::string rest, std::string start = "raradu-private://localhost/") {
        const auto asked = parse_private_media_address(start + rest);
        return asked ? asked->scope.value_or("own") + (asked->is_thumbnail ? ", small" : "") : "nothing";
    };
    CHECK(read(keys + "draft/full") == "own");
    CHECK(read(keys + "draft/thumbnail") == "own, small");
    CHECK(read(keys + id + "/thumbnail", "http://raradu-private.localhost/") == id + ", small");
    // The escaped slash counts as a separator, and a few extra slashes at the start do no harm;
    // the 250 in the next list are refused.
    CHECK(read(keys + "profile-visitor%2ffull", "https://raradu-private.localhost///") == "profile-visitor");
    // The keys are as strict as the words: one character more or a capital letter is enough for a
    // refusal, as are a slash or a question mark at the end.
    for (auto& wrong : {keys + "draft", keys + "draft/full/", keys + "draft/full?", keys + "draft/small",
                        keys + "/full", keys + "profile/thumbnail", keys + "other/full", "x" + keys + "draft/full",
                        "A" + keys.substr(1) + "draft/full", std::string(250, '/') + keys + "draft/full"})
        CHECK(read(wrong) == "nothing");
    CHECK(read(keys + "draft/full", "raradu-private://localhost:80/") == "nothing");
    CHECK(read(keys + "draft/full", "raradu-media://localhost/") == "nothing");
}

TEST_CASE("a private file comes with the player's session, whole or in part") {
    Creator ask;
    const auto whole = ask("draft/full");
    CHECK(whole.status == 200);
    CHECK(whole.body == content);
    CHECK(whole.headers.at("content-type") == "video/mp4");
    const auto asked = ask.service.asked("GET /api/project-media/asset").at(0);
    CHECK(asked.header("X-Quellspire-Session") == std::string(64, 'a'));
    // The ETag can only be known from the HEAD before, so this shows that the GET asks for exactly
    // the file the head described.
    CHECK(asked.header("If-Range") == etag);
    CHECK(asked.query == "id=" + id);

    ask(id + "/full");
    // A scope that is itself an id is sent on as reviewId, while the visitor's view below goes to
    // another path with a flag.
    CHECK(ask.service.asked("GET /api/project-media/asset").back().query == "id=" + id + "&reviewId=" + id);
    ask("profile-visitor/full");
    CHECK(ask.service.asked("GET /api/hub/gallery-video").back().query == "id=" + id + "&asVisitor=1");

    const std::string address = fmt::format("raradu-private://localhost/{}/{}/{}/message-clip/full",
                                            account::session_tag(std::string(64, 'a')), std::string(32, 'b'), id);
    const auto part = ask("", {"friends-chat", "GET", address, {{"range", "bytes=4-10"}}});
    CHECK(part.status == 206);
    // Both ends of a range count, so 4-10 are the seven letters after "the ".
    CHECK(part.body == "creator");
    const auto head = ask("", {"main", "HEAD", address, {}});
    CHECK(head.status == 200);
    CHECK(head.headers.at("content-length") == std::to_string(content.size()));
    CHECK(head.body.empty());
    // The file ends at byte 21, so a range from 99 cannot be met, and the answer tells the real
    // size instead.
    CHECK(ask("", {"main", "GET", address, {{"range", "bytes=99-"}}}).headers.at("content-range") == "bytes */22");
}

TEST_CASE("nobody else gets a private file, and the service does not hear of them") {
    Creator ask;
    const auto address = [&](std::string tag, std::string scope) {
        return fmt::format("raradu-private://localhost/{}/{}/{}/{}/full", tag, std::string(32, 'b'), id, scope);
    };
    const std::string own = account::session_tag(std::string(64, 'a'));
    // The chat window may fetch a message clip, as the test above shows, but not a draft; the
    // window in the next line gets not even the clip.
    CHECK(ask("", {"friends-chat", "GET", address(own, "draft"), {}}).status == 403);
    CHECK(ask("", {"game-pin", "GET", address(own, "message-clip"), {}}).status == 403);
    CHECK(ask("", {"main", "GET", address(own, "draft"), {{"origin", "https://example.org"}}}).status == 403);
    CHECK(ask("", {"main", "GET", "raradu-private://localhost/x", {}}).status == 404);
    CHECK(ask("", {"main", "PUT", address(own, "draft"), {}}).status == 405);
    CHECK(ask("", {"main", "OPTIONS", address(own, "draft"), {}}).headers.at("cache-control") == "no-store");
    CHECK(ask("", {"main", "GET", address(std::string(32, 'c'), "draft"), {}}).status == 401);
    (*ask.store.lock())->sessions->account.reset();
    CHECK(ask("draft/full").status == 401);
    // The account is still gone here, yet the answer changes from 401 to 503, so the offline
    // setting is looked at before the session.
    REQUIRE((*ask.store.lock())->preferences->change([](auto& next) { next.settings.offline = true; }));
    CHECK(ask("draft/full").status == 503);
    // The refusals above were all made without a single request, not even a HEAD.
    CHECK(ask.service.asked().empty());
}

TEST_CASE("whatever the service says wrong about a private file, none of it is shown") {
    // The old header is removed first, since a second one of the same name would leave open which
    // of them counts. Names are compared exactly as the reply writes them.
    const auto set = [](Reply& reply, std::string_view name, std::string value) {
        std::erase_if(reply.headers, [&](auto& one) { return one.first == name; });
        reply.headers.emplace_back(name, std::move(value));
    };
    const auto answer = [](const std::function<void(const Asked&, Reply&)>& spoil,
                           std::string_view what = "draft/full") {
        Creator ask;
        ask.spoil = spoil;
        const auto answer = ask(what);
        // Whatever goes wrong, an answer that is not 200 must carry no body. The check runs for
        // each case, beside the status that the case itself expects.
        CHECK(answer.body.empty() == (answer.status != 200));
        return answer.status;
    };
    // Refusals keep their status, what may pass by waiting becomes 503, and what should not have
    // come at all, such as a redirect, becomes 502.
    for (auto [upstream, status] : {std::pair(401, 401), {403, 403}, {404, 404}, {408, 503}, {429, 503}, {500, 503},
                                    {400, 502}, {302, 502}})
        CHECK(answer([&](auto&, Reply& reply) { reply.status = upstream; }) == status);
    CHECK(answer([](auto&, Reply& reply) { reply.fault = Reply::Fault::hangs_up; }) == 503);
    // The HEAD is left as it was, so these faults are met only when the content comes. The change
    // is captured by value because the returned function outlives this call.
    const auto of_get = [](std::function<void(Reply&)> change) {
        return [change](auto& asked, Reply& reply) { if (asked.method == "GET") change(reply); };
    };
    CHECK(answer(of_get([](Reply& reply) { reply.fault = Reply::Fault::cut_off; })) == 503);
    // The GET asks for a range, so a plain 200 is refused even though the content is right.
    CHECK(answer(of_get([](Reply& reply) { reply.status = 200; })) == 502);
    // One letter changes and the length stays, so only comparing the content with its hash can
    // tell.
    CHECK(answer(of_get([](Reply& reply) { reply.body[0] = 'T'; })) == 502);
    // The ETag must be a hash in quotes: etag.substr(1, 64) is the right hash without them and
    // still fails.
    for (auto& [name, value] : {std::pair("ETag", std::string("\"x\"")), {"ETag", etag.substr(1, 64)},
                                {"Content-Type", "Video/MP4"}, {"Content-Type", "text/html"},
                                {"Content-Encoding", "gzip"}})
        CHECK(answer([&](auto&, Reply& reply) { set(reply, name, value); }) == 502);
    CHECK(answer([&](auto&, Reply& reply) { set(reply, "Content-Type", "video/mp4; codecs=avc1"); }) == 200);
    CHECK(answer([](auto&, auto&) {}, "draft/thumbnail") == 502);         // a film is none

    // A head without a length: the first byte tells the size.
    const auto untold = [&](auto& asked, Reply& reply) {
        if (asked.method == "HEAD") set(reply, "Content-Length", "0");
    };
    CHECK(answer(untold) == 200);
    CHECK(answer([&](auto& asked, Reply& reply) {
        untold(asked, reply);
        if (asked.header("range") == "bytes=0-0") reply.status = 200;
    }) == 502);
}

TEST_CASE("a private file goes on coming when the session is renewed, also on the way, and for nobody else") {
    Creator ask;
    auto& sessions = *(*ask.store.lock())->sessions;
    // The new session is a copy of the current one with another token and account key, and the
    // store stays locked while it is put in place.
    const auto sign_in = [&](char token, const char* account) {
        auto next = *sessions.account;
        next.token = std::string(64, token);
        next.account_key = account;
        const auto core = ask.store.lock();
        sessions.sign_in(std::move(next));
    };
    const std::string own = sessions.account->account_key;
    sign_in('c', own.c_str());
    CHECK(ask("draft/full").body == content);                 // the address is from before
    // The first GET with token c finds the session renewed and gets a 401, so the request has to
    // be repeated with token d, which this function lets through. As sign_in takes the store's
    // lock here, serve_private_media must not hold it while it waits for the service.
    ask.spoil = [&](auto& asked, Reply& reply) {
        if (asked.method != "GET" || asked.header("x-quellspire-session")[0] != 'c') return;
        sign_in('d', own.c_str());
        reply.status = 401;
    };
    CHECK(ask("draft/full").body == content);
    // Renewing keeps earlier tags good only within one account. A sign-in to another ends them,
    // and coming back to the first does not revive them.
    sign_in('e', "somebody else");
    CHECK(ask("draft/full").status == 401);
    sign_in('f', own.c_str());                                // again, but as after any sign-in
    CHECK(ask("draft/full").status == 401);
}

TEST_CASE("who signs out while a private file comes does not see it") {
    Creator ask;
    // The reply itself is complete and correct, so the 401 shows that the session is looked at
    // again after the content has come and before it is handed out.
    ask.spoil = [&](auto& asked, auto&) {
        if (asked.method == "GET") (*ask.store.lock())->sessions->account.reset();
    };
    CHECK(ask("draft/full").status == 401);
}
