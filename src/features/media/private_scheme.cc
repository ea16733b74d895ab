/*
 * Answers requests for private media by asking the community service with the player's session
 * token. Window, origin and address are checked first, without the network; then a HEAD tells the
 * file's digest, type and size, the wanted range is worked out from these, and a GET brings its
 * bytes. The caller is read from the store again after the waits, so that a file asked for by one
 * account is not handed out once another has signed in. Refusals travel as status numbers and
 * become answers at the end, except 401, which may first lead to another round with a newer token.
 */
#include "media/private_scheme.h"
#include "account/session.h"
#include "base/digest.h"
#include "base/text.h"
#include "media/range.h"
#include "net/endpoints.h"
#include "shell/assets.h"
#include "shell/configuration.h"
#include <algorithm>
#include <fmt/format.h>

namespace media {
namespace {

constexpr std::uint64_t largest_clip = 25'165'824, largest_thumbnail = 262'144;

template <class T> using Found = std::expected<T, int>;       // or the status that refuses
std::unexpected<int> refuse(int status) { return std::unexpected(status); }

// Only the slash is unescaped, in either case: "a%2Fb" becomes "a/b", and other escapes stay as
// they are. The two characters removed here and the one removed by the loop make up the three of
// the escape.
std::string unescape_slashes(std::string_view path) {
    std::string text;
    for (; !path.empty(); path.remove_prefix(1)) {
        const bool is_slash = same_ignoring_ascii_case(path.substr(0, 3), "%2f");
        text += is_slash ? '/' : path[0];
        if (is_slash) path.remove_prefix(2);
    }
    return text;
}

// A caller that cannot be had is 503, and one without a token fit to send is 401. What comes back
// therefore has a token, which answer_for relies on when it dereferences it.
Found<account::Caller> caller_of(Store& store) {
    auto caller = account::community_caller(store);
    if (!caller) return refuse(503);
    const bool is_sendable = caller->token && caller->token->size() <= 8'192 && text_within(*caller->token, 1, 8'192);
    return is_sendable ? Found<account::Caller>(std::move(*caller)) : refuse(401);
}

// Somebody else may have signed in since.
Found<void> check_still(Store& store, const account::Caller& caller) {
    // Even a 503 from caller_of comes out as 401 here; answer_from_service then reads the caller
    // once more and passes on what it finds.
    const auto now = caller_of(store);
    return now && *now == caller ? Found<void>() : refuse(401);
}

// The values go in without escaping because parse_private_media_address lets through only
// canonical ids and fixed words. A draft has no scope and so gets no reviewId.
std::string service_address(const std::string& community, const PrivateAddress& asked) {
    const std::string_view scope = asked.scope ? *asked.scope : std::string_view();
    const std::string file = "?id=" + asked.file;
    if (scope == "message-clip") return community + "/api/messages/clip" + file;
    if (scope == "profile") return community + "/api/hub/gallery-video" + file;
    if (scope == "profile-visitor") return community + "/api/hub/gallery-video" + file + "&asVisitor=1";
    return fmt::format("{}/api/project-media/asset{}{}{}{}", community, file, asked.scope ? "&reviewId=" : "", scope,
                       asked.is_thumbnail ? "&variant=thumbnail" : "");
}

// What may pass becomes 503, and what makes no sense to the page, such as a redirect or a 410,
// becomes 502.
int refusal_for(int status) {
    if (status == 401 || status == 403 || status == 404 || status == 416) return status;
    return status == 408 || status == 429 || (status >= 500 && status <= 599) ? 503 : 502;
}

// One question after the other about the same file.
struct Source {
    net::Client& client;
    std::string address, token;
    std::stop_token stop;

