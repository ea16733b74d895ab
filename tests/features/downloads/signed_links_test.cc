/*
 * Builds signed package links in which one detail at a time is altered, and checks which of them
 * the approval functions let through. One lambda makes a good link with a chosen time left, an
 * editing lambda changes it, and two others pass it on with its expiry, for uploads and for
 * private downloads. A refusal thus comes from the edit or from the time left.
 */
#include "downloads/signed_links.h"
#include "base/clock.h"
#include "support/local_service.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace downloads;

TEST_CASE("only fresh links for exactly the announced file are used") {
    const net::Endpoints endpoints;
    const std::string sha256(64, 'a'), signature(64, 'b');
    const SignedFile file{100, sha256};
    // A link that ends in so many milliseconds, with something about it changed.
    auto link = [&](std::int64_t ms, auto change) {
        const std::uint64_t expires = now_unix_ms() + ms;
        std::string url = fmt::format("{}/builds/1?signature={}&expires={}&bytes=100&sha256={}", endpoints.packages,
                                      signature, expires, sha256);
        change(url);
        return std::pair(url, date_time(expires));
    };
    auto same = [](std::string&) {};
    auto replaced = [](std::string what, std::string by) {
        // Each text to replace must occur in the link: find would otherwise give npos, and replace
        // would throw std::out_of_range.
        return [=](std::string& url) { url.replace(url.find(what), what.size(), by); };
    };
    auto uploads = [&](std::int64_t ms, auto change) {
        auto [url, expiry] = link(ms, change);
        return approve_upload_url(endpoints, url, expiry, "builds/1", file).has_value();
    };
    auto downloads = [&](std::int64_t ms, auto change) {
        auto [url, expiry] = link(ms, change);
        return approve_private_download_url(endpoints, url, expiry, file).has_value();
    };
    CHECK(uploads(300'000, same));
    CHECK_FALSE(uploads(310'000, same));
    CHECK_FALSE(uploads(0, same));
    CHECK(downloads(60'000, same));
    CHECK_FALSE(downloads(70'000, same));
    CHECK(downloads(60'000, replaced(".example/", ".example:443/")));
    for (auto& [what, by] : {std::pair("https:", "http:"),
                             {".example/", ".example:444/"},
                             {"https://", "https://a@"},
                             {"packages.", "other."},
                             {"bytes=100", "bytes=0100"},
                             {"&bytes", "&x=1&bytes"},
                             {"signature=b", "signature=B"},
                             {"?", "?#"}})
        CHECK_FALSE(downloads(60'000, replaced(what, by)));
    // %31 is the escaped form of 1, so the path means the same but is not written the same, and
    // that is enough for a refusal.
    CHECK_FALSE(uploads(60'000, replaced("builds/1", "builds/%31")));

    CHECK(downloads(60'000, [](std::string& url) { url = "https://store1.packages.tolvu.example/a?sig=1"; }));
    // The store's name has to be one plain label: store1 passes, but a dot, a hyphen or an empty
    // name does not.
    for (auto host : {"a.b", "a-b", ""})
        CHECK_FALSE(downloads(
            60'000, [&](std::string& url) { url = fmt::format("https://{}.packages.tolvu.example/a?sig=1", host); }));
}
