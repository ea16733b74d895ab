/*
 * Hands requests straight to `serve_public_media` and checks the status, headers and body that
 * come back, with a local service at the other end. A `Visitor` has to load the sample game's
 * gallery first, because the digest found there is what an address names. From then on the tests
 * compare what a page gets with what the service was asked for, which tells a refusal or a saved
 * copy from a download.
 */
#include "media/public_scheme.h"
#include "base/digest.h"
#include "catalogue/games.h"
#include "support/local_service.h"
#include "support/profile.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace media;
using support::Asked, support::Reply;

namespace {

constexpr const char* file_address = "/api/project-media/asset";

// Somebody who looks at the sample game's gallery.
struct Visitor : Profile {
    // The order of these fields matters: the client takes its endpoints from the service, and the
    // state takes the client.
    support::LocalService service{{folder.path}};
    net::Client client{service.endpoints()};
    State state{store, client};
    Asset film;

    Visitor() {
        set_offline(false);
        // The command below finds the client and the state through `states`, so both are added
        // before it is called.
        states.add(client, state);
        const auto page = json::read<json::Value>((*this)("public_media_request", R"({"projectId":"paper-boats"})"));
        REQUIRE(page);
        film = json::read<Asset>(json::compact(*page->at("/galleries/0/assets/0"))).value();
    }
    shell::MediaAnswer ask(std::string rest, std::map<std::string, std::string> headers = {},
                           std::string method = "GET", std::string window = "main") {
        return serve_public_media(state,
                                  {std::move(window), std::move(method), std::move(rest), std::move(headers)});
    }
    shell::MediaAnswer watch(std::map<std::string, std::string> headers = {}, std::string method = "GET") {
        return ask("raradu-media://localhost/" + film.sha256, std::move(headers), std::move(method));
    }
    // Both methods count, so an equal number before and after means the service was not even asked
    // whether the file is still there.
    std::size_t files_asked() const {
        return service.asked(fmt::format("GET {}", file_address)).size() +
               service.asked(fmt::format("HEAD {}", file_address)).size();
    }
    // The service's own answer, with something wrong about it.
    void spoil(std::string method, const std::function<void(Reply&)>& change) {
        const std::string name = method + ' ' + file_address;
        // Works once: the script takes itself away before it asks the service for the true answer,
        // so later requests are answered as usual.
        service.script(name, [this, change, name](const Asked& asked) {
            service.unscript(name);
            Reply reply = service.answer(asked);
            change(reply);
            return reply;
        });
    }
};

bool has_sample() { return catalogue::find_game("paper-boats"); }       // not in a build for players

}

TEST_CASE("pages get a public file whole and in part, and what was seen stays there when the network goes") {
    if (!has_sample()) return;
    Visitor visit;
    const auto part = visit.watch({{"range", "bytes=4-7"}, {"origin", "app://launcher"}});
    CHECK(part.status == 206);
    // An MP4 file begins with a box whose length fills bytes 0 to 3 and whose type, `ftyp`, fills
    // bytes 4 to 7.
    CHECK(part.body == "ftyp");
    CHECK(visit.watch({}, "HEAD").headers.at("content-length") == std::to_string(visit.film.size_bytes));
    CHECK(visit.watch({}, "OPTIONS").status == 204);
    const auto whole = visit.watch();
    CHECK(whole.status == 200);
    CHECK(sha256_hex(whole.body) == visit.film.sha256);
    CHECK(whole.headers.at("content-type") == "video/mp4");

    visit.set_offline(true);
    const auto asked = visit.files_asked();
    CHECK(visit.watch().body == whole.body);
    CHECK(visit.files_asked() == asked);
    visit.set_offline(false);
    // Online again, a HEAD that fails with 503 leaves the saved bytes in use.
    visit.service.script(fmt::format("HEAD {}", file_address), Reply{503});
    CHECK(visit.watch().body == whole.body);
}

TEST_CASE("whoever asks wrongly for a public file gets a refusal, and the service does not hear of it") {
    if (!has_sample()) return;
    Visitor visit;
    const std::string hash = visit.film.sha256, own = "raradu-media://localhost/" + hash;
    CHECK(visit.ask(own, {}, "GET", "friends-chat").status == 403);
    CHECK(visit.watch({{"origin", "APP://launcher"}}).status == 403);
    // Each address but the last is wrong in its form, for instance by a query, a port, a digit too
    // many or capital letters. The last is well formed, but the loaded gallery names no such
    // digest.
    for (auto& wrong : {own + "?", own + "?x", own + "a", own.substr(0, own.size() - 1),
                        "raradu-media://localhost:80/" + hash, "raradu-media://localhost//" + hash,
                        "http://raradu-media.localhost:80/" + hash, "raradu-private://localhost/" + hash,
                        "raradu-media://localhost/" + std::string(64, 'A'),
                        "raradu-media://localhost/" + std::string(64, 'a')})
        CHECK(visit.ask(wrong).status == 404);
    CHECK(visit.watch({}, "PUT").status == 405);
    const auto beyond = visit.watch({{"range", "bytes=9999999-"}});
    CHECK(beyond.headers.at("content-range") == fmt::format("bytes */{}", visit.film.size_bytes));
    visit.set_offline(true);
    CHECK(visit.watch().status == 503);
    // Counted from the start of the test, so the refusals, the range past the end and the offline
    // request were all settled without asking for the file.
    CHECK(visit.files_asked() == 0);
    visit.set_offline(false);
    CHECK(visit.ask("http://raradu-media.localhost/" + hash).status == 200);
}

TEST_CASE("a service that is in trouble or lies about a public file shows nothing") {
    if (!has_sample()) return;
    struct Case { const char* method; std::function<void(Reply&)> change; int status; };
    // The bit flipped in byte 100 keeps the length and the headers as they were, so that row fails
    // by its content alone.
    for (auto& [method, change, status] : {
             Case{"HEAD", [](Reply& reply) { reply.status = 404; }, 404},
             Case{"HEAD", [](Reply& reply) { reply.status = 500; }, 503},
             Case{"HEAD", [](Reply& reply) { reply.status = 302; }, 502},
             Case{"GET", [](Reply& reply) { reply.status = 404; }, 404},
             Case{"GET", [](Reply& reply) { reply.status = 403; }, 503},
             Case{"GET", [](Reply& reply) { reply.body[100] ^= 1; }, 503},
             Case{"GET", [](Reply& reply) { reply.fault = Reply::Fault::cut_off; }, 503},
         }) {
        // Each row gets a new visitor, so neither saved sections nor an earlier failure can shape
        // its answer.
        Visitor visit;
        visit.spoil(method, change);
        const auto answer = visit.watch();
        CHECK(answer.status == status);
        CHECK(answer.body.empty());
        // `spoil` is used up by now and the service tells the truth, yet a 404 it gave once still
        // holds.
        CHECK(visit.watch().status == (status == 404 ? 404 : 200));             // gone for good; other troubles pass
    }
}
