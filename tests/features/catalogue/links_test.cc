/*
 * Checks which web addresses are taken and what is found for a game's id. Documentation pages and
 * the evidence for a browser edition's rights have to be public HTTPS addresses, while the links
 * of charts are held against a few known hosts. Browser editions are read from small documents
 * made here, repositories and setup guides from the program's own catalogue.
 */
#include "catalogue/browser_editions.h"
#include "catalogue/project_links.h"
#include "net/endpoints.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace catalogue;

TEST_CASE("only public pages are opened") {
    const std::string odd = "Project documentation must use a public HTTPS URL without credentials.";
    struct Case { std::string address, answer; };
    for (auto& [address, answer] :
         {Case{"https://Docs.Example.org:443", "https://docs.example.org/"},
          Case{"https://example.org/" + std::string(2048 - 20, 'a'),
               "https://example.org/" + std::string(2048 - 20, 'a')},
          Case{"https://example.org/" + std::string(2049 - 20, 'a'), "Invalid bundled project URL."},
          Case{"example.org", "Invalid bundled project URL."},
          Case{"mailto:someone@example.org", "Project documentation needs a public HTTPS host."},
          Case{"http://example.org/", odd}, Case{"https://me@example.org/", odd},
          Case{"https://example.org:8443/", odd}, Case{"https://localhost/", odd}, Case{"https://a.localhost/", odd},
          Case{"https://printer.local/", odd}, Case{"https://192.168.0.1/", odd}, Case{"https://0x7f.1/", odd},
          Case{"https://[::1]/", odd}}) {
        // The address and the error's text are compared as one string, so a case needs a single
        // expected answer.
        auto checked = public_documentation_url(address);
        CHECK((checked ? *checked : checked.error().text) == answer);
    }
}

TEST_CASE("links of charts lead to the maker's sites or to GitHub") {
    const net::Endpoints endpoints;
    for (auto link : {"https://www.tolvu.example/a", "https://community.tolvu.example/", "https://github.com/a/b"})
        CHECK(is_allowed_public_link(link, false, endpoints));
    // GitHub counts by its exact host, so a subdomain is refused, and so are plain HTTP, another
    // port and a user name. Paths without a host are refused as long as the second argument is
    // false.
    for (auto link : {"https://x.github.com/", "http://github.com/", "https://github.com:444/",
                      "https://me@github.com/", "/path", "//github.com"})
        CHECK_FALSE(is_allowed_public_link(link, false, endpoints));
    CHECK(is_allowed_public_link("/", true, endpoints));
    // Browsers read what follows two slashes as a host and treat a backslash like a slash, so
    // neither of these is taken for a plain path.
    CHECK_FALSE(is_allowed_public_link("//example.org", true, endpoints));
    CHECK_FALSE(is_allowed_public_link("/a\\b", true, endpoints));
}

TEST_CASE("releases come from the repository that the catalogue names") {
    CHECK(github_repository("nanosaur") == "jorio/Nanosaur");
    CHECK(github_repository("rpcs3") == "RPCS3/rpcs3-binaries-win");
    CHECK(github_repository("banjo-raraduiled").error() == Error("This project does not have a supported GitHub repository."));
    CHECK(developer_setup_guide("nanosaur").error() == Error("No developer setup guide for this edition."));
    CHECK(developer_setup_guide("openmw"));
}

TEST_CASE("a browser edition is admitted only with reviewed rights") {
    // Makes a document with one game and returns the admitted address or the error's text. The
    // rights always name the same address, so a case changes the game's own address, the mode or
    // the evidence. The word null gives an edition without rights.
    auto edition = [](std::string url, std::string rights, std::string evidence = "https://example.org/licence") {
        if (rights != "null")
            rights = fmt::format(R"({{"url": "https://EXAMPLE.org:443/play", "mode": "{}", "evidence": "{}"}})", rights,
                                 evidence);
        const auto document =
            fmt::format(R"({{"game": {{"url": "{}", "titlePrefix": "-", "rights": {}}}}})", url, rights);
        auto found = find_browser_edition(document, "game");
        return found ? found->url : found.error().text;
    };
    const std::string needs_review = "This player requires a distribution review.";
    for (auto mode : {"shareware", "licensed-game", "local-files"})
        CHECK(edition("https://EXAMPLE.org:443/play", mode) == "https://example.org/play");
    CHECK(edition("https://EXAMPLE.org:443/play", "Shareware") == needs_review);
    CHECK(edition("https://EXAMPLE.org:443/play", "null") == needs_review);
    // The slash at the end makes this another page than the one whose rights were reviewed.
    CHECK(edition("https://EXAMPLE.org:443/play/", "shareware") == needs_review);
    CHECK(edition("https://EXAMPLE.org:443/play", "shareware", "http://example.org/") ==
          "Project documentation must use a public HTTPS URL without credentials.");
    CHECK(find_browser_edition("{}", "game").error() == Error("No reviewed browser edition for this game."));
    // The broken entry belongs to another game, yet the whole document counts as unavailable.
    CHECK(find_browser_edition(R"({"a": {"url": "x", "url": "x"}})", "game").error() ==
          Error("Browser catalogue unavailable."));
    CHECK(browser_setup_guide("funkin").error() == Error("No setup guide for this browser edition."));
}
