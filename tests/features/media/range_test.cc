/*
 * Checks how request headers become one span of bytes, and how that span becomes an answer.
 * `parse_media_range` yields a status with the first and last byte, both included, or nothing when
 * it refuses; `media_response` derives its headers from that and turns away pictures it will not
 * show.
 */
#include "media/range.h"
#include "support/pictures.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace media;

TEST_CASE("one range of a file is answered, and everything else refused") {
    const std::string digest(64, 'a'), tag = '"' + digest + '"';
    const auto ask = [&](std::map<std::string, std::string> headers, std::uint64_t size = 1000,
                         std::string mime = "image/webp") {
        const auto range = parse_media_range(headers, {digest, std::move(mime), size});
        return range ? fmt::format("{} {}-{}", range->status, range->first, range->last) : "refused";
    };
    struct Case { const char* range; const char* answer; };
    // An end past the file is cut to its last byte, 999, and a suffix counts from the end: `-100`
    // starts at 1000 - 100 = 900. Byte 1000 would be one past the last. 18446744073709551616 is
    // 2^64, one more than 64 bits hold, and must be refused instead of wrapping round to 0.
    for (auto [range, answer] : {
             Case{"bytes=0-", "206 0-999"}, Case{"bytes=0-5000", "206 0-999"}, Case{"bytes=7-7", "206 7-7"},
             Case{"bytes=-100", "206 900-999"}, Case{"bytes=-5000", "206 0-999"}, Case{"bytes=1000-", "refused"},
             Case{"bytes=5-4", "refused"}, Case{"bytes=-0", "refused"}, Case{"bytes=-", "refused"},
             Case{"bytes=", "refused"},
             Case{"Bytes=0-1", "refused"}, Case{"bytes= 0-1", "refused"}, Case{"bytes=0-1,5-6", "refused"},
             Case{"bytes=+0-1", "refused"}, Case{"items=0-1", "refused"}, Case{"bytes=0-1\x7f", "refused"},
             Case{"bytes=18446744073709551616-", "refused"}, Case{"bytes=0-18446744073709551616", "refused"},
         }) {
        CAPTURE(range);
        CHECK(ask({{"range", range}}) == answer);
    }
    // The number is still 0, which would be a valid start, so it is the length of the header that
    // is refused.
    CHECK(ask({{"range", "bytes=" + std::string(95, '0') + "-"}}) == "refused");
    // An open range of a video ends after 2 MiB, at byte 2097151, while an image of the same size
    // is given to its end.
    CHECK(ask({{"range", "bytes=0-"}}, 10'000'000, "video/mp4") == "206 0-2097151");
    CHECK(ask({{"range", "bytes=0-"}}, 10'000'000) == "206 0-9999999");

    CHECK(ask({{"range", "bytes=5-"}, {"if-range", tag}}) == "206 5-999");
    // Without its quotes the digest is no matching tag, so the range is dropped and the whole file
    // is sent.
    CHECK(ask({{"range", "bytes=5-"}, {"if-range", digest}}) == "200 0-999");
    CHECK(ask({{"if-range", "\x80"}}) == "refused");
    // 134217728 bytes, or 128 MiB, is the most that is sent whole.
    CHECK(ask({}, 134'217'728) == "200 0-134217727");
    CHECK(ask({}, 134'217'729) == "refused");
    CHECK(ask({}, 0) == "refused");

    const auto part = media_response({206, 0, 998}, {digest, "image/webp", 1000}, "…");
    CHECK(part.headers.at("content-range") == "bytes 0-998/1000");
    // The length follows from the range, 998 - 0 + 1, and not from the short body given here.
    CHECK(part.headers.at("content-length") == "999");
    CHECK(part.headers.at("etag") == tag);
    CHECK(part.headers.at("access-control-allow-origin") == "app://launcher");
    CHECK_FALSE(media_response({200, 0, 999}, {digest, "video/mp4", 1000}, "…").headers.contains("content-range"));
    CHECK(media_error_response(416, 1000).headers.at("content-range") == "bytes */1000");
}

TEST_CASE("a small file that is a huge picture, or none, reaches no page") {
    const auto status = [](std::string picture) {
        const std::uint64_t size = picture.size();
        // The stated size fits the body, so the picture's own dimensions are what decides: about
        // 16.6 million pixels pass and about 268 million do not.
        return media_response({200, 0, size - 1}, {std::string(64, 'a'), "image/webp", size}, std::move(picture)).status;
    };
    CHECK(status(png_without_pixels(7'680, 2'160)) == 200);
    CHECK(status(png_without_pixels(16'383, 16'383)) == 502);
    CHECK(status("<svg/>") == 502);
}