    Found<net::Stream> ask(std::string method, std::uint64_t largest, net::Headers headers = {}) const {
        // These limits hold for one question. A round may ask up to three, HEAD, probe and GET, so
        // a request can wait longer than 25 seconds.
        const net::Profile profile{.connect = net::Seconds(5), .head = net::Seconds(25), .read = net::Seconds(25),
                                   .whole = net::Seconds(25), .largest_answer = largest,
                                   .agent = agent("/private-media")};
        headers.emplace_back("X-Quellspire-Session", token);
        headers.emplace_back("Accept-Encoding", "identity");
        auto answer = client.open(profile, {.method = std::move(method), .address = address, .headers = headers,
                                            .stop = stop});
        if (!answer) return refuse(503);
        const net::Head& head = answer->head();
        return head.good() ? Found<net::Stream>(std::move(*answer)) : refuse(refusal_for(head.status));
    }
};

// All of a body that must have exactly this size.
Found<std::string> read_body(net::Stream& answer, std::uint64_t size) {
    auto body = answer.rest();
    if (!body) return refuse(body.error() == net::Failure::too_large ? 502 : 503);
    // A body of the wrong size is a wrong answer, 502, while one that broke off is 503.
    return body->size() == size ? Found<std::string>(std::move(*body)) : refuse(502);
}

std::optional<std::string> plain_header(const net::Head& head, std::string_view name) {
    const auto value = head.header(name);
    return value && is_plain_header(*value) ? std::optional<std::string>(*value) : std::nullopt;
}

std::optional<std::uint64_t> read_number(std::string_view digits) {
    return whole_number(digits.substr(digits.starts_with('+')));
}

// None: the answer does not tell.
Found<std::optional<std::uint64_t>> media_content_length(const net::Head& head) {
    // A missing length is allowed, but one that is there and cannot be read refuses the whole
    // answer.
    if (!head.header("content-length")) return std::nullopt;
    const auto length = read_number(plain_header(head, "content-length").value_or(""));
    return length ? Found<std::optional<std::uint64_t>>(length) : refuse(502);
}

// What the answer is about, when `size` is right for its type.
Found<Content> check_media_headers(const net::Head& head, std::uint64_t size) {
    // The tag is a digest of 64 characters between two quotes, hence 66. Its size is checked
    // before it is cut, and `type` before it is dereferenced.
    const auto encoding = plain_header(head, "content-encoding"), tag = plain_header(head, "etag"),
               type = plain_header(head, "content-type");
    if ((encoding && *encoding != "identity") || !tag || !type || tag->size() != 66) return refuse(502);
    const Content file{tag->substr(1, 64), std::string(trim(std::string_view(*type).substr(0, type->find(';')))), size};
    constexpr std::pair<std::string_view, std::uint64_t> limits[] = {
        {"text/vtt", 1'048'576}, {"video/mp4", 134'217'728}, {"image/webp", 33'554'432}};
    const auto limit = std::ranges::find(limits, file.mime, &std::pair<std::string_view, std::uint64_t>::first);
    // `size` may be that of a range, so for a part the limit is tested against the part alone;
    // identify has tested the whole before.
    const bool is_right = *tag == file.tag() && is_sha256_text(file.sha256) && limit != std::end(limits) && size >= 1 &&
                          size <= limit->second;
    return is_right ? Found<Content>(file) : refuse(502);
}

// Of a file whose size the head did not tell: its first byte comes with it.
Found<Content> probe_media_size(const Source& source, const net::Head& head) {
    auto probe = TRY(source.ask("GET", 1, {{"Range", "bytes=0-0"}}));
    // The one byte may come without a length, but a length other than 1 is refused.
    if (probe.head().status != 206 || TRY(media_content_length(probe.head())).value_or(1) != 1) return refuse(502);
    const std::string range = plain_header(probe.head(), "content-range").value_or("");
    constexpr std::string_view start = "bytes 0-0/";
    // "bytes 0-0/12345" gives 12,345. The minimum keeps substr from throwing when the header is
    // shorter than the expected start.
    const auto size = read_number(std::string_view(range).substr(std::min(start.size(), range.size())));
    if (!range.starts_with(start) || !size) return refuse(502);
    const Content file = TRY(check_media_headers(head, *size));
    // Both answers must describe the same file with the same size, or it changed between the two
    // questions.
    if (TRY(check_media_headers(probe.head(), *size)) != file) return refuse(502);
    TRY(read_body(probe, 1));
    return file;
}

Found<Content> identify(const Source& source, Store& store, const account::Caller& caller,
                        const PrivateAddress& asked) {
    const auto answer = TRY(source.ask("HEAD", net::no_limit));
    const net::Head& head = answer.head();
    if (head.status != 200 || head.header("content-range")) return refuse(502);
    // Zero stands for a length that was not told; a length told as 0 takes the same way through
    // the probe.
    const auto length = TRY(media_content_length(head)).value_or(0);
    // The probe sends the token a second time, so the caller must still be the same.
    if (!length) TRY(check_still(store, caller));
    Content file = TRY(length ? check_media_headers(head, length) : probe_media_size(source, head));
    // Clips and thumbnails have tighter limits than their types: an MP4 of 30,000,000 bytes passes
    // check_media_headers but is refused as a message clip.
    if (asked.scope == "message-clip" && (file.mime != "video/mp4" || file.size > largest_clip)) return refuse(502);
    if (asked.is_thumbnail && (file.mime != "image/webp" || file.size > largest_thumbnail)) return refuse(502);
    return file;
}

Found<std::string> fetch_range(const Source& source, const Content& file, const Range& range) {
    const std::string bytes = fmt::format("{}-{}", range.first, range.last);
    auto answer = TRY(source.ask("GET", range.size(), {{"Range", "bytes=" + bytes}, {"If-Range", file.tag()}}));
    const net::Head& head = answer.head();
    // The size in `part` is that of the range, so only digest and type are compared with the file.
    const auto part = TRY(check_media_headers(head, range.size()));
    const bool is_right = head.status == 206 && part.sha256 == file.sha256 && part.mime == file.mime &&
                          TRY(media_content_length(head)).value_or(range.size()) == range.size() &&
                          head.header("content-range") == fmt::format("bytes {}/{}", bytes, file.size);
    if (!is_right) return refuse(502);
    std::string body = TRY(read_body(answer, range.size()));
    // The digest is of the whole file, so the bytes can be checked against it only when the range
    // covers all of them.
    if (range.size() == file.size && sha256_hex(body) != file.sha256) return refuse(502);
    return body;
}

Found<shell::MediaAnswer> answer_for(Store& store, net::Client& client, const account::Caller& caller,
                                     const PrivateAddress& asked, const shell::MediaRequest& request) {
    const Source source{client, service_address(client.endpoints().community, asked), *caller.token, request.stop};
    const Content file = TRY(identify(source, store, caller, asked));
    // Nothing about the file, not even its size in a 416, is told before this check. The second
    // one, after the body has come, covers the time of the download.
    TRY(check_still(store, caller));
    const auto range = parse_media_range(request.headers, file);
    // This is returned as a finished answer because a refusal carries a status alone, and a 416
    // also needs the file's size.
    if (!range) return media_error_response(416, file.size);
    if (request.method == "HEAD") return media_response(*range, file, {});
    std::string body = TRY(fetch_range(source, file, *range));
    TRY(check_still(store, caller));
    return media_response(*range, file, std::move(body));
}

// A renewal on the way makes a token worthless: then the newest one is tried.
Found<shell::MediaAnswer> answer_from_service(Store& store, net::Client& client, const PrivateAddress& asked,
                                              const shell::MediaRequest& request) {
    while (true) {
        const auto caller = TRY(caller_of(store));
        // The tag in the address is compared in each round, before the service is asked, so an
        // address made for another session ends in 401.
        const auto is_own = store.read([&](const Core& core) { return core.sessions->is_own(asked.session_tag); });
        if (!is_own.value_or(false)) return refuse(401);
        auto answer = answer_for(store, client, caller, asked, request);
        // Another round needs both a 401 and a changed token. If token A was refused and the store
        // now holds B, B is tried; if it still holds A, the 401 stands.
        if (answer || answer.error() != 401 || TRY(caller_of(store)).token == caller.token) return answer;
    }
}

// Chat and overlay play the clips of messages, and nothing else of the player's.
bool may_ask(const std::string& window, const std::optional<PrivateAddress>& asked) {
    // For chat and overlay an unreadable address is 403 too, since there is no scope to allow;
    // only the main window gets as far as the 404.
    return window == shell::main_window.label ||
           (is_one_of(window, {"friends-chat", "game-overlay"}) && asked && asked->scope == "message-clip");
}

}

