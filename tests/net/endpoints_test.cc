/*
 * Checks the loading of endpoints.json from a temporary folder. Each case writes its text to that
 * one file, loads it, and folds the result into one string: the two addresses, or the error
 * without the folder's path.
 */
#include "net/endpoints.h"
#include "support/folder.h"
#include <doctest/doctest.h>

using net::Endpoints;

TEST_CASE("the endpoints file names hosts in place of the defaults, and nothing but hosts") {
    TemporaryFolder folder;
    REQUIRE(Endpoints::load(folder.path));
    CHECK((*Endpoints::load(folder.path))->community == Endpoints().community);

    auto load = [&](std::string_view text) {
        write_text(folder / "endpoints.json", text);
        auto loaded = Endpoints::load(folder.path);
        return loaded ? (*loaded)->community + " " + (*loaded)->site
                      : loaded.error().text.substr(folder.path.native().size());
    };
    // A port ends at 65535, so 80801 is refused.
    CHECK(load(R"({"community": "https://a.example:8443", "site": "http://127.0.0.1:80801"})") ==
          "/endpoints.json: \"http://127.0.0.1:80801\" is no address such as https://community.example");
    CHECK(load(R"({"community": "https://a.example:8443", "site": "http://127.0.0.1:8080"})") ==
          "https://a.example:8443 http://127.0.0.1:8080");
    for (const char* wrong : {R"({"community": "http://127.0.0.1:8080"})", R"({"updates": "https://a.example/path"})",
                              R"({"site": "http://a.example"})", R"({"hosts": []})", "{"}) {
        CAPTURE(wrong);
        CHECK(load(wrong).starts_with("/endpoints.json: "));
    }
}
