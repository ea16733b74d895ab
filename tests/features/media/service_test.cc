/*
 * Runs the media service against a local one whose answers each test scripts, and compares the
 * results by their exact words. A `Player` publishes a gallery page and serves the files on it; a
 * page must be loaded before its files can be saved or confirmed, since the service takes files
 * only from galleries it has read. The tests then follow the data from page to sections to kept
 * copy, and change the network, the clock or the disk on the way. What counts throughout is which
 * source an answer came from and how often the service was asked.
 */
#include "media/service.h"
#include "account/session.h"
#include "base/clock.h"
#include "media/running_copies.h"
#include "media/schemes.h"
#include "preferences/document.h"
#include "shell_headless/headless.h"
#include "support/profile.h"
#include "support/published_media.h"
#include "support/soon.h"
#include <doctest/doctest.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <future>
#include <set>

using support::published, support::Reply;
using Fault = Reply::Fault;

namespace {

const std::string troubled = "The public media service is temporarily unavailable.",
                  rejected = "The public media request was rejected. No alternate address was followed.",
                  changed = "The media representation changed or returned invalid headers. Refresh its gallery.";

// A project with a picture and a film of three sections, and the player who looks at them.
struct Player : Profile {
    // Each of these is built from the ones before it: the client from the service's endpoints, the
    // state from the client.
    support::LocalService service{{.folder = folder.path}};
    net::Client client{service.endpoints()};
    media::State state{store, client};
    support::PublishedFile picture = published(1, "image", "picture"),
                           film = published(2, "video", std::string(2 * media::section_size, 'a') + "the end");

    Player() {
        states.add(client, state);
        set_offline(false);
        publish({200, json::compact(support::gallery_page("angband", {picture.asset, film.asset})),
                 {{"Content-Type", "application/json; charset=utf-8"}}});
        serve([](auto&, Reply&) {});
    }
    void publish(Reply reply) { service.script("GET /api/project-media/gallery", std::move(reply)); }
    // The files as they are, after `spoil` had its way with the answer.
    void serve(std::function<void(const support::Asked&, Reply&)> spoil) {
        for (auto what : {"GET /api/project-media/asset", "HEAD /api/project-media/asset"})
            service.script(what, [this, spoil](const support::Asked& asked) {
                // A hash other than the film's gets the picture, so a test that lists further
                // files cannot count on their bytes.
                Reply reply = support::media_reply(asked.field("hash") == film.asset.sha256 ? film : picture, asked);
                spoil(asked, reply);
                return reply;
            });
    }
    // The refusal, or how the page came.
    std::string page(const std::string& project = "angband", const std::string& after = "null") const {
        // `after` goes into the JSON as it stands, so a cursor has to bring its own quotes.
        const auto answer = (*this)("public_media_request", fmt::format(R"({{"projectId": "{}", "after": {}}})", project, after));
        if (answer.starts_with("! ")) return answer;
        const auto page = json::read<json::Value>(answer).value();
        const auto* warning = page.at("/transport/warning");
        return *page.at("/transport")->find<std::string>("mode") + " " + json::compact(*warning);
    }
    media::Service& media() { return *state.service().value(); }
    std::string save(const support::PublishedFile& file, const media::Service::Progress& progress = [](auto&) {}) {
        const auto saved = media().save_media_copy(file.asset.sha256, progress);
        return saved ? json::compact(*saved) : saved.error().text;
    }
    // Counts GET alone, which leaves out the HEAD requests that confirm a file.
    std::size_t sections_asked() const { return service.asked("GET /api/project-media/asset").size(); }
};

}

