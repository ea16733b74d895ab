/*
 * Describes how uploads are laid out as JSON and decides which of them are acceptable. The tables
 * check only the shape of the data; the is_valid functions check the values and how the fields
 * depend on each other, from the single part up to the whole upload. Failure texts are shortened
 * here before they are stored, so that they pass the same check when the journal is read again.
 */
#include "uploads/records.h"
#include "base/text.h"
#include <algorithm>
#include <fmt/format.h>

namespace uploads {

// This list is wider than what an upload may hold: "zip" passes the table, but is_valid refuses it
// because no medium has that kind.
static constexpr std::string_view kinds[] = {"image", "video", "captions", "zip"};

constinit const json::Record FileInfo::table = {"FileInfo", json::strict, {
    json::required("name", &FileInfo::name),
    json::required("kind", &FileInfo::kind).one_of(kinds),
    json::required("mime", &FileInfo::mime),
    json::required("sizeBytes", &FileInfo::size_bytes),
    json::required("sha256", &FileInfo::sha256)}};

constinit const json::Record Multipart::table = {"Multipart", json::strict, {
    json::required("uploadId", &Multipart::upload_id),
    json::required("key", &Multipart::key)}};

constinit const json::Record Part::table = {"Part", json::strict, {
    json::required("etag", &Part::etag),
    json::required("partNumber", &Part::part_number)}};

constinit const json::Record Upload::table = {"Operation", json::strict, {
    json::required("id", &Upload::id),
    json::required("selectionId", &Upload::selection_id),
    json::required("sessionTag", &Upload::session_tag),
    json::required("accountKey", &Upload::account_key),
    json::required("spaceId", &Upload::space_id),
    json::required("projectId", &Upload::project_id),
    json::required("file", &Upload::file),
    json::required("reserveKey", &Upload::reserve_key),
    json::required("completeKey", &Upload::complete_key),
    json::required("assetId", &Upload::asset_id),
    json::required("multipart", &Upload::multipart),
    json::required("parts", &Upload::parts),
    json::required("providerConfirmed", &Upload::provider_confirmed),
    json::required("phase", &Upload::phase),
    json::required("error", &Upload::error)}};

constinit const json::Record Journal::table = {"Journal", json::strict, {
    json::required("version", &Journal::version),
    json::required("operations", &Journal::operations)}};

namespace {

// Both limits are needed, as a character takes up to four bytes in UTF-8: 2'000 characters could
// otherwise fill 8'000 bytes.
constexpr std::size_t longest_error = 4'000, most_error_characters = 2'000;   // bytes

struct Medium { std::string_view kind, mime; };
// Kind and type are valid only as a pair, so "image" with "video/mp4" is refused.
constexpr Medium media[] = {
    {"image", "image/png"}, {"image", "image/jpeg"}, {"image", "image/webp"}, {"video", "video/mp4"},
    {"captions", "text/vtt"}};

bool is_valid(const Part& part) { return is_visible(part.etag, 1, 256); }

}

std::uint64_t size_limit(std::string_view kind) {
    constexpr std::uint64_t mib = 1 << 20;
    // An unknown kind gets 0, which no file can satisfy, since is_valid asks for at least 16
    // bytes.
    return kind == "image" ? 32 * mib : kind == "video" ? 128 * mib : kind == "captions" ? mib : 0;
}

bool is_visible(std::string_view text, std::size_t least, std::size_t most) {
    return text.size() >= least && text.size() <= most && text_within(text, 0, most);
}

bool is_project_id(std::string_view text) { return is_name(text, 1, 120); }

bool is_valid(const FileInfo& file) {
    // A name with a slash or backslash is refused, so it cannot be taken for a path.
    return text_within(file.name, 1, 120) && file.name.find_first_of("/\\") == std::string::npos &&
           std::ranges::any_of(media, [&](auto& one) { return one.kind == file.kind && one.mime == file.mime; }) &&
           file.size_bytes >= 16 && file.size_bytes <= size_limit(file.kind) && is_sha256_text(file.sha256);
}

bool is_valid(const Multipart& multipart) {
    return is_visible(multipart.upload_id, 1, 2'048) && is_visible(multipart.key, 1, 2'048);
}

bool are_in_order(const std::vector<Part>& parts) {
    std::uint32_t number = 0;
    // The counter rises before each comparison: parts 1, 2, 3 pass, while 1, 3 fails at the
    // second. An empty list is in order.
    return parts.size() <= most_parts &&
           std::ranges::all_of(parts, [&](auto& part) { return part.part_number == ++number && is_valid(part); });
}

bool is_valid(const Upload& one) {
    const bool has_ids = std::ranges::all_of(
        std::initializer_list<std::string_view>{one.id, one.selection_id, one.space_id, one.reserve_key,
                                                one.complete_key, one.asset_id ? *one.asset_id : one.id},
        is_canonical_uuid);
    return has_ids && is_account_key(one.session_tag) && is_visible(one.account_key, 1, 128) &&
           is_project_id(one.project_id) && is_valid(one.file) &&
           (!one.multipart || (is_valid(*one.multipart) && one.asset_id && one.file.kind == "video")) &&
           are_in_order(one.parts) && one.parts.size() <= part_count(one.file.size_bytes) &&
           (one.parts.empty() || one.multipart) && (!one.provider_confirmed || one.asset_id) &&
           is_one_of(one.phase, {"reserving", "uploading", "validating", "ready", "paused", "error"}) &&
           (!one.error || one.error->size() <= longest_error);
}

// Sets the error text only; the phase is left for the caller to change.
void Upload::fail_with(std::string_view text) {
    text = first_characters(text, most_error_characters);
    // The cut is first set in bytes and then moved back to the start of a character. With 2'000
    // characters of three bytes, the end starts at 4'000, inside a character, and moves to 3'999,
    // so 1'333 whole characters remain.
    std::size_t end = std::min(text.size(), longest_error);
    while (end < text.size() && (text[end] & 0xC0) == 0x80) --end;            // no character is cut in two
    error = text.substr(0, end);
}

std::string Upload::pathname() const {
    // The asset id must be set before this path can name a particular file.
    return fmt::format("project-media/raw/{}/{}.upload", space_id, asset_id.value_or(""));
}

}