std::optional<PrivateAddress> parse_private_media_address(std::string_view address) {
    constexpr std::string_view starts[] = {"raradu-private://localhost/", "http://raradu-private.localhost/",
                                           "https://raradu-private.localhost/"};
    const auto start = std::ranges::find_if(starts, [&](auto start) { return address.starts_with(start); });
    // What follows the start must be shorter than 256 characters, measured before the slashes are
    // unescaped.
    if (start == std::end(starts) || address.size() - start->size() >= 256) return std::nullopt;
    const std::string path = unescape_slashes(address.substr(start->size()));
    // Leading slashes are skipped. For a path of nothing but slashes find_first_not_of gives npos,
    // which the minimum turns into an empty rest.
    const auto parts = split(std::string_view(path).substr(std::min(path.find_first_not_of('/'), path.size())), '/');
    if (parts.size() != 5 || !is_account_key(parts[0]) || !is_account_key(parts[1]) || !is_canonical_uuid(parts[2]))
        return std::nullopt;

    const bool is_whole_only = is_one_of(parts[3], {"profile", "profile-visitor", "message-clip"});
    const bool is_thumbnail = parts[4] == "thumbnail";
    if (!is_whole_only && parts[3] != "draft" && !is_canonical_uuid(parts[3])) return std::nullopt;
    // "thumbnail" is accepted only for a draft or a review; the three named scopes have "full"
    // alone.
    if (parts[4] != "full" && (!is_thumbnail || is_whole_only)) return std::nullopt;
    PrivateAddress asked{std::string(parts[0]), std::string(parts[2]), {}, is_thumbnail};
    if (parts[3] != "draft") asked.scope = parts[3];
    return asked;
}