TEST_CASE("a gallery comes from the service, and a saved page stands in for one that cannot be used") {
    Player player;
    CHECK(player.page("no-such-project") == "! Choose a current catalogue media page.");
    CHECK(player.page("angband", R"("a.b")") == "! Choose a current catalogue media page.");
    CHECK(player.page() == "network null");
    // The two refused calls left no later trace, and a first page is asked for without any cursor
    // in the query.
    CHECK(player.service.asked().back().query == "projectId=angband");

    const std::string too_large = "This gallery response exceeds its allowed format or size.";
    const net::Headers json = {{"Content-Type", "application/json"}};
    // The first page was saved above, so every failure here falls back to it and carries its
    // warning along. A wrong content type shares its message with a body of 2097153 bytes, one
    // more than 2 MiB. The last page is sound in itself but belongs to another project. These
    // failures come quickly and do not hold up the next question, or the later rows would not see
    // warnings of their own.
    for (auto& [reply, warning] : std::vector<std::pair<Reply, std::string>>{
             {{503}, troubled},
             {{.fault = Fault::hangs_up}, "The gallery connection was interrupted."},
             {{200, "{        }", json, Fault::cut_off}, "The gallery response was interrupted."},
             {{200, "{}", {{"Content-Type", "text/json"}}}, too_large},
             {{200, std::string(2'097'153, ' '), json}, too_large},
             {{200, "{}", json}, "This gallery response could not be read. The saved copy was kept."},
             {{200, json::compact(support::gallery_page("nethack", {player.picture.asset})), json},
              "The public media document is invalid; the previous saved copy was kept."}}) {
        CAPTURE(warning);
        player.publish(reply);
        CHECK(player.page() == "cached-fallback \"" + warning + '"');
        // No page was ever saved under this cursor, so the warning becomes the refusal.
        CHECK(player.page("angband", R"("next")") == "! " + warning);
    }
    // What the service refuses is not to be seen any more.
    for (const int status : {302, 401, 403, 410, 451}) {
        player.publish({status, "", {{"Location", "/elsewhere"}}});
        CHECK(player.page() == "! " + rejected);
    }
    player.publish({404});
    CHECK(player.page() == "! This public media is no longer available. Refresh the project gallery.");
    const auto asked = player.service.asked().size();
    player.set_offline(true);
    // The refusals hid the saved page but did not delete it: offline it shows again, without a
    // warning.
    CHECK(player.page() == "cached null");
    CHECK(player.page("angband", R"("next")") == "! No saved gallery page is available. Load it online first.");
    CHECK(player.service.asked().size() == asked);
}

TEST_CASE("a silent service lets the player wait once, and then the saved pages show at once") {
    Player player;
    CHECK(player.page() == "network null");
    std::optional<ClocksAhead> later;
    player.service.script("GET /api/project-media/gallery", [&](const support::Asked&) {
        // The clock jumps while the request is under way, so to the client this 503 seems to have
        // taken ten seconds.
        later.emplace(std::chrono::seconds(10));              // long, but in time
        return Reply{503};
    });
    const std::string fallback = "cached-fallback \"" + troubled + '"';
    CHECK(player.page().starts_with("cached-fallback"));
    const auto asked = player.service.asked().size();
    CHECK(player.page() == fallback);
    // After that one slow failure the saved page is shown without a new question, and the warning
    // is repeated from the earlier one.
    CHECK(player.service.asked().size() == asked);
    SUBCASE("for a minute") {
        later.reset();
        // Each SUBCASE runs the whole test anew with its own player. Here the waiting time simply
        // runs out, as two minutes are more than the one it lasts.
        later.emplace(std::chrono::minutes(2));
    }
    // The second page was never saved, so it is asked for in spite of the trouble. The script
    // replaces a shift of ten seconds with an equal one, so this 503 comes without delay, and that
    // is enough to end the wait.
    SUBCASE("until it answers") { CHECK(player.page("angband", R"("next")") == "! " + troubled); }
    const auto since = player.service.asked().size();
    CHECK(player.page() == fallback);
    // Both ways lead here: the next page is asked for again, exactly once.
    CHECK(player.service.asked().size() == since + 1);
}

