/*
 * Defines how packs, pending changes and receipts are stored as JSON, and which pack identities
 * are acceptable. `validate_pack` holds the strict rules, and `validate_recorded_pack` builds on
 * it to admit one exception, an empty local copy.
 */
#include "mod_folder/records.h"
#include "base/digest.h"
#include "base/text.h"

namespace mod_folder {

// These keys are the stored format: under other names, receipts already on disk would lack
// required fields.
constinit const json::Record Pack::table = {"Pack", json::strict, {
    json::required("publicationId", &Pack::publication_id),
    json::required("version", &Pack::version),
    json::required("archiveSha256", &Pack::archive_sha256),
    json::required("archiveBytes", &Pack::archive_bytes)}};

constinit const json::Record Change::table = {"Change", json::strict, {
    json::required("next", &Change::next),
    json::required("retire_owned", &Change::retire_owned),
    json::required("ready", &Change::ready)}};

constinit const json::Record Receipt::table = {"Receipt", json::strict, {
    json::required("current", &Receipt::current),
    json::required("pending", &Receipt::pending)}};

Result<> validate_pack(const Pack& pack) {
    constexpr std::uint64_t largest = 134'217'728;
    // Zero bytes are refused here, so an empty file can pass only through
    // `validate_recorded_pack`.
    const bool has_size = pack.archive_bytes >= 1 && pack.archive_bytes <= largest;
    const bool is_valid = is_canonical_uuid(pack.publication_id) && text_within(pack.version, 1, 80) &&
                          is_sha256_text(pack.archive_sha256) && has_size;
    if (!is_valid) return fail("The Workshop package identity is invalid.");
    return {};
}

bool has_same_file(const Pack& a, const Pack& b) {
    return a.archive_sha256 == b.archive_sha256 && a.archive_bytes == b.archive_bytes;
}

Result<> validate_recorded_pack(const Pack& pack) {
    if (pack.version != local_copy || pack.archive_bytes != 0) return validate_pack(pack);
    Pack filled = pack;
    // An empty local copy borrows the size 1, so that its id, version and hash go through the
    // ordinary checks. The hash must then be that of empty content, or the size of 0 would
    // contradict it.
    filled.archive_bytes = 1;
    TRY(validate_pack(filled));
    if (pack.archive_sha256 != sha256_hex("")) return fail(files_conflict);
    return {};
}

std::string uuid_of(std::string_view text) {
    Uuid uuid;
    std::ranges::copy_n(sha256(text).begin(), uuid.bytes.size(), uuid.bytes.begin());
    return uuid.text();
}

}
