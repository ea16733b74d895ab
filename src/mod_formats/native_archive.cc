/*
 * Lets a native mod through only when its bytes, its entries and the metadata inside its payload
 * agree with a policy. The archive is compared as a whole, then opened, its entries are checked,
 * and payload and library are taken out one after the other. The payload is a ZIP package of its
 * own, so its "mod.json" comes from validate_n64_mod_package and is compared last. The first step
 * that fails ends the work, so no half-filled bundle is answered.
 */
#include "mod_formats/native_archive.h"
#include "base/digest.h"
#include "mod_formats/mod_archive.h"
#include "mod_formats/n64_package.h"
#include <algorithm>

namespace mod_formats {

constinit const json::Record Member::table = {"Member", json::strict, {
    json::required("path", &Member::path),
    json::required("bytes", &Member::bytes),
    json::required("sha256", &Member::sha256)}};

constinit const json::Record Policy::table = {"Policy", json::strict, {
    json::required("id", &Policy::id),
    json::required("providerPackage", &Policy::provider_package),
    json::required("gameId", &Policy::game_id),
    json::required("gameCode", &Policy::game_code),
    json::required("nrmId", &Policy::nrm_id),
    json::required("version", &Policy::version),
    json::required("minimumGameVersion", &Policy::minimum_game_version),
    json::required("minimumClientVersion", &Policy::minimum_client_version),
    json::required("host", &Policy::host),
    json::required("nativeApiVersion", &Policy::native_api_version),
    json::required("module", &Policy::module),
    json::required("exports", &Policy::exports),
    json::required("archiveUrl", &Policy::archive_url),
    json::required("archiveBytes", &Policy::archive_bytes),
    json::required("archiveSha256", &Policy::archive_sha256),
    json::required("payload", &Policy::payload),
    json::required("library", &Policy::library),
    json::required("allowedMembers", &Policy::allowed_members),
    json::required("enabled", &Policy::enabled),
    json::required("nativeQualified", &Policy::native_qualified)}};

namespace {

// The reviewed byte count is used three times: it must itself lie between 1 byte and 12 MiB, it
// must equal the size that the entry declares, and it must equal the length that was read. It is
// also the limit handed to read_entry.
Result<std::string> read_reviewed_member(const archive::Zip& zip, const Member& member) {
    constexpr std::uint64_t largest_member = 12 << 20;
    if (member.bytes == 0 || member.bytes > largest_member) return fail("Native mod member exceeds its budget.");
    const archive::ZipEntry* entry = find_entry(zip, member.path);
    if (!entry) return fail("Native mod member is missing.");
    if (entry->size != member.bytes) return fail("Native mod member size changed.");
    auto content = read_entry(zip, *entry, member.bytes);
    if (!content) return fail("Native mod member could not be read.");
    // The length is compared first, so the digest is only computed for content of the right
    // length.
    if (content->size() != member.bytes || sha256_hex(*content) != member.sha256)
        return fail("Native mod member SHA-256 changed.");
    return std::move(*content);
}

// Whether the mod says of itself what the policy says of it, and needs no other one.
bool agrees(const json::Value& mod, const Policy& policy) {
    // An object with one key, the exports in the policy's order: module "a" with exports "f" and
    // "g" gives {"a": ["f", "g"]}.
    const json::Object libraries{{policy.module, json::Array(policy.exports.begin(), policy.exports.end())}};
    // A missing field, [] and {} all mean that nothing else is needed. Any other value, such as a
    // list with one name, makes the mod disagree.
    const json::Value* needed = mod.find("dependencies");
    return mod.has("id", policy.nrm_id) && mod.has("game_id", policy.game_code) &&
           mod.has("version", policy.version) && mod.has("minimum_raradu_version", policy.minimum_game_version) &&
           mod.has("native_libraries", libraries) &&
           (!needed || *needed == json::Value(json::Array()) || *needed == json::Value(json::Object()));
}

}

Result<ReviewedBundle> verify_native_archive(const Policy& policy, std::string_view archive) {
    constexpr std::uint64_t largest_archive = 16 << 20;
    // Not constexpr like the rules of other formats, because the permitted names come from the
    // policy.
    const ArchiveRules rules = {
        .most_entries = 64,
        .most_bytes = 48 << 20,
        .too_many = "Native mod archive has too many entries.",
        .unreadable_entry = "Invalid native mod entry.",
        .too_large = "Native mod size overflow.",
        .unsafe = "Native mod archive contains an unreviewed or unsafe member.",
        .names = policy.allowed_members};
    // The cap of 16 MiB holds even if a policy states a larger size. Both size comparisons stand
    // before the digest, so that no time goes into hashing an archive that is refused anyway.
    if (archive.size() > largest_archive || archive.size() != policy.archive_bytes ||
        sha256_hex(archive) != policy.archive_sha256)
        return fail("The native mod archive differs from its reviewed size or SHA-256.");
    const auto zip = archive::Zip::open(archive::Input(archive));
    if (!zip) return fail("Invalid native mod archive.");
    TRY(check_entries(*zip, rules));
    ReviewedBundle bundle;
    bundle.payload = TRY(read_reviewed_member(*zip, policy.payload));
    bundle.library = TRY(read_reviewed_member(*zip, policy.library));
    if (!agrees(TRY(validate_n64_mod_package(bundle.payload)), policy))
        return fail("Native mod game, identity, requirements or exports changed.");
    return bundle;
}

}
