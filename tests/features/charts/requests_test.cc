/*
 * Sends chart and thumbnail requests through the launcher's command interface to a scripted local
 * service, and looks at both the answer and the saved file. A document that arrives and passes its
 * checks is saved and marked online; when the service is out of reach or in trouble, a saved copy
 * is marked cached instead. Refused documents must leave the file untouched. Other cases save
 * straight into the cache to test its order, its limits and how it copes with a damaged file.
 */
#include "charts/requests.h"
#include "base/clock.h"
#include "json/read.h"
#include "support/chart.h"
#include "support/local_service.h"
#include "support/pictures.h"
#include "support/profile.h"
#include "support/soon.h"
#include <atomic>
#include <doctest/doctest.h>

using support::Reply;
using Fault = Reply::Fault;

namespace {

// Answers that start with "! " are refusals, as in the other expected texts here.
const std::string unsaved =
    "! No saved copy of this chart is available. Connect to the internet to load it first.";

// A profile with its own service, client and chart cache. The order of the members matters: the
// client and the cache are built from the endpoints of the service, so the service has to come
// first.
struct Player : Profile {
    support::LocalService service{{.folder = folder.path}};
    net::Client client{service.endpoints()};
    charts::Cache cache{folder.path, service.endpoints()};

    // Commands find the client and the cache through states, so both are added before any request
    // is made.
    Player() {
        states.add(client, cache);
        set_offline(false);
    }
    void publish(const json::Value& chart) { publish(Reply{200, json::compact(chart)}); }
    void publish(Reply reply) { service.script("GET /api/charts/document", std::move(reply)); }

    // An empty snapshot is sent as null, which asks for the newest chart instead of a particular
    // one.
    std::string ask(std::string_view action, std::string_view period = "7d", const std::string& snapshot = {}) const {
        return (*this)("chart_request",
                       fmt::format(R"({{"action": "{}", "kind": "interest", "period": "{}", "snapshot": {}}})", action,
                                   period, snapshot.empty() ? "null" : '"' + snapshot + '"'));
    }
    // The refusal, or which chart it is and from where.
    std::string chart(const std::string& snapshot = {}) const {
        // Chart ids have 36 characters and the test charts differ in the last two, so substr(34)
        // turns chart 1 into "01" and the whole answer into "online 01".
        const auto answer = ask("document", "7d", snapshot);
        if (answer.starts_with("! ")) return answer;
        const auto chart = json::read<json::Value>(answer).value();
        return fmt::format("{} {}", charts::text_at(chart, "transport", "mode"),
                           charts::text_at(chart, "snapshot", "id").substr(34));
    }
    std::string file() const { return text_in(folder / "public-charts-v1.json"); }
};

}

