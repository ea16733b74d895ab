/*
 * Builds the requests that bring file bytes into the service's own storage, sends them, and turns
 * the answers into JSON or an error text. The RawStorage calls make a request with the session and
 * account headers, and send_upload_request streams a slice of the file as its body. A part is read
 * twice: first for the SHA-256 in its header, then while it goes out. The caller's may_go_on is
 * asked between the steps, so a pause or a change of account ends the work early.
 */
#include "uploads/storage_requests.h"
#include "base/digest.h"
#include "json/read.h"
#include "net/endpoints.h"
#include <fmt/format.h>

namespace uploads {
namespace {

constexpr std::size_t largest_answer = 65'536, piece_size = 65'536;
constexpr net::Seconds raw_patience{90};

// The callback keeps references to both arguments, so they must outlive the request. Its own
// counter remembers between calls where the next read begins.
net::Upload upload_of(const Sending& sending, const Slice& slice) {
    return {slice.size, [&sending, &slice, sent = std::uint64_t{0}](std::span<std::byte> into) mutable -> std::size_t {
        if (!sending.may_go_on()) return 0;
        // The smallest of three limits counts: the room offered, what is left of the slice, and
        // one piece. With ample room, a slice of 100,000 bytes goes out as 65,536 and then 34,464.
        const auto most = std::min<std::uint64_t>({into.size(), slice.size - sent, piece_size});
        const auto count = slice.file.read_at(slice.offset + sent, into.first(most)).value_or(0);
        // Reports the total of this slice so far, not the size of the last piece.
        sending.progress(sent += count);
        return count;
    }};
}

std::optional<std::string> sha256_of(const Slice& slice) {
    std::vector<std::byte> piece(piece_size);
    Sha256 digest;
    for (std::uint64_t done = 0; done < slice.size;) {
        const auto most = std::min<std::uint64_t>(slice.size - done, piece.size());
        const auto count = slice.file.read_at(slice.offset + done, std::span(piece).first(most));
        // A read of nothing before the slice ends means that the file is too short. Without this
        // check the loop would never finish.
        if (!count || *count == 0) return std::nullopt;
        digest.add(std::span(piece).first(*count));
        done += *count;
    }
    return hex(digest.finish());
}

net::Request request_to(const RawStorage& storage, std::string method, std::string path) {
    return {.method = std::move(method),
            .address = storage.sending.client.endpoints().community + "/api/" + std::move(path),
            .headers = {{"X-Quellspire-Session", storage.session}, {"X-Tolvu-Media-Account", storage.account_key}}};
}

}

std::optional<Slice> part_of(const files::File& file, std::uint64_t size, std::uint64_t number) {
    // Zero must be refused before the subtraction below, which would wrap around in an unsigned
    // number.
    if (number == 0 || number > part_count(size)) return std::nullopt;
    const std::uint64_t offset = (number - 1) * part_size;
    // The last part may be shorter: a file of two and a half parts gives number 3 an offset of two
    // parts and half a part as its size.
    return Slice{file, offset, std::min(part_size, size - offset)};
}

Result<json::Value> send_upload_request(const Sending& sending, net::Request request, net::Seconds patience,
                                        const std::optional<Slice>& body) {
    const net::Profile profile{.connect = net::Seconds(10), .head = {}, .read = {}, .whole = patience,
                               .largest_answer = largest_answer};
    if (body) request.upload = upload_of(sending, *body);
    request.stop = sending.stop;
    TRY(sending.may_go_on());
    auto stream = sending.client.open(profile, std::move(request));
    if (!stream && stream.error() == net::Failure::unsendable)
        return fail("Could not open the private upload connection.");
    if (!stream) return fail("Private upload was interrupted. Retry the original transfer to recover it.");
    // Asked before the status is judged, so that a paused transfer reports its pause and not an
    // HTTP error.
    TRY(sending.may_go_on());
    if (!stream->head().good())
        return fail(fmt::format("Private storage returned HTTP {}. Retry this transfer; its original reservation is kept.",
                                stream->head().status));
    const auto content = stream->rest();
    if (!content && content.error() != net::Failure::too_large)
        return fail("Could not confirm the private upload response.");
    TRY(sending.may_go_on());
    if (!content) return fail("The private upload response exceeded its limit.");
    auto answer = json::read<json::Value>(*content);
    if (!answer) return fail("Could not confirm the private upload response. Retry the original transfer.");
    return answer;
}

Result<json::Value> RawStorage::request_parts(const std::string& asset_id) const {
    const auto path = "project-media/upload-parts?" + encode_form({{"assetId", asset_id}});
    return send_upload_request(sending, request_to(*this, "GET", path), raw_patience);
}

Result<json::Value> RawStorage::send_part(const std::string& asset_id, std::uint64_t number, const files::File& file,
                                          std::uint64_t size) const {
    const auto part = part_of(file, size, number);
    if (!part) return fail("Choose an available part of the original file.");
    // The digest covers this part alone, and has to be ready before the request because it travels
    // in a header.
    auto sha256 = sha256_of(*part);
    if (!sha256) return fail("The selected file could not be read completely.");
    auto put = request_to(*this, "PUT", "project-media/upload-part?" +
                                            encode_form({{"assetId", asset_id}, {"part", std::to_string(number)}}));
    put.headers.emplace_back("Content-Type", "application/octet-stream");
    put.headers.emplace_back("X-Tolvu-Part-SHA256", std::move(*sha256));
    return send_upload_request(sending, std::move(put), raw_patience, part);
}

Result<> RawStorage::send_profile_video(const std::string& id, const files::File& file, std::uint64_t size) const {
    auto put = request_to(*this, "PUT", "hub/profile-videos?" + encode_form({{"id", id}}));
    put.headers.emplace_back("Content-Type", "application/octet-stream");
    const auto answer = TRY(send_upload_request(sending, std::move(put), raw_patience, Slice{file, 0, size}));
    // A good HTTP status does not suffice; the answer itself must say that the video was uploaded.
    const bool* uploaded = answer.find<bool>("uploaded");
    if (!uploaded || !*uploaded) return fail("The server could not confirm the private video upload.");
    return {};
}

// The caller's bounds decide what is believable. After part 3 of 5 has been sent, the bounds are 3
// and 5, so an answer of 2 is refused and a sending loop cannot stand still.
Result<std::uint64_t> confirmed_parts(const json::Value& answer, std::uint64_t lowest, std::uint64_t highest) {
    const auto count = answer.whole("confirmedParts");
    if (!count || *count < lowest || *count > highest)
        return fail("The VPS could not confirm the original upload parts.");
    return *count;
}

}
