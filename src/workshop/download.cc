/*
 * Downloads a Workshop archive as a stream that can resume. PackDownload::open asks the service
 * for a grant, checks its manifest and link against the requested pack, and opens the archive at
 * the offset. Each read then waits for the speed limit, takes bytes and, if the connection breaks
 * early, asks for a fresh grant and goes on from position. The download allowance is asked for
 * again around every slow step, so a pause or a new limit takes effect in the middle of a
 * download.
 */
#include "workshop/download.h"
#include "base/text.h"
#include "community/requests.h"
#include "downloads/signed_links.h"
#include "json/read.h"
#include "workshop/guards.h"
#include <fmt/format.h>

namespace workshop {
namespace {

constexpr std::chrono::milliseconds longest_nap{100};         // so soon a changed setting is noticed

struct Ticket {
    std::string download_url, download_expires_at;
    static const json::Record table;
};
// Ticket and Manifest are both read from the same grant, so each must tolerate the other's keys.
constinit const json::Record Ticket::table = {"Ticket", json::lenient, {
    json::required("downloadUrl", &Ticket::download_url),
    json::required("downloadExpiresAt", &Ticket::download_expires_at)}};

std::unexpected<Error> invalid_link() {
    return fail("The Workshop service returned an invalid or expired download link.");
}

Result<json::Value> ask_for_grant(const PackRequest& request) {
    return community::send_community_request(
        request.client, community::marketplace_packages,
        {.action = request.restores ? "workshop-rollback-download" : "workshop-download",
         .data = json::Object{{"publicationId", request.pack.publication_id}},
         .stop = request.stop});
}

// A missing, empty or overlong receipt is no error: the download goes on without one.
std::optional<std::string> receipt_in(const json::Value& grant) {
    const auto* receipt = grant.find<std::string>("downloadReceipt");
    return receipt && !receipt->empty() && receipt->size() <= 512 ? std::optional(*receipt) : std::nullopt;
}

// The address of the very archive that was asked for.
Result<std::string> approved_link(const PackRequest& request, const json::Value& grant) {
    // The whole pack is compared, so a new version, hash or size under the same listing stops the
    // download here.
    const auto manifest = json::read_free<Manifest>(grant);
    if (!manifest || TRY(accept_manifest(*manifest, request.listing_id)) != request.pack) return publication_changed();
    const auto ticket = json::read_free<Ticket>(grant);
    if (!ticket) return invalid_link();
    const auto link = downloads::approve_private_download_url(
        request.client.endpoints(), ticket->download_url, ticket->download_expires_at,
        {request.pack.archive_bytes, request.pack.archive_sha256});
    if (!link) return invalid_link();
    std::string_view path = link->address.path;
    const std::string folder = fmt::format("/marketplace-builds/private/{}/", request.listing_id);
    constexpr std::string_view extension = ".zip";
    if (!path.starts_with(folder) || !path.ends_with(extension)) return invalid_link();
    // The folder ends with a slash and the extension has none, so the two cannot overlap. What
    // remains is at least ".zip", and the subtraction below cannot wrap around.
    path.remove_prefix(folder.size());
    if (!is_canonical_uuid(path.substr(0, path.size() - extension.size()))) return invalid_link();
    return ticket->download_url;
}

struct Archive { net::Stream body; std::uint64_t start; };

Result<Archive> open_workshop_archive(const PackRequest& request, const json::Value& grant, std::uint64_t offset,
                                      bool may_restart) {
    const net::Profile profile{.connect = net::Seconds(8), .head = net::Seconds(180), .read = net::Seconds(180),
                               .largest_answer = net::no_limit};
    // Without compression, offsets and lengths count the archive's own bytes, as the range check
    // requires.
    net::Request asked{.address = TRY(approved_link(request, grant)),
                       .headers = {{"Accept-Encoding", "identity"}},
                       .stop = request.stop};
    // To go on after 1000 bytes this asks for "bytes=1000-". If-Range makes a server whose file no
    // longer has this hash as its tag send all of it with status 200 instead of a mismatched rest.
    if (offset > 0) {
        asked.headers.emplace_back("Range", fmt::format("bytes={}-", offset));
        asked.headers.emplace_back("If-Range", fmt::format("\"{}\"", request.pack.archive_sha256));
    }
    auto body = request.client.open(profile, std::move(asked));
    if (!body && body.error() == net::Failure::unsendable)
        return fail("Could not open the Workshop download connection.");
    if (!body) return fail("Could not download the Workshop pack. Retry to request a fresh link.");

    const net::Head& head = body->head();
    // A full answer to a resumed request is accepted only when the caller can begin again from
    // zero. Otherwise start keeps the offset, and the status 200 fails the check below.
    const std::uint64_t start = head.status == 200 && may_restart ? 0 : offset, total = request.pack.archive_bytes;
    // The range check must stand first: it ensures that start does not exceed total before total -
    // start is computed.
    const bool is_reviewed = is_range_answer(head.status, head.header("content-range"), start, total) &&
                             head.header("content-encoding").value_or("identity") == "identity" &&
                             head.may_have(total - start);
    if (!is_reviewed) return fail("Storage did not return the reviewed Workshop archive.");
    return Archive{std::move(*body), start};
}

}

constinit const json::Record Manifest::table = {"Manifest", json::lenient, {
    json::required("listingId", &Manifest::listing_id),
    json::required("format", &Manifest::format),
    json::required("projectId", &Manifest::project_id),
    json::required("publicationId", &Manifest::publication_id),
    json::required("version", &Manifest::version),
    json::required("archiveSha256", &Manifest::archive_sha256),
    json::required("archiveBytes", &Manifest::archive_bytes)}};

std::unexpected<Error> publication_changed() {
    return fail("The Workshop publication changed. Refresh the listing before installing.");
}

// Takes the manifest by value so that its strings can be moved into the pack.
Result<Pack> accept_manifest(Manifest manifest, std::string_view listing_id) {
    if (manifest.listing_id != listing_id || manifest.project_id != game_id || manifest.format != "rt64-texture-v1")
        return publication_changed();
    Pack pack{std::move(manifest.publication_id), std::move(manifest.version), std::move(manifest.archive_sha256),
              manifest.archive_bytes};
    TRY(validate_pack(pack));
    return pack;
}

bool is_range_answer(int status, std::optional<std::string_view> content_range, std::uint64_t start,
                     std::uint64_t total) {
    // From the beginning, only a plain 200 counts. With start 1000 and total 5000 it must be 206
    // with exactly "bytes 1000-4999/5000"; a missing header never matches.
    if (start == 0) return status == 200 && !content_range;
    return status == 206 && start < total && content_range == fmt::format("bytes {}-{}/{}", start, total - 1, total);
}

Result<PackDownload> PackDownload::open(const PackRequest& request, std::uint64_t offset) {
    TRY(workshop_download_allowance(request.store));
    const json::Value grant = TRY(ask_for_grant(request));
    // The server may have sent everything from the start, so archive.start, not offset, says where
    // the bytes begin.
    Archive archive = TRY(open_workshop_archive(request, grant, offset, true));
    PackDownload download(request, std::move(archive.body), archive.start, receipt_in(grant));
    const auto limit = workshop_download_allowance(request.store);            // the answer may have been long in coming
    if (!limit) return fail(change_unfinished);
    download.throttle.limit_to(*limit);
    return download;
}

// Waits until the bytes so far are within the limit.
Result<> PackDownload::pace() {
    for (Bell nobody;;) {
        throttle.limit_to(TRY(workshop_download_allowance(request.store)));
        const auto delay = throttle.delay();
        if (delay.count() <= 0) return {};
        // Rounding up keeps a delay below one millisecond from becoming a nap of zero. A delay of
        // 250 ms is slept in naps of about 100, 100 and 50, with the limit read anew after each.
        const auto nap = std::chrono::ceil<std::chrono::milliseconds>(delay);
        if (!nobody.wait(request.stop, std::min(nap, longest_nap))) return fail(change_unfinished);
    }
}

Result<> PackDownload::go_on() {
    // One recovery is allowed in the life of a download: the exchange marks it as used even if the
    // steps below fail.
    if (std::exchange(has_recovered, true) || request.stop.stop_requested()) return fail(change_unfinished);
    TRY(workshop_download_allowance(request.store));
    // No restart is allowed here, since the caller already has the bytes before position.
    body = TRY(open_workshop_archive(request, TRY(ask_for_grant(request)), position, false)).body;
    return {};
}

// The buffer must not be empty: a count of zero before the archive's end is taken for a broken
// connection and uses up the recovery. At the end, zero is the normal result.
Result<std::size_t> PackDownload::read(std::span<std::byte> into) {
    TRY(pace());
    const std::uint64_t total = request.pack.archive_bytes;
    auto count = body.read(into);
    while ((!count || *count == 0) && position < total) {
        TRY(go_on());
        count = body.read(into);
    }
    if (!count) return fail(change_unfinished);
    position += *count;
    throttle.passed(*count);
    TRY(workshop_download_allowance(request.store));          // the bytes may have been long in coming
    return *count;
}

void Reports::send(const PackRequest& request, const std::string& receipt) {
    // The task copies request and receipt, so it does not depend on the caller's variables
    // lasting.
    sending.run([=] {
        // If the setting cannot be read, downloads count as paused and nothing is sent.
        if (request.store.read(are_downloads_paused).value_or(true)) return;
        (void)community::send_community_request(
            request.client, community::marketplace_packages,
            {.action = "workshop-download-complete",
             .data = json::Object{{"archiveBytes", request.pack.archive_bytes},
                                  {"archiveSha256", request.pack.archive_sha256},
                                  {"receipt", receipt}}});
    });
}

}