TEST_CASE("nothing of a file counts that is not as the gallery told") {
    Player player;
    CHECK(player.page() == "network null");
    // The details come from the loaded gallery, and every answer below is measured against them.
    const auto file = player.media().find_reviewed_asset(player.picture.asset.sha256).value();
    // Takes the true header out before adding the false one, so that the reply does not carry
    // both.
    const auto set = [](std::string name, std::string value) {
        return [=](const support::Asked&, Reply& reply) {
            std::erase_if(reply.headers, [&](auto& header) { return header.first == name; });
            reply.headers.emplace_back(name, value);
        };
    };
    const std::string other_section = "The service returned a different media section. Refresh the gallery.";
    struct Case { std::function<void(const support::Asked&, Reply&)> spoil; std::string section; };
    // The ETag lacks its quotes, and the content type differs by one capital letter. The picture
    // has 7 bytes, so `0-6/8` names the right bytes with a wrong total. "PICTURE" is as long as
    // "picture", which leaves the digest as the one thing to tell them apart. A 429 counts as
    // trouble that may pass, a 410 as a refusal.
    for (auto& [spoil, expected] : std::vector<Case>{
             {set("ETag", file.sha256), changed},
             {set("Content-Type", "Image/webp"), changed},
             {set("Content-Encoding", "gzip"), changed},
             {set("Content-Range", "bytes 0-6/8"), other_section},
             {[](auto&, Reply& reply) { reply.status = 200; }, other_section},
             {[](auto&, Reply& reply) { reply.body += "more"; }, changed},
             {[](auto&, Reply& reply) { reply.body = "PICTURE"; },
              "The complete media fingerprint changed. Refresh the gallery."},
             {[](auto&, Reply& reply) { reply.fault = Fault::cut_off; }, "The media section was interrupted."},
             {[](auto&, Reply& reply) { reply.fault = Fault::hangs_up; }, "The media download was interrupted."},
             {[](auto&, Reply& reply) { reply = {429}; }, troubled},
             {[](auto&, Reply& reply) { reply = {410}; }, rejected}}) {
        CAPTURE(expected);
        player.serve(spoil);
        CHECK(player.media().media_section(file, 0, true).error().text == expected);
        // Whatever went wrong, none of the bytes may stay in the cache, or a later reading would
        // take them for the file.
        CHECK(player.media().media_cache_summary()->chunks == 0);
    }
    player.serve([](auto&, Reply&) {});
    CHECK(player.media().media_section(file, 0, true) == "picture");
    CHECK(player.media().confirm_media_transport(file) == media::Mode::network);
    player.serve([](auto&, Reply& reply) { reply = {503}; });
    // The section saved above makes the file complete, so a failing service turns the mode to the
    // saved copy instead of an error. The reason stays readable in the copy's status.
    CHECK(player.media().confirm_media_transport(file) == media::Mode::cached_fallback);
    CHECK(player.media().media_copy_status(file.sha256)->transport.warning == troubled);

    // For a minute it is not asked again; what is public no more then goes from every page.
    player.serve([](auto&, Reply& reply) { reply = {404}; });
    CHECK(player.media().confirm_media_transport(file) == media::Mode::cached_fallback);
    const ClocksAhead later(std::chrono::minutes(1));
    CHECK(player.media().confirm_media_transport(file).error().kind == media::FetchError::Kind::gone);
    // Being gone takes away the knowledge of the file along with its bytes, so it has to be found
    // through a gallery again.
    CHECK(player.media().find_reviewed_asset(file.sha256).error().text ==
          "Load this reviewed public gallery before opening its media.");
    CHECK(player.media().media_cache_summary()->chunks == 0);
}

