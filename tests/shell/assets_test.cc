/*
 * Tests the pages built into the program, from unpacking them to serving them with a security
 * policy.
 */
#include "base/base64.h"
#include "base/digest.h"
#include "shell/assets.h"
#include <doctest/doctest.h>

using namespace shell;

TEST_CASE("the pages are carried inside the program") {
    auto page = asset("/index.html");
    REQUIRE(page);
    CHECK(page->starts_with("<!doctype html>"));
    CHECK(!asset("index.html"));
    CHECK(!asset("/nowhere.html"));
    CHECK(!asset("/"));

    // The sizes are explicit. The second input lacks the last two bytes of the first, and must
    // give nothing rather than half a text.
    CHECK(unpack({"\x0b\x02\x80hello\x03", 9}) == "hello");
    CHECK(!unpack({"\x0b\x02\x80hell", 7}));
    CHECK(!unpack("hello"));
}

TEST_CASE("a page brings a policy that admits its scripts") {
    // Query and fragment are not part of the asset's name.
    auto answer = serve_page("/index.html?from=tray#top");
    CHECK(answer.status == 200);
    CHECK(answer.headers["content-type"] == "text/html; charset=utf-8");
    const std::string& policy = answer.headers["content-security-policy"];
    CHECK(policy.starts_with("default-src 'self'; img-src 'self' data: https://"));
    // Cuts the first script's path out of the page, from behind the five characters of src=" to
    // the next quote.
    std::string_view script = std::string_view(answer.body).substr(answer.body.find("src=\"") + 5);
    auto digest = sha256(asset(script.substr(0, script.find('"'))).value_or("no such script"));
    std::string hash = base64({reinterpret_cast<const char*>(digest.data()), digest.size()});
    // Searches from script-src on, so a hash in an earlier directive does not count.
    CHECK(policy.substr(policy.find("; script-src 'self' ")).contains("'sha256-" + hash + "'"));

    CHECK(serve_page("/missing.js").status == 404);
}
