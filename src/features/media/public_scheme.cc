/*
 * Serves reviewed public media to the main window, from the network or from what the cache holds.
 * read_request settles everything that can be refused from the request alone, then confirm finds
 * out where the file comes from now, and send_part joins the bytes and checks them. The service
 * object is shared by these steps: they record in it how each file was reached, and withdraw a
 * file that is gone.
 */
#include "media/public_scheme.h"
#include "base/digest.h"
#include "base/text.h"
#include "media/range.h"
#include "shell/assets.h"
#include "shell/configuration.h"

namespace media {
namespace {

int status_for(FetchError::Kind kind) {
    switch (kind) {
        case FetchError::Kind::gone: return 404;
        case FetchError::Kind::transient: return 503;
        default: return 502;
    }
}

// The bytes of the range, from the sections that it touches.
Fetched<std::string> read_part(Service& service, const Asset& asset, const Range& range, bool may_fetch,
                               const std::stop_token& stop) {
    std::string part;
    part.reserve(range.size());
    // For bytes 1,048,570 to 1,048,585, section 0 is read from 1,048,570 and gives its last 6
    // bytes, as append stops at the end of the section; section 1 gives the first 10.
    for (auto number = range.first / section_size; number <= range.last / section_size; ++number) {
        const std::string section = TRY(service.media_section(asset, number, may_fetch, stop));
        const auto start = number * section_size, from = std::max(range.first, start) - start;
        // append would throw if `from` lay past the end. The part then stays short, and send_part
        // refuses it by its size.
        if (section.size() < from) break;
        part.append(section, from, range.last + 1 - start - from);
    }
    return part;
}

struct Wanted { Service& service; Asset asset; Content file; Range range; };

// What the request is for, or the answer to one that wants nothing of a file.
std::expected<Wanted, shell::MediaAnswer> read_request(State& media, const shell::MediaRequest& request) {
    const auto refusal = [](auto... why) { return std::unexpected(media_error_response(why...)); };
    if (request.window != shell::main_window.label) return refusal(403);
    const auto service = media.service();
    if (!service) return refusal(503);
    const auto origin = request.headers.find("origin");
    if (origin != request.headers.end() && origin->second != shell::page_origin) return refusal(403);

    const std::string_view named = file_named_by(request.address);
    // The asset is looked up before the method is considered, so a preflight for an unknown file
    // is a 404 as well.
    auto asset = is_sha256_text(named) ? (*service)->find_reviewed_asset(named) : fail("No such file.");
    if (!asset) return refusal(404);
    if (request.method == "OPTIONS") return std::unexpected(media_preflight_response());
    if (request.method != "GET" && request.method != "HEAD") return refusal(405);
    const Content file{asset->sha256, asset->metadata.mime, asset->size_bytes};
    const auto range = parse_media_range(request.headers, file);
    if (!range) return refusal(416, file.size);
    return Wanted{**service, std::move(*asset), file, *range};
}

// Where the file comes from now, noted for the pages.
Fetched<Mode> confirm(Service& service, const Asset& asset) {
    const auto mode = service.confirm_media_transport(asset);
    if (!mode) service.record_transport(asset.sha256, Mode::unavailable, mode.error().text);
    else if (*mode != Mode::cached_fallback) service.record_transport(asset.sha256, *mode);
    return mode;
}

shell::MediaAnswer send_part(Service& service, const Asset& asset, const Content& file, const Range& range,
                             bool may_fetch, const std::stop_token& stop) {
    auto part = read_part(service, asset, range, may_fetch, stop);
    // This comes before the error is looked at: a read that was cancelled must not mark the file
    // as unavailable.
    if (stop.stop_requested()) return media_error_response(503);
    if (!part) {
        const bool is_gone = part.error().kind == FetchError::Kind::gone;
        if (is_gone) service.withdraw_media(asset.sha256);
        service.record_transport(asset.sha256, Mode::unavailable, part.error().text);
        return media_error_response(is_gone ? 404 : 503);
    }
    const bool is_whole = range.size() == file.size;
    // A part can be checked by its size only; a range over the whole file is also checked by its
    // digest.
    const bool is_right = part->size() == range.size() && (!is_whole || sha256_hex(*part) == file.sha256);
    return is_right ? media_response(range, file, std::move(*part)) : media_error_response(503);
}

}

std::string_view file_named_by(std::string_view address) {
    for (std::string_view start : {"raradu-media://localhost/", "http://raradu-media.localhost/",
                                   "https://raradu-media.localhost/"})
        if (address.starts_with(start)) return address.substr(start.size());
    return {};
}

// A request that would be refused gives false, since its answer is ready without the file.
bool needs_service(State& media, const shell::MediaRequest& request) {
    const auto wanted = read_request(media, request);
    return wanted && !wanted->service.complete_copy_verified(wanted->asset);
}

shell::MediaAnswer serve_public_media(State& media, const shell::MediaRequest& request) {
    const auto wanted = read_request(media, request);
    if (!wanted) return wanted.error();
    auto& [service, asset, file, range] = *wanted;
    if (request.stop.stop_requested()) return media_error_response(503);
    const auto mode = confirm(service, asset);
    if (!mode) return media_error_response(status_for(mode.error().kind));
    if (request.method == "HEAD") return media_response(range, file, {});
    // Bytes may be fetched only in network mode; in any other mode media_section is told not to
    // fetch.
    return send_part(service, asset, file, range, *mode == Mode::network, request.stop);
}

}