std::expected<PrivateAddress, shell::MediaAnswer> read_private_request(const shell::MediaRequest& request) {
    const auto refusal = [](int status) { return std::unexpected(media_error_response(status)); };
    auto asked = parse_private_media_address(request.address);
    const auto origin = request.headers.find("origin");
    if (!may_ask(request.window, asked)) return refusal(403);
    if (origin != request.headers.end() && origin->second != shell::page_origin) return refusal(403);
    if (!asked) return refusal(404);
    if (request.method == "OPTIONS") {
        auto answer = media_preflight_response();
        // Without a max-age and with no-store, the browser is not told to keep this permission for
        // later requests.
        answer.headers.erase("access-control-max-age");
        answer.headers["cache-control"] = "no-store";
        return std::unexpected(std::move(answer));
    }
    if (request.method != "GET" && request.method != "HEAD") return refusal(405);
    return std::move(*asked);
}

// The unexpected side of read_private_request is already a complete answer, a preflight included,
// and is passed on unchanged.
shell::MediaAnswer serve_private_media(Store& store, net::Client& client, const shell::MediaRequest& request) {
    const auto asked = read_private_request(request);
    if (!asked) return asked.error();
    auto answer = answer_from_service(store, client, *asked, request);
    return answer ? std::move(*answer) : media_error_response(answer.error());
}

}
