/*
 * Brings a pack's archive from the service as a stream of bytes that the caller reads piece by
 * piece. Opening asks the service for a grant, checks that its manifest still describes the
 * requested pack, and opens the archive with the ticket from the same answer. Reading waits for
 * its turn below the speed limit, and after a break asks once for a new grant and goes on at the
 * same position. Settings and other work on the game are checked again along the way, since they
 * can change while a download runs.
 */
#include "workshop/download.h"
#include "downloads/private_archive.h"
#include "downloads/speed_limit.h"
#include "downloads/waits.h"
#include "json/read.h"
#include "service/requests.h"
#include "workshop/guards.h"

namespace workshop {

using mod_folder::change_unfinished, mod_folder::Pack;

namespace {

Result<json::Value> ask_for_grant(const PackRequest& request) {
    return service::send_community_request(
        request.client, account::marketplace_packages,
        {.action = request.restores ? "workshop-rollback-download" : "workshop-download",
         .data = json::Object{{"publicationId", request.pack.publication_id}},
         .stop = request.stop});
}

// A receipt that is missing, empty or longer than 512 bytes counts as none. The download goes on
// without it, and there is just nothing to report afterwards.
std::optional<std::string> receipt_in(const json::Value& grant) {
    const auto* receipt = grant.find<std::string>("downloadReceipt");
    return receipt && !receipt->empty() && receipt->size() <= 512 ? std::optional(*receipt) : std::nullopt;
}

constexpr downloads::ArchiveWording wording = {
    "The Workshop service returned an invalid or expired download link.",
    "Could not open the Workshop download connection.",
    "Could not download the Workshop pack. Retry to request a fresh link.",
    "Storage did not return the reviewed Workshop archive."};

using downloads::OpenArchive, downloads::Restart;

Result<OpenArchive> open_workshop_archive(const PackRequest& request, const json::Value& grant, std::uint64_t offset,
                                          Restart restart) {
    const auto manifest = json::read_free<Manifest>(grant);
    // The grant is for whatever is published now. Comparing the whole pack, with version, size and
    // hash, refuses a publication that changed since the request was made, before its ticket is
    // used.
    if (!manifest || TRY(accept_manifest(*manifest, request.listing_id)) != request.pack) return publication_changed();
    const auto ticket = json::read_free<downloads::ArchiveTicket>(grant);
    if (!ticket) return fail(wording.invalid_link);
    return downloads::open_private_archive(
        request.client,
        {.listing_id = request.listing_id, .bytes = request.pack.archive_bytes, .sha256 = request.pack.archive_sha256},
        *ticket, wording, request.stop, offset, restart);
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

// Both a new grant and a listing's answer have to name the expected listing, game and format. The
// fields are moved out of the copy, so they must not be used after the pack is made.
Result<Pack> accept_manifest(Manifest manifest, std::string_view listing_id) {
    if (manifest.listing_id != listing_id || manifest.project_id != game_id || manifest.format != "rt64-texture-v1")
        return publication_changed();
    Pack pack{std::move(manifest.publication_id), std::move(manifest.version), std::move(manifest.archive_sha256),
              manifest.archive_bytes};
    TRY(validate_pack(pack));
    return pack;
}

Result<PackDownload> PackDownload::open(const PackRequest& request, std::uint64_t offset) {
    TRY(workshop_download_allowance(request.store));
    const json::Value grant = TRY(ask_for_grant(request));
    OpenArchive archive = TRY(open_workshop_archive(request, grant, offset, Restart::allowed));
    // The start comes from the opened archive, not from the offset asked for: a store that sends
    // everything again starts at 0, and the caller has to write from there.
    PackDownload download(request, std::move(archive.body), archive.start, receipt_in(grant));
    // The answer may have been long in coming.
    if (!workshop_download_allowance(request.store)) return fail(change_unfinished);
    return download;
}

Result<> PackDownload::go_on() {
    // Marks the one recovery as used before trying it, so a failed attempt counts too and a second
    // break ends the download.
    if (std::exchange(has_recovered, true) || request.stop.stop_requested()) return fail(change_unfinished);
    TRY(workshop_download_allowance(request.store));
    // A restart is refused here because the bytes before position were already handed out. If 10
    // of 40 MB were read, an answer from the start would append the first 10 MB again.
    body = TRY(open_workshop_archive(request, TRY(ask_for_grant(request)), position, Restart::refused)).body;
    return {};
}

Result<std::size_t> PackDownload::read(std::span<std::byte> into) {
    const auto allowance = [this] { return workshop_download_allowance(request.store); };
    TRY(downloads::wait_for_turn(turn, allowance, request.stop, change_unfinished));
    const std::uint64_t total = request.pack.archive_bytes;
    auto count = body.read(into);
    // An error and an early end are treated alike: 0 bytes before the full size means a broken
    // connection. The loop cannot run on, as go_on refuses the second time. Once position reaches
    // the total, 0 is the real end.
    while ((!count || *count == 0) && position < total) {
        TRY(go_on());
        count = body.read(into);
    }
    if (!count) return fail(change_unfinished);
    position += *count;
    // The limit is fetched anew instead of kept from before the read, so a changed speed or pause
    // counts from the next piece on.
    turn = TRY(workshop_download_allowance(request.store))->passed(*count);  // the bytes may have been long in coming
    return *count;
}

void Reports::send(const PackRequest& request, const std::string& receipt) {
    // The request and receipt are copied for the worker, but the request holds references, so the
    // store and the client have to outlive the sending.
    sending.run([=] {
        const auto wait = request.store.read(downloads::why_nothing_comes);
        // While downloads are paused, or the store cannot be read, the report is dropped and not
        // tried again.
        if (!wait || *wait) return;
        (void)service::send_community_request(
            request.client, account::marketplace_packages,
            {.action = "workshop-download-complete",
             .data = json::Object{{"archiveBytes", request.pack.archive_bytes},
                                  {"archiveSha256", request.pack.archive_sha256},
                                  {"receipt", receipt}}});
    });
}

}
