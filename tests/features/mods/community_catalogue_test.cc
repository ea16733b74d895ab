/*
 * Drives the community_mod_catalogue command against a scripted local service and checks both
 * directions: which filters turn into a request, and which replies are passed on. Answers come
 * back as one string, where a leading "! " marks a refusal, so pages and errors are compared in
 * the same way. The last case needs no service: it hands a parsed page straight to
 * resolve_author_page and checks which links it lets through.
 */
#include "mods/community_catalogue.h"
#include "json/read.h"
#include "support/local_service.h"
#include "support/profile.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using support::Reply;

namespace {

// The order of the members matters: the service uses the folder of the Profile base and the client
// uses the endpoints of the service, so each has to be built before the next.
struct Player : Profile {
    support::LocalService service{{.folder = folder.path}};
    net::Client client{service.endpoints()};
    Player() {
        states.add(client);
        set_offline(false);
    }

    // The query is pasted in as raw JSON, not as an escaped string, so a test can pass an object
    // with any keys and values.
    std::string browse(std::string_view query) const {
        return (*this)("community_mod_catalogue", fmt::format(R"({{"query": {}}})", query));
    }
    // Scripts the reply before each request and browses without filters, so the result depends on
    // the body alone.
    std::string answered(std::string body) {
        service.script("GET /api/content-sources", Reply{200, std::move(body)});
        return browse("{}");
    }
};

// Both arguments are pasted as text, which lets a test write a total such as 3.0 that a numeric
// parameter would not keep.
std::string page_with(std::string_view items, std::string_view total = "1") {
    return fmt::format(R"({{"games":[],"items":[{}],"pages":1,"sources":[],"total":{}}})", items, total);
}

}

TEST_CASE("the community's catalogue is asked with valid filters only, without a session") {
    Player player;
    const std::string invalid = "! Choose valid catalogue filters.";
    // Any result but the filter message counts as accepted, so it does not matter here whether the
    // request itself succeeds.
    const auto is_accepted = [&](std::string_view query) { return player.browse(query) != invalid; };
    CHECK(is_accepted(R"({"q": "first stars & more", "page": 2})"));
    const auto asked = player.service.asked().back();
    // The ampersand in the text has to be escaped, or it would end q and begin another parameter.
    // Filters that were not given are still sent, but empty.
    CHECK(asked.query == "kind=mod&q=first+stars+%26+more&game=&source=&page=2");
    CHECK(asked.header("x-quellspire-session").empty());
    CHECK(asked.header("user-agent").empty());
    // Eighty é take 160 bytes in UTF-8 and pass, while one more x is refused below, so the limit
    // counts characters and not bytes.
    std::string long_text;
    for (int i = 0; i < 80; ++i) long_text += "é";
    CHECK(is_accepted(R"({"q": ")" + long_text + R"("})"));
    CHECK(is_accepted(R"({"page": 10000, "game": "zelda64", "source": "a-1"})"));
    // Counted after the accepted queries, so the last check proves that none of the refused ones
    // reached the service.
    const auto count = player.service.asked().size();
    // Most of these lie just past something accepted above: 81 characters against 80, page 10001
    // against 10000, "Zelda" against lower case.
    for (std::string query : {R"({"q": ")" + long_text + R"(x"})", std::string(R"({"q": "a\tb"})"),
                              std::string(R"({"game": "Zelda"})"), std::string(R"({"page": 10001})"),
                              R"({"id": "ce-)" + std::string(32, 'A') + R"("})"})
        CHECK_FALSE(is_accepted(query));
    // An unknown key is an error as well; only the mark of an error is compared, not its wording.
    CHECK(player.browse(R"({"sort": "new"})").starts_with("! "));
    CHECK(player.service.asked().size() == count);
}

TEST_CASE("a page of the catalogue reaches the player as it came, or not at all") {
    Player player;
    CHECK(player.answered(page_with(R"({"more":1})")) == page_with(R"({"more":1})"));
    const std::string incomplete = "! Incomplete mod catalogue response.";
    // Starts with one item and adds 23, which gives the 24 that a page may hold; the next check
    // adds a 25th. The items are bare zeros, so their contents are not checked at this stage.
    std::string items = "0";
    for (int i = 1; i < 24; ++i) items += ",0";
    CHECK(player.answered(page_with(items)) == page_with(items));
    CHECK(player.answered(page_with(items + ",0")) == incomplete);
    // A total written as 3.0 is refused although its value is whole.
    CHECK(player.answered(page_with("", "3.0")) == incomplete);
    CHECK(player.answered(page_with("", "-1")) == incomplete);
    CHECK(player.answered("[]") == incomplete);
    CHECK(player.answered("<html>") == "! Invalid mod catalogue response.");
    // One byte more than 512 KiB. Blanks alone are no valid JSON either, so the different message
    // shows that the length is judged before parsing.
    CHECK(player.answered(std::string(524'289, ' ')) == "! The mod catalogue could not be loaded.");
    const auto answer = [&](Reply reply) {
        player.service.script("GET /api/content-sources", std::move(reply));
        return player.browse("{}");
    };
    // The redirect is reported as a failure and not followed.
    CHECK(answer({302, "", {{"Location", "/elsewhere"}}}) == "! The mod catalogue could not be loaded.");
    CHECK(answer({.fault = Reply::Fault::hangs_up}) == "! The mod catalogue is unavailable. Try again shortly.");
    CHECK(answer({200, std::string(1000, ' '), {}, Reply::Fault::cut_off}) == "! The mod catalogue was interrupted.");
    player.set_offline(true);
    // This page number is invalid too, so the answer shows that the offline setting is checked
    // before the filters.
    CHECK(player.browse(R"({"page": 10001})") ==
          "! Go online to browse the source catalogue. Your imported mods remain available.");
}

TEST_CASE("a mod of the catalogue leads to its author's page on a known host") {
    const auto hosts = mods::Reviewed().hosts;
    const auto resolve = [&](std::string_view items) {
        const auto page = mods::resolve_author_page(json::read<json::Value>(page_with(items)).value(), "ce-1", hosts);
        return page ? *page : page.error().text;
    };
    const auto leads_to = [&](std::string_view url) {
        // The first item shares the id but is a map, so the lookup has to compare the kind as well
        // and go on to the second.
        return resolve(fmt::format(
            R"({{"id": "ce-1", "kind": "map", "url": 1}}, {{"id": "ce-1", "kind": "mod", "url": {}}})", url));
    };
    const std::string unknown = "This source needs review before it can open from Tolvu.";
    // The address is normalised on the way: the host becomes lower case and the default port 443
    // is dropped.
    CHECK(leads_to(R"("https://GitHub.com:443/a")") == "https://github.com/a");
    // The first four each differ from an accepted address in one respect: scheme, user name, port
    // or subdomain. A known host therefore does not vouch for its subdomains.
    for (const char* url : {"http://github.com/a", "https://me@github.com/a", "https://github.com:8443/a",
                            "https://gist.github.com/a", "file:///etc/passwd", "javascript:alert(1)"})
        CHECK_MESSAGE(leads_to(fmt::format("\"{}\"", url)) == unknown, url);
    CHECK(leads_to("null") == "The author’s page is unavailable.");
    CHECK(leads_to(R"("github.com/a")") == "Invalid author page.");
    CHECK(resolve(R"({"id": "ce-2", "kind": "mod"})") == "This mod is no longer available in the catalogue.");
}