TEST_CASE("a copy that was stopped goes on with what is missing, and then shows offline") {
    Player player;
    // The digest is right, but no page that names it has been loaded yet.
    CHECK(player.save(player.film) == "Load this reviewed public gallery before opening its media.");
    CHECK(player.page() == "network null");
    const std::string cancelled = "Offline media download cancelled. Partial chunks remain available to resume.";
    const std::string hash = player.film.asset.sha256;

    std::vector<std::uint64_t> cached;
    CHECK(player.save(player.film, [&](auto& status) {
        CHECK(status.downloading);
        // The progress function runs in the middle of the download and calls the service again.
        // That call has to return a refusal at once; if it waited for the running copy, neither
        // would ever end.
        CHECK(player.save(player.film) == "This media copy is already downloading.");
        cached.push_back(status.copy.cached_bytes);
        if (cached.size() == 2) CHECK(player.media().cancel_media_download(hash));
    }) == cancelled);
    // Progress is told after each section. The cancellation during the second call takes effect
    // before the third section, so two full sections are saved.
    CHECK(cached == std::vector<std::uint64_t>{media::section_size, 2 * media::section_size});
    CHECK_FALSE(player.media().media_copy_status(hash)->copy.kept);

    // The settings' offline mode stops one whose next section is under way.
    player.serve([](const support::Asked& asked, Reply& reply) { if (asked.method == "GET") reply.fault = Fault::stalls; });
    auto copy = std::async(std::launch::async, [&] { return player.save(player.film); });
    // Two sections were asked for by the stopped copy, so the third request is the one now
    // stalling. Only then is the setting changed, which makes sure that a running request is
    // interrupted.
    REQUIRE(soon([&] { return player.sections_asked() >= 3; }));
    auto settings = json::free(player.store.lock().value()->preferences->document().settings);
    std::get<json::Object>(settings)["offline"] = true;
    CHECK(player("save_settings", R"({"value": )" + json::compact(settings) + "}") == "null");
    // This message is a different one from that of a cancellation by the player, which speaks of
    // resuming.
    CHECK(copy.get() == "Offline media download cancelled.");
    CHECK(player.save(player.film) == "Turn off offline mode before downloading public media.");

    player.set_offline(false);
    player.serve([](auto&, Reply&) {});
    std::size_t events = 0;
    const auto before = player.sections_asked();
    const auto saved = player.save(player.film, [&](auto&) { ++events; });
    CHECK(saved == R"({"hash":")" + hash + R"(","sizeBytes":2097159,"cachedBytes":2097159,"complete":true,"kept":true,)"
                   R"("capturedAt":"2026-03-02T10:00:00Z","transport":{"mode":"network","warning":null},"downloading":false})");
    // Progress is told for all three sections, although two were here already and a single one is
    // fetched. The total is 2 * 1048576 + 7 = 2097159 bytes.
    CHECK(events == 3);
    CHECK(player.sections_asked() == before + 1);

    // Sections that were damaged since are all fetched again.
    for (auto& file : std::filesystem::recursive_directory_iterator(player.folder.path))
        if (file.path().filename().string().starts_with(hash)) write_text(file, "damaged");
    CHECK(player.save(player.film) == saved);
    // The files still exist under their names, so a save that looked no further would ask for
    // nothing. Three new requests show that the contents are checked as well.
    CHECK(player.sections_asked() == before + 4);

    player.set_offline(true);
    CHECK(player.media().confirm_media_transport(player.film.asset) == media::Mode::cached);
    // Sections count from 0, so this is the third and last.
    CHECK(player.media().media_section(player.film.asset, 2, false) == "the end");
    CHECK(player.media().confirm_media_transport(player.picture.asset).error().text ==
          "This complete media file is not saved offline. Download a copy while online.");
}

TEST_CASE("a copy is kept as soon as the service answers again, however it answered before") {
    Player player;
    CHECK(player.page() == "network null");
    const std::string kept = R"("complete":true,"kept":true)";
    CHECK(player.save(player.picture).contains(kept));
    // Ends the keeping but not the stored bytes, so the next save starts with the section already
    // here.
    CHECK(player.media().release_media_copy(player.picture.asset.sha256));
    player.publish({503});
    CHECK(player.page().starts_with("cached-fallback"));
    // The failed gallery request has left the service marked as troubled. A save asks all the
    // same, since the player wants the copy and not a substitute.
    CHECK(player.save(player.picture).contains(kept));
    // The answers to the save have ended the trouble, so the mode is the network again and not the
    // fallback.
    CHECK(player.media().confirm_media_transport(player.picture.asset) == media::Mode::network);
}

