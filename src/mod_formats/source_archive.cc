/*
 * Checks a downloaded mod archive against a reviewed package and answers the payload inside it.
 * Three layers are compared in turn: the size and digest of the archive, the size and digest of
 * the payload entry, and the metadata in the payload, which is itself a ZIP package. Each layer is
 * only opened once the one around it has matched. Nothing is kept between calls, and the first
 * difference ends the work with a message of its own.
 */
#include "mod_formats/source_archive.h"
#include "base/digest.h"
#include "json/read.h"
#include "mod_formats/mod_archive.h"
#include "mod_formats/n64_package.h"

namespace mod_formats {

constinit const json::Record ProviderDependency::table = {"ProviderDependency", json::strict, {
    json::required("id", &ProviderDependency::id),
    json::required("minimumVersion", &ProviderDependency::minimum_version)}};

constinit const json::Record Package::table = {"Package", json::strict, {
    json::required("kind", &Package::kind),
    json::required("minimumGameVersion", &Package::minimum_game_version),
    json::required("archiveUrl", &Package::archive_url),
    json::required("archiveBytes", &Package::archive_bytes),
    json::required("archiveSha256", &Package::archive_sha256),
    json::required("payloadPath", &Package::payload_path),
    json::required("payloadBytes", &Package::payload_bytes),
    json::required("payloadSha256", &Package::payload_sha256),
    json::required("nrmId", &Package::nrm_id),
    json::required("version", &Package::version),
    json::defaulted("dependencies", &Package::dependencies),
    json::defaulted("providerDependencies", &Package::provider_dependencies)}};

namespace {

// What the mod declares to need; nothing, too, when it says so by an empty object.
Result<std::vector<std::string>> declared_dependencies(const json::Value& mod) {
    // A missing field and {} both become an empty list, so they equal a package that lists no
    // dependencies. Any other value has to read as a list of strings, or the mod is refused.
    const json::Value* declared = mod.find("dependencies");
    if (!declared || *declared == json::Value(json::Object())) return {};
    auto texts = json::read_free<std::vector<std::string>>(*declared);
    if (!texts) return fail("The mod dependencies need review.");
    return texts;
}

// Compares what the payload says of itself, after its bytes have matched. The dependencies are
// compared as lists, so order counts: ["a", "b"] differs from ["b", "a"]. More than 64 are refused
// even when the package lists the same ones.
Result<> review_source_mod_metadata(const Package& package, std::string_view payload, std::string_view mod_game_id) {
    const json::Value mod = TRY(validate_n64_mod_package(payload));
    const auto dependencies = TRY(declared_dependencies(mod));
    if (!mod.has("game_id", std::string(mod_game_id)) || !mod.has("id", package.nrm_id) ||
        !mod.has("version", package.version) || !mod.has("minimum_raradu_version", package.minimum_game_version) ||
        dependencies != package.dependencies || dependencies.size() > 64)
        return fail("This mod's game, version or requirements changed and need review.");
    return {};
}

// Expects an archive whose digest was compared already. It still holds the directory and the
// entries against the rules, as a matching digest says nothing about what unpacking costs.
Result<std::string> take_payload(const Package& package, std::string_view archive) {
    constexpr ArchiveRules rules = {
        .most_entries = 256,
        .most_bytes = 64 << 20,
        .too_many = "The mod archive contains too many files.",
        .unreadable_entry = "Invalid mod entry.",
        .too_large = "Mod size overflow.",
        .unsafe = "The mod archive contains an unsafe entry."};
    TRY(check_zip_directory(archive, rules.most_entries));
    const auto zip = archive::Zip::open(archive::Input(archive));
    if (!zip) return fail("Invalid mod ZIP archive.");
    TRY(check_entries(*zip, rules));

    const archive::ZipEntry* entry = find_entry(*zip, package.payload_path);
    if (!entry) return fail("The reviewed mod payload is missing or duplicated.");
    // Compared before reading, so that payload_bytes is both the expected length and the limit for
    // read_entry.
    if (entry->size != package.payload_bytes) return fail("The mod payload size changed.");
    auto payload = read_entry(*zip, *entry, package.payload_bytes);
    if (!payload) return fail("The mod payload could not be read.");
    // The length that really came out counts here, not the declared one, and the digest is
    // computed only if it fits.
    if (payload->size() != package.payload_bytes || sha256_hex(*payload) != package.payload_sha256)
        return fail("The mod payload did not match its published SHA-256.");
    return std::move(*payload);
}

}

Result<std::string> verify_mod_download(const Package& package, std::string_view archive,
                                        std::string_view mod_game_id) {
    if (archive.size() != package.archive_bytes || sha256_hex(archive) != package.archive_sha256)
        return fail("The mod archive did not match its published size and SHA-256.");
    // The payload is handed out only after its metadata was compared too; a failure in either step
    // discards it.
    std::string payload = TRY(take_payload(package, archive));
    TRY(review_source_mod_metadata(package, payload, mod_game_id));
    return payload;
}

}