TEST_CASE("the picture that a chart names reaches a page when it is one that can be drawn") {
    Player player;
    const auto ask = [&](const std::string& thumbnail) {
        return player("chart_thumbnail", fmt::format(R"({{"thumbnail":"{}"}})", thumbnail));
    };
    const std::string place = "/api/game-artwork/kites", none = "! This picture is unavailable.";
    const auto answer = [&](Reply reply) {
        player.service.script("GET " + place, std::move(reply));
        return ask(place);
    };
    CHECK(answer({200, png(4, 4)}).starts_with(R"("data:image/png;base64,)"));
    // The header is valid, but a picture of 16,383 by 16,383 pixels is refused.
    CHECK(answer({200, png_without_pixels(16'383, 16'383)}) == none);
    CHECK(answer({200, "<svg/>"}) == none);
    CHECK(answer({404, png(4, 4)}) == none);
    // From here on nothing may reach the service: a path that is not artwork, an address on
    // another host and a request made offline are all turned down before anything is sent.
    const auto asked = player.service.asked().size();
    CHECK(ask("/api/charts/document") == none);
    CHECK(ask("https://elsewhere.example" + place) == none);
    player.set_offline(true);
    CHECK(ask(place) == none);
    CHECK(player.service.asked().size() == asked);
}

TEST_CASE("charts are asked for without a session, and saved copies stand in only where they may") {
    Player player;
    player.publish(support::chart(1));
    CHECK(player.chart() == "online 01");
    const auto asked = player.service.asked().back();
    CHECK(asked.query == "kind=interest&period=7d");
    CHECK(asked.header("x-quellspire-session").empty());
    CHECK(asked.header("accept") == "application/json");
    // The exact content of the file after a good chart. The cases below compare with it and put it
    // back.
    const auto kept = player.file();

    const std::string unreached = "! Community charts could not be reached.",
                      troubled = "! Community charts are temporarily unavailable.",
                      unreadable = "! The chart response could not be read.",
                      too_large = "! This chart response exceeds its size limit.";
    // The first text is the answer while chart 1 is saved, the second the answer once the file is
    // gone. An empty second text skips that step, because these replies are refused even with a
    // copy at hand. Status 503, 429 and broken connections allow the copy; 404, 403, a redirect
    // and content that is too large, unreadable or invalid do not.
    struct Case { Reply reply; std::string with_copy, without; };
    for (auto& [reply, with_copy, without] : std::vector<Case>{
             {{503}, "cached 01", troubled},
             {{429}, "cached 01", troubled},
             {{.fault = Fault::hangs_up}, "cached 01", unreached},
             {{200, std::string(1000, ' '), {}, Fault::cut_off}, "cached 01", "! The chart response was interrupted."},
             {{404}, "! This saved chart is unavailable. Choose the latest published chart.", ""},
             {{403}, troubled, ""},
             {{302, "", {{"Location", "/elsewhere"}}}, troubled, ""},
             {{200, std::string(2'000'001, ' ')}, too_large, ""},
             {{200, "<html>"}, unreadable, ""},
             {{200, "[]"}, unreadable, ""},
             {{200, json::compact(support::chart(2, 0))},
              "! This chart document is invalid. The previous saved chart was kept.", ""}}) {
        CAPTURE(with_copy);
        player.publish(reply);
        CHECK(player.chart() == with_copy);
        CHECK(player.file() == kept);
        if (without.empty()) continue;
        // Without the file the same reply has to show its own error. The file is then restored, as
        // the next case expects a saved copy again.
        std::filesystem::remove(player.folder / "public-charts-v1.json");
        CHECK(player.chart() == without);
        write_text(player.folder / "public-charts-v1.json", kept);
    }
    // An answer without a chart is passed on, but its transport member is replaced by the
    // launcher's own. Even null becomes an object that carries the mode.
    player.publish({200, R"({"available": false, "transport": 7})"});
    CHECK(player.ask("document") == R"({"available":false,"transport":{"mode":"online"}})");
    player.publish({200, "null"});
    CHECK(player.ask("document") == R"({"transport":{"mode":"online"}})");
    CHECK(player.ask("documents") == "! Charts support public read-only views.");
}

TEST_CASE("a silent service keeps nobody waiting long for a chart that is saved") {
    // These are declared before the player, so they are destroyed after it. The service's handler
    // refers to them and must not outlive them.
    std::atomic<bool> is_shown = false, was_awaited = false;
    std::optional<ClocksAhead> later;
    Player player;
    player.publish(support::chart(1));
    CHECK(player.chart() == "online 01");
    // The handler puts the clocks five seconds ahead and then holds its reply until the chart is
    // shown or 15 seconds have passed. Had the request waited for the reply, is_shown would still
    // be false by then and was_awaited would become true.
    player.service.script("GET /api/charts/document", [&](const support::Asked&) {
        later.emplace(std::chrono::seconds(5));
        was_awaited = !soon([&] { return is_shown.load(); }, std::chrono::seconds(15));
        return Reply{503};
    });
    CHECK(player.chart() == "cached 01");
    is_shown = true;
    CHECK_FALSE(was_awaited);
}

TEST_CASE("the list of days has at most thirty") {
    Player player;
    const auto days = [&](std::string items) {
        player.service.script("GET /api/charts/history", Reply{200, R"({"items":[)" + items + "]}"});
        return player.ask("history");
    };
    // One item here and 29 from the loop make thirty, the most that is accepted; one more refuses
    // the whole list instead of shortening it.
    std::string thirty = "0";
    for (int day = 1; day < 30; ++day) thirty += ",0";
    CHECK(days(thirty).ends_with(R"("transport":{"mode":"online"}})"));
    CHECK(days(thirty + ",0") == "! The chart date list is unavailable.");
}

TEST_CASE("offline, the last dozen charts are there, the latest day first") {
    Player player;
    player.set_offline(true);
    CHECK(player.chart() == unsaved);
    CHECK(player.ask("history") == R"({"items":[],"transport":{"mode":"cached"}})");
    // Twelve charts are kept. After thirteen saves number 1 is gone; saving 5 again drops nothing,
    // as it was there already; 20 pushes out 2, and 21 pushes out 3.
    for (int number = 1; number <= 13; ++number) REQUIRE(player.cache.save(support::chart(number)));
    REQUIRE(player.cache.save(support::chart(5)));            // again: it moves to the front
    REQUIRE(player.cache.save(support::chart(20, 2, "2026-03-04")));
    REQUIRE(player.cache.save(support::chart(21, 2, "2026-03-03")));
    // The day decides, not the order of saving: 21 was saved last but is for an earlier day than
    // 20.
    CHECK(player.chart() == "cached 20");
    const auto days = player.ask("history");
    CHECK(days.starts_with(R"({"items":[{"day":"2026-03-04","id":"00000000-0000-0000-0000-000000000020",)"));
    CHECK(player.chart(support::chart_id(5)) == "cached 05");
    for (int dropped : {1, 2, 3}) CHECK(player.chart(support::chart_id(dropped)) == unsaved);
    // Saved charts belong to their period, so those for 7d do not stand in for 30d.
    CHECK(player.ask("document", "30d") == unsaved);
    CHECK(player.service.asked().empty());
}

TEST_CASE("damage to the file costs a chart, or all of them, and never more") {
    Player player;
    for (int number : {1, 2}) REQUIRE(player.cache.save(support::chart(number)));
    const auto file = player.file();
    player.set_offline(true);

    // The new text has the same length and leaves the JSON readable, so parsing alone would not
    // notice it. The changed chart is given up and the one before it is still used.
    std::string changed = file;
    changed.replace(changed.find("OpenTTD"), 7, "OpenTTX");   // in the newest
    write_text(player.folder / "public-charts-v1.json", changed);
    CHECK(player.chart() == "cached 01");
    CHECK(player.chart(support::chart_id(2)) == unsaved);

    // Cut in half, without the expected members, or longer than the limit of 4,000,000 bytes: the
    // whole file counts as empty, but it must not stop the next save.
    for (auto& broken : {file.substr(0, file.size() / 2), std::string("{}"), file + std::string(4'000'000, ' ')}) {
        write_text(player.folder / "public-charts-v1.json", broken);
        CHECK(player.chart() == unsaved);
        REQUIRE(player.cache.save(support::chart(3)));
        CHECK(player.chart() == "cached 03");
    }
}

TEST_CASE("older charts make room for new ones, and a chart that cannot be saved is shown with a warning") {
    Player player;
    // Charts with 900 rows are large enough for the size limit to drop old ones well before there
    // are twelve.
    for (int number = 1; number <= 6; ++number) REQUIRE(player.cache.save(support::chart(number, 900)));
    CHECK(player.file().size() <= 4'000'000);
    CHECK(player.file().contains(support::chart_id(6)));
    CHECK_FALSE(player.file().contains(support::chart_id(1)));

    // A directory with the file's name makes the save fail. The chart itself is good, so it is
    // still delivered, with the reason added as cacheWarning.
    std::filesystem::remove(player.folder / "public-charts-v1.json");
    std::filesystem::create_directory(player.folder / "public-charts-v1.json");
    player.publish(support::chart(7));
    CHECK(player.ask("document").contains(R"("cacheWarning":"Could not replace the local data file.")"));
}
