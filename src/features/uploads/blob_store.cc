/*
 * Talks to the blob store: checks the client token for one file, then sends that file whole, in
 * parts or to a signed link. check_client_token comes first where credentials are needed, as its
 * result goes into the request headers. In parts, create_multipart yields the key and upload id,
 * upload_multipart_part uses them and yields a Part, and complete_multipart hands in the collected
 * parts. The last step of each way counts as done when the answer repeats the pathname.
 */
#include "uploads/blob_store.h"
#include "base/base64.h"
#include "base/clock.h"
#include "base/text.h"
#include "json/read.h"
#include "net/endpoints.h"
#include <algorithm>

namespace uploads {
namespace {

constexpr std::string_view token_prefix = "vercel_blob_client_";
// Holds for each request on its own, so every part of a file gets the full 180 seconds.
constexpr net::Seconds patience{180};

// An underscore is refused, because in the token it marks the end of the store.
bool is_store_id(std::string_view text) {
    return !text.empty() && text.size() <= 64 &&
           std::ranges::all_of(text, [](char c) { return is_letter(c) || is_digit(c) || c == '-'; });
}

// "PREFIX" "STORE" "_" and the Base64 of "SIGNATURE.PAYLOAD", of which the payload is the Base64 of a JSON text.
struct TokenParts { std::string store; json::Value payload; };
// With the prefix gone, "abc_XYZ" gives the store "abc" and the Base64 text "XYZ". That decodes to
// two halves around a dot, and the second half is decoded once more to reach the JSON. A wrong
// form at any step gives nothing.
std::optional<TokenParts> open_token(std::string_view token) {
    if (!is_visible(token, 1, 16'384) || !token.starts_with(token_prefix)) return std::nullopt;
    token.remove_prefix(token_prefix.size());
    const auto store = token.substr(0, token.find('_'));
    // Without an underscore find answers npos and substr takes the whole text, so equal sizes mean
    // that there is none.
    if (store.size() == token.size() || !is_store_id(store)) return std::nullopt;
    const auto inner = from_base64(token.substr(store.size() + 1));
    const auto dot = inner ? inner->find('.') : std::string::npos;
    // A failed decoding leaves dot at npos, which is tested before inner is read. A dot at 0 would
    // mean an empty signature.
    if (dot == 0 || dot == std::string::npos || !is_valid_utf8(*inner) || inner->size() - dot - 1 > 8'192)
        return std::nullopt;
    const auto text = from_base64(std::string_view(*inner).substr(dot + 1));
    auto payload = text ? json::read<json::Value>(*text) : fail("");
    if (!payload) return std::nullopt;
    return TokenParts{std::string(store), std::move(*payload)};
}

// The size must be equal, not just within the maximum, and the type must be the one entry of its
// list. A missing field fails; without validUntil, 0 is taken, which is long past.
bool is_for(const json::Value& payload, const Blob& blob) {
    return payload.has("pathname", blob.pathname) && payload.whole("maximumSizeInBytes") == blob.size &&
           payload.has("allowedContentTypes", json::Array{blob.mime}) && payload.has("addRandomSuffix", false) &&
           payload.has("allowOverwrite", false) && payload.whole("validUntil").value_or(0) > now_unix_ms();
}

enum class Way : bool { whole, in_parts };

// A whole file is a PUT to /api/blob/, a step of a transfer in parts a POST to /api/blob/mpu. The
// file's type goes into x-content-type because the request's own Content-Type can differ, as with
// the JSON in complete_multipart.
net::Request blob_request(const Sending& sending, Way way, const BlobCredentials& credentials, const Blob& blob) {
    const bool in_parts = way == Way::in_parts;
    return {.method = in_parts ? "POST" : "PUT",
            .address = sending.client.endpoints().blobs + "/api/blob/" + (in_parts ? "mpu" : "") + "?" +
                       encode_form({{"pathname", blob.pathname}}),
            .headers = {{"Authorization", "Bearer " + credentials.token},
                        {"x-vercel-blob-store-id", credentials.store},
                        {"x-api-version", "13"},
                        {"x-vercel-blob-access", "private"},
                        {"x-content-type", blob.mime}}};
}

// Serves the steps after create_multipart, which cannot use it since the key and upload id come
// from its answer.
net::Request multipart_request(const Sending& sending, const BlobCredentials& credentials, const Blob& blob,
                               const Multipart& multipart, std::string action) {
    auto request = blob_request(sending, Way::in_parts, credentials, blob);
    request.headers.emplace_back("x-mpu-action", std::move(action));
    request.headers.emplace_back("x-mpu-key", encode_component(multipart.key));
    request.headers.emplace_back("x-mpu-upload-id", multipart.upload_id);
    return request;
}

Result<> check_pathname(const json::Value& answer, const Blob& blob) {
    // A successful request is not enough: the answer must name the path that was asked for, or the
    // file may lie elsewhere.
    if (answer.has("pathname", blob.pathname)) return {};
    return fail("The private upload path was not confirmed. Retry the original transfer.");
}

}

Result<BlobCredentials> check_client_token(std::string token, const Blob& blob) {
    auto parts = open_token(token);
    if (!parts || !is_for(parts->payload, blob))
        return fail("The upload service returned an invalid or mismatched client token.");
    // parts holds its own copy of the store, so the token can be moved away here.
    return BlobCredentials{std::move(token), std::move(parts->store)};
}

Result<> put_blob(const Sending& sending, const BlobCredentials& credentials, const Blob& blob,
                  const files::File& file) {
    auto request = blob_request(sending, Way::whole, credentials, blob);
    request.headers.emplace_back("x-content-length", std::to_string(blob.size));
    return check_pathname(TRY(send_upload_request(sending, std::move(request), patience, Slice{file, 0, blob.size})),
                          blob);
}

Result<Multipart> create_multipart(const Sending& sending, const BlobCredentials& credentials, const Blob& blob) {
    auto request = blob_request(sending, Way::in_parts, credentials, blob);
    request.headers.emplace_back("x-mpu-action", "create");
    auto made = json::read_free<Multipart>(TRY(send_upload_request(sending, std::move(request), patience)));
    if (!made) return fail("The multipart reservation was not confirmed.");
    if (!is_valid(*made)) return fail("The multipart reservation was invalid.");
    return std::move(*made);
}

Result<Part> upload_multipart_part(const Sending& sending, const BlobCredentials& credentials, const Blob& blob,
                                   const Multipart& multipart, std::uint32_t number, const files::File& file) {
    // Part numbers begin at 1. Within most_parts a number can still lie beyond the end of this
    // file, which part_of finds out.
    if (number == 0 || number > most_parts || !is_valid(multipart))
        return fail("Choose the original multipart transfer.");
    const auto part = part_of(file, blob.size, number);
    if (!part) return fail("The selected multipart part is outside this file.");
    auto request = multipart_request(sending, credentials, blob, multipart, "upload");
    request.headers.emplace_back("x-mpu-part-number", std::to_string(number));
    request.headers.emplace_back("x-content-length", std::to_string(part->size));
    const auto answer = TRY(send_upload_request(sending, std::move(request), patience, part));
    const auto* etag = answer.find<std::string>("etag");
    if (!etag) return fail("The uploaded part was not confirmed.");
    // complete_multipart sends the etag back, so an unusable one must stop the transfer here and
    // not at its end.
    if (!is_visible(*etag, 1, 256)) return fail("The uploaded part acknowledgement was invalid.");
    return Part{*etag, number};
}

Result<> complete_multipart(const Sending& sending, const BlobCredentials& credentials, const Blob& blob,
                            const Multipart& multipart, const std::vector<Part>& parts) {
    // The list is sent as it stands and nothing here sorts it, so parts that were uploaded out of
    // order must be sorted by the caller.
    if (parts.empty() || !are_in_order(parts) || !is_valid(multipart))
        return fail("Confirm each original upload part before completion.");
    auto request = multipart_request(sending, credentials, blob, multipart, "complete");
    request.headers.emplace_back("Content-Type", "application/json");
    request.body = json::compact(parts);
    return check_pathname(TRY(send_upload_request(sending, std::move(request), patience)), blob);
}

Result<> put_zip_to_link(const Sending& sending, std::string link, const Blob& blob, const files::File& file) {
    // Carries no token or store headers, as the address itself grants the upload. The type is the
    // plain Content-Type, since the body is the file.
    net::Request request{.method = "PUT", .address = std::move(link), .headers = {{"Content-Type", blob.mime}}};
    return check_pathname(TRY(send_upload_request(sending, std::move(request), patience, Slice{file, 0, blob.size})),
                          blob);
}

}