TEST_CASE("a silent service is asked by one at a time, until it answers") {
    media::Reach reach;
    std::deque<ClocksAhead> clocks;
    struct Question { int seconds; bool is_answered, may_others_ask; };
    // The rows build on each other. A failure after 1 second leaves the next question open to
    // others, but one after 6 seconds makes the next exclusive. That still holds while the fourth
    // question is under way, and its answer lifts it, so during the fifth others may ask again,
    // however long that one takes.
    for (auto& [seconds, is_answered, may_others_ask] : {
             Question{1, false, true}, {6, false, true}, {6, false, false}, {0, true, false}, {6, true, true}}) {
        const auto answer = reach.ask([&]() -> media::Fetched<> {
            CHECK(reach.is_worth_asking() == may_others_ask);
            // The clock moves inside the question, which makes it seem to last that long; the
            // deque holds on to every shift until the test ends.
            clocks.emplace_back(std::chrono::seconds(seconds));
            return is_answered ? media::Fetched<>() : media::transient("");
        });
        CHECK(reach.is_troubled() == !answer);
        // With no question under way somebody may always ask, even in trouble, or the trouble
        // could never end.
        CHECK(reach.is_worth_asking());
    }
    (void)reach.ask([&]() -> media::Fetched<> {
        (void)reach.ask([] { return media::Fetched<>(); });
        return media::transient("");                          // asked before it answered somebody else
    });
    // The inner question began later and succeeded, so the failure of the outer one is older news
    // and must not bring the trouble back.
    CHECK_FALSE(reach.is_troubled());
}

TEST_CASE("what is here shows while the service owes the rest, and what is refused waits for nobody") {
    Player player;
    std::vector<media::Asset> files = {player.picture.asset};
    // Contents of three to eight letters give six files with digests of their own. With the
    // picture that makes seven to be held back, and the film stands last so that it can be left
    // out below.
    for (int i = 3; i < 9; ++i) files.push_back(published(i, "image", std::string(std::size_t(i), 'a')).asset);
    files.push_back(player.film.asset);
    player.publish({200, json::compact(support::gallery_page("angband", files)), {{"Content-Type", "application/json"}}});
    CHECK(player.page() == "network null");
    CHECK(player.save(player.film).contains(R"("complete":true)"));

    // The shell reads requests as lines of JSON from the first pipe and writes its answers to the
    // second, so the test can play the part of a page from outside.
    int script[2], output[2];
    REQUIRE((::pipe(script) == 0 && ::pipe(output) == 0));
    const auto shell = shell::headless(script[0], output[1]);
    struct : shell::Listener { void called(shell::Call) override {} } nobody;
    shell->listen(nobody);
    std::promise<void> end;
    // The future is shared because several requests wait on it at the same time. Every file but
    // the film stays unanswered until `end` is set.
    player.serve([&, ended = end.get_future().share()](const support::Asked& asked, Reply&) {
        if (asked.field("hash") != player.film.asset.sha256) ended.wait();
    });
    media::Schemes schemes(*shell, player.state, player.store, player.client);
    // Declared after the shell and the schemes, so it is joined before they are destroyed.
    std::jthread window([&] { shell->run(); });
    const auto ask = [&](int id, const char* method, const std::string& scheme, const std::string& file) {
        ::dprintf(script[1], R"({"id":%d,"method":"%s","scheme":"%s","address":"%s://localhost/%s"})" "\n", id, method,
                  scheme.c_str(), scheme.c_str(), file.c_str());
    };
    const std::string own = fmt::format("{}/{}/6f9619ff-8b86-4011-b42d-00c04fc964ff/draft/full",
                                        account::session_tag(std::string(64, 'a')), std::string(32, 'b'));
    // Fourteen requests with the id 0 go in first, two for each file held back, to keep the
    // schemes busy before the three that matter.
    for (auto& owed : std::span(files).first(files.size() - 1)) {
        ask(0, "HEAD", "raradu-media", owed.sha256);
        ask(0, "GET", "raradu-private", own);
    }
    ask(1, "HEAD", "raradu-media", player.film.asset.sha256);
    ask(2, "OPTIONS", "raradu-media", files[0].sha256);
    ask(3, "OPTIONS", "raradu-private", own);
    std::set<char> answered;
    while (answered.size() < 3) {
        std::string line;
        for (char next; ::read(output[0], &next, 1) == 1 && next != '\n';) line += next;
        // `{"id":` takes six characters, so character 6 is the first digit of the id. An answer to
        // a request with id 0 would put a '0' in the set and fail the comparison below.
        if (line.starts_with(R"({"id":)")) answered.insert(line[6]);
    }
    CHECK(answered == std::set{'1', '2', '3'});
    // The held requests have to end before the thread can be joined, so they are let go before the
    // shell is told to quit.
    end.set_value();
    ::dprintf(script[1], R"({"quit":true})" "\n");            // `quit` would not wake the thread of a window
}

