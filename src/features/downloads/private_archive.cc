/*
 * Opens a private archive for download, from its start or from the offset an earlier attempt
 * reached. The ticket's link is first held against the wanted archive: its size and digest, then
 * the listing and build in its path. After that the request goes out, and the head of the answer
 * must promise exactly the bytes from the start to the end. The body is handed on unread, so
 * nothing here checks the digest of what arrives.
 */
#include "downloads/private_archive.h"
#include "base/text.h"
#include "downloads/signed_links.h"
#include <fmt/format.h>

namespace downloads {

constinit const json::Record ArchiveTicket::table = {"Ticket", json::lenient, {
    json::required("downloadUrl", &ArchiveTicket::download_url),
    json::required("downloadExpiresAt", &ArchiveTicket::download_expires_at)}};

namespace {

// Whether the link is signed for this very archive.
bool leads_to(const net::Endpoints& endpoints, const ArchiveTicket& ticket, const PrivateArchive& archive) {
    const auto link = approve_private_download_url(endpoints, ticket.download_url, ticket.download_expires_at,
                                                   {archive.bytes, archive.sha256});
    if (!link) return false;
    std::string_view path = link->address.path;
    const std::string folder = fmt::format("/marketplace-builds/private/{}/", archive.listing_id);
    constexpr std::string_view extension = ".zip";
    if (!path.starts_with(folder) || !path.ends_with(extension)) return false;
    path.remove_prefix(folder.size());
    path.remove_suffix(extension.size());
    // Without a known build any canonical UUID will do, which also rules out a further "/" in the
    // name.
    return archive.build_id ? path == *archive.build_id : is_canonical_uuid(path);
}

}

bool is_range_answer(int status, std::optional<std::string_view> content_range, std::uint64_t start,
                     std::uint64_t total) {
    // A partial answer must reach the last byte: from 100 of 1000 it reads "bytes 100-999/1000".
    if (start == 0) return status == 200 && !content_range;
    return status == 206 && start < total && content_range == fmt::format("bytes {}-{}/{}", start, total - 1, total);
}

Result<OpenArchive> open_private_archive(net::Client& client, const PrivateArchive& archive,
                                         const ArchiveTicket& ticket, const ArchiveWording& wording,
                                         std::stop_token stop, std::uint64_t offset, Restart restart) {
    if (!leads_to(client.endpoints(), ticket, archive)) return fail(wording.invalid_link);
    const net::Profile profile{.connect = net::Seconds(8), .head = net::Seconds(180), .read = net::Seconds(180),
                               .largest_answer = net::no_limit};
    net::Request request{.address = ticket.download_url,
                         .headers = {{"Accept-Encoding", "identity"}},
                         .stop = std::move(stop)};
    // The digest serves as the entity tag. If the store's file has another, If-Range makes it send
    // the whole file instead of a piece that would not fit.
    if (offset > 0) {
        request.headers.emplace_back("Range", fmt::format("bytes={}-", offset));
        request.headers.emplace_back("If-Range", fmt::format("\"{}\"", archive.sha256));
    }
    auto body = client.open(profile, std::move(request));
    if (!body) return fail(body.error() == net::Failure::unsendable ? wording.unopened : wording.no_answer);

    const net::Head& head = body->head();
    // A 200 to a ranged request brings the whole file, so the caller has to write from 0 again.
    // With restarts refused, `start` keeps the offset and the check below turns the 200 down.
    const std::uint64_t start = head.status == 200 && restart == Restart::allowed ? 0 : offset;
    // The order matters: once the range is accepted, `start` is not beyond the size and the
    // subtraction cannot wrap.
    const bool is_reviewed = is_range_answer(head.status, head.header("content-range"), start, archive.bytes) &&
                             head.header("content-encoding").value_or("identity") == "identity" &&
                             head.may_have(archive.bytes - start);
    if (!is_reviewed) return fail(wording.unexpected);
    return OpenArchive{std::move(*body), start};
}

}
