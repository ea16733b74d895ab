/*
 * Turns the Range and If-Range headers of a page into the bytes to send, and builds the answers
 * with their headers. The Range that parse_media_range gives is meant for media_response, which
 * takes the status and the length from it and not from the body, so the body must hold just those
 * bytes. Where there is no Range, media_error_response makes an answer without a body. Nothing is
 * shared between calls.
 */
#include "media/range.h"
#include "base/text.h"
#include "images/for_pages.h"
#include "shell/assets.h"
#include <algorithm>
#include <fmt/format.h>

namespace media {
namespace {

constexpr std::uint64_t largest_file = 134'217'728, most_of_video = 2'097'152;

// "bytes=FIRST-LAST", "bytes=FIRST-" or "bytes=-COUNT", the last bytes of the file.
std::optional<Range> read_range(std::string_view text, std::uint64_t size) {
    constexpr std::string_view unit = "bytes=";
    const auto dash = text.find('-');
    if (text.size() > 100 || !text.starts_with(unit) || dash == text.npos) return std::nullopt;
    const auto from = text.substr(unit.size(), dash - unit.size()), to = text.substr(dash + 1);
    const auto first = whole_number(from), last = whole_number(to);
    if ((!from.empty() && !first) || (!to.empty() && !last) || (!first && !last)) return std::nullopt;
    // Of 1000 bytes, "bytes=-200" gives 800 to 999. "bytes=-5000" gives the whole file, as without
    // the min the subtraction would wrap around. "bytes=-0" gives 1000 to 999, which
    // parse_media_range refuses.
    if (!first) return Range{206, size - std::min(*last, size), size - 1};
    // Of 1000 bytes, "bytes=900-5000" ends at 999. The size must not be zero here;
    // parse_media_range sees to that first.
    return Range{206, *first, std::min(last.value_or(size - 1), size - 1)};
}

}

bool is_plain_header(std::string_view value) {
    return std::ranges::all_of(value, [](char c) { return c == '\t' || (c >= ' ' && c <= '~'); });
}

std::optional<Range> parse_media_range(const std::map<std::string, std::string>& headers, const Content& file) {
    // Names are looked up in lower case, so the map must hold them that way.
    const auto asked = headers.find("range"), condition = headers.find("if-range");
    for (const auto& header : {asked, condition})
        if (header != headers.end() && !is_plain_header(header->second)) return std::nullopt;
    if (file.size == 0 || file.size > largest_file) return std::nullopt;
    // A page that has bytes of another file must not join these to them: if the tag differs, the
    // range is ignored and the whole file is sent with 200.
    const bool is_other_file = condition != headers.end() && condition->second != file.tag();
    if (asked == headers.end() || is_other_file) return Range{200, 0, file.size - 1};

    auto range = read_range(asked->second, file.size);
    if (!range || range->first >= file.size || range->last < range->first) return std::nullopt;
    // "bytes=0-" of a 10 MiB video becomes 0 to 2097151, and content-range still tells the full
    // size, so the rest can be asked for. The sum cannot overflow, because first is below a size
    // of at most 128 MiB.
    if (file.mime == "video/mp4") range->last = std::min(range->last, range->first + most_of_video - 1);
    return range;
}

shell::MediaAnswer media_response(const Range& range, const Content& file, std::string body) {
    // The check needs all bytes of the picture, hence the comparison of the sizes.
    const bool is_picture = file.mime == "image/webp" && body.size() == file.size;
    if (is_picture && !images::is_for_pages(body)) return media_error_response(502);
    shell::MediaAnswer answer{range.status,
                              {{"content-type", file.mime},
                               {"content-length", std::to_string(range.size())},
                               {"accept-ranges", "bytes"},
                               {"etag", file.tag()},
                               {"cache-control", "no-store"},
                               {"x-content-type-options", "nosniff"},
                               {"access-control-allow-origin", std::string(shell::page_origin)},
                               {"vary", "Origin"},
                               {"access-control-expose-headers", "Content-Length, Content-Range, ETag"}},
                              std::move(body)};
    if (range.status == 206)
        answer.headers["content-range"] = fmt::format("bytes {}-{}/{}", range.first, range.last, file.size);
    return answer;
}

shell::MediaAnswer media_error_response(int status, std::optional<std::uint64_t> size) {
    shell::MediaAnswer answer{status,
                              {{"cache-control", "no-store"},
                               {"content-length", "0"},
                               {"access-control-allow-origin", std::string(shell::page_origin)},
                               {"x-content-type-options", "nosniff"},
                               {"accept-ranges", "bytes"}},
                              {}};
    if (size) answer.headers["content-range"] = fmt::format("bytes */{}", *size);
    return answer;
}

shell::MediaAnswer media_preflight_response() {
    return {204,
            {{"access-control-allow-origin", std::string(shell::page_origin)},
             {"access-control-allow-methods", "GET, HEAD, OPTIONS"},
             {"access-control-allow-headers", "Range, If-Range"},
             {"access-control-max-age", "0"}},
            {}};
}

}
