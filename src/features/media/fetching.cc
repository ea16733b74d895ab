/*
 * Asks the community service for a gallery page, for confirmation of an asset, or for one section
 * of its bytes, and turns what comes back into a value or a FetchError. The three share one path:
 * an address, a request whose profile caps its size and time, then checks of the status, the
 * headers and the body, in that order. The status goes first so that a 404 is told as gone and a
 * 503 as transient, before the stricter checks could call them something else. Nothing is kept
 * between calls.
 */
#include "media/fetching.h"
#include "base/text.h"
#include "json/read.h"
#include "media/range.h"
#include "media/validation.h"
#include "net/endpoints.h"
#include <algorithm>
#include <fmt/format.h>

namespace media {
namespace {

constexpr std::uint64_t largest_page = 2'097'152;
const net::Headers as_it_is = {{"Accept-Encoding", "identity"}};

// The 20 seconds cover the whole exchange whatever `patience` is, so a patience of zero still
// cannot wait longer than that.
net::Profile profile(std::uint64_t largest_answer, net::Seconds patience = {}) {
    return {.connect = net::Seconds(5), .head = patience, .read = {}, .whole = net::Seconds(20),
            .largest_answer = largest_answer, .agent = agent("/public-media")};
}

std::string address(const net::Client& client, const char* what, std::vector<std::pair<std::string, std::string>> query) {
    return fmt::format("{}/api/project-media/{}?{}", client.endpoints().community, what, encode_form(query));
}

// Timeouts, rate limits and server errors may pass, so they are transient; other refusals, such as
// a 403, are rejected. Passing here does not settle the exact status: the callers still ask for
// 200 or 206 themselves.
Fetched<> check_media_status(const net::Head& head) {
    if (head.good()) return {};
    if (head.status == 404) return gone();
    if (head.status == 408 || head.status == 429 || head.status >= 500)
        return transient(in_trouble);
    return rejected("The public media request was rejected. No alternate address was followed.");
}

std::string_view media_type(const net::Head& head) {
    const auto value = head.header("content-type").value_or("");
    return is_plain_header(value) ? trim(value.substr(0, value.find(';'))) : std::string_view();
}

// An empty result equals no length, so it fails check_media_headers. It is not greater than any
// length either, so a gallery page without a readable length goes on to the capped read.
std::optional<std::uint64_t> content_length(const net::Head& head) {
    const auto text = head.header("content-length").value_or("");
    return whole_number(text.substr(text.starts_with('+')));
}

// `length` is that of the body in this answer: the whole file for a HEAD, the section's own for a
// range.
Fetched<> check_media_headers(const net::Head& head, const Asset& asset, std::uint64_t length) {
    const auto encoding = head.header("content-encoding");
    if (head.header("etag") == fmt::format("\"{}\"", asset.sha256) && content_length(head) == length &&
        media_type(head) == asset.metadata.mime && (!encoding || encoding == "identity" || !is_plain_header(*encoding)))
        return {};
    return rejected("The media representation changed or returned invalid headers. Refresh its gallery.");
}

}

// A file of 2,500,000 bytes has sections 0 to 2, and section 2 has 2,500,000 - 2,097,152 = 402,848
// bytes. `number` must be below section_count: for section 3 the subtraction would wrap round and
// a full section would be returned.
std::uint64_t section_length(std::uint64_t size, std::uint64_t number) {
    return std::min(size - number * section_size, section_size);
}

Fetched<Document> fetch_gallery_page(net::Client& client, const std::string& project,
                                     const std::optional<std::string>& after, std::chrono::seconds patience) {
    std::vector<std::pair<std::string, std::string>> query = {{"projectId", project}};
    if (after) query.emplace_back("after", *after);
    auto stream = client.open(profile(largest_page, patience), {.address = address(client, "gallery", query),
                                                      .headers = {{"Accept", "application/json"}, as_it_is[0]}});
    if (!stream) return transient("The gallery connection was interrupted.");
    const net::Head& head = stream->head();
    TRY(check_media_status(head));
    if (head.status != 200 || media_type(head) != "application/json" || content_length(head) > largest_page)
        return unreadable("This gallery response exceeds its allowed format or size.");

    // A page that is too large would be so again, so it is unreadable; a broken connection is
    // transient.
    const auto text = stream->rest();
    if (!text && text.error() == net::Failure::too_large)
        return unreadable("This gallery response exceeds its size limit.");
    if (!text) return transient("The gallery response was interrupted.");
    auto page = json::read<Document>(*text);
    if (!page) return unreadable("This gallery response could not be read. The saved copy was kept.");
    if (auto valid = validate_public_media_document(*page, project); !valid) return unreadable(valid.error().text);
    return std::move(*page);
}

Fetched<> confirm_media_file(net::Client& client, const Asset& asset, std::chrono::seconds patience) {
    if (!is_valid_public_asset(asset)) return rejected("Choose a reviewed media file.");
    const auto answer = client.send(profile(0, patience), {.method = "HEAD", .address = address(client, "asset", {{"hash", asset.sha256}}),
                                                 .headers = as_it_is});
    if (!answer) return transient("The media connection was interrupted.");
    TRY(check_media_status(*answer));
    // A content-range would mean that the length is told of a part, which says nothing sure about
    // the whole file.
    if (answer->status != 200 || answer->header("content-range"))
        return rejected("The media size could not be confirmed.");
    return check_media_headers(*answer, asset, asset.size_bytes);
}

Fetched<std::string> fetch_media_section(net::Client& client, const Asset& asset, std::uint64_t number,
                                         std::stop_token stop) {
    if (!is_valid_public_asset(asset)) return rejected("Choose a reviewed media file.");
    if (number >= section_count(asset.size_bytes)) return rejected("Choose an available media section.");
    const auto length = section_length(asset.size_bytes, number), first = number * section_size;
    // Both ends are inclusive: section 2 of 2,500,000 bytes is "2097152-2499999".
    const auto range = fmt::format("{}-{}", first, first + length - 1);
    // With If-Range, a service whose file has another tag sends the whole of it with 200 instead
    // of a part, and the check for 206 then refuses it.
    auto stream = client.open(profile(length), {.address = address(client, "asset", {{"hash", asset.sha256}}),
                                                .headers = {as_it_is[0], {"Range", "bytes=" + range},
                                                            {"If-Range", fmt::format("\"{}\"", asset.sha256)}},
                                                .stop = std::move(stop)});
    if (!stream) return transient("The media download was interrupted.");
    const net::Head& head = stream->head();
    TRY(check_media_status(head));
    if (head.status != 206 || head.header("content-range") != fmt::format("bytes {}/{}", range, asset.size_bytes))
        return rejected("The service returned a different media section. Refresh the gallery.");
    TRY(check_media_headers(head, asset, length));

    auto bytes = stream->rest();
    // More bytes than asked for is a wrong answer and not an interruption, so it falls through to
    // rejected like a short body.
    if (!bytes && bytes.error() != net::Failure::too_large) return transient("The media section was interrupted.");
    if (!bytes || bytes->size() != length) return rejected("The complete media section could not be confirmed.");
    return std::move(*bytes);
}

}