TEST_CASE("a copy that finds the disk full ends there, and says so") {
    Player player;
    CHECK(player.page() == "network null");
    files::interfere([](files::Step step, const files::Path& path) {
        // Only writes in the "chunks" directory fail.
        const bool is_full = step == files::Step::write && path.parent_path().filename() == "chunks";
        return is_full ? std::make_error_code(std::errc::no_space_on_device) : files::Failure();
    });
    CHECK(player.save(player.film) == "Could not flush the public media cache.");
    // Taken back at once, so that later writes meet the real disk again.
    files::interfere({});
    // The first failed write ends the copy; the film's other two sections are not fetched for
    // nothing.
    CHECK(player.sections_asked() == 1);
    CHECK(player.media().media_cache_summary()->kept.empty());
}

TEST_CASE("the cache's actions say what they take") {
    Player player;
    // The cache command is given a shell among its states. This one reads an empty input, and its
    // output is dropped.
    const auto shell = shell::headless(::open("/dev/null", O_RDONLY), ::open("/dev/null", O_WRONLY));
    player.states.add(*shell);
    // The hash is put in as raw JSON, so a test can pass null, a number or a quoted string.
    const auto act = [&](std::string_view action, std::string_view hash = "null") {
        return player("media_cache_request", fmt::format(R"({{"action": "{}", "hash": {}}})", action, hash));
    };
    CHECK(player.page() == "network null");
    const std::string picture = '"' + player.picture.asset.sha256 + '"';
    CHECK(act("Save", "7") != "null");
    CHECK(act("Save", picture) == "! Choose an available public media cache action.");
    CHECK(act("status") == "! Choose a reviewed public media file.");
    CHECK(act("status", R"("ABC")") == "! Choose a reviewed public media file.");
    CHECK(act("summary", picture) == "! This cache action does not accept a file path or hash.");
    CHECK(act("save", picture).contains(R"("complete":true,"kept":true)"));
    CHECK(act("unkeep", picture) == R"({"released":true})");
    // Releasing the copy left its 7 bytes, one chunk, in the cache and merely emptied `kept`. The
    // limit of 268435456 bytes is 256 MiB.
    CHECK(act("summary") == R"({"bytes":7,"reservedBytes":0,"byteLimit":268435456,"chunks":1,"chunkLimit":512,"documents":1,"kept":[]})");
    // Removing takes the bytes away, and clearing takes the saved gallery page too.
    CHECK(act("remove", picture).contains(R"("cachedBytes":0)"));
    CHECK(act("clear").contains(R"("documents":0)"));
}
