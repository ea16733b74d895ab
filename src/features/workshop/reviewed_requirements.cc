/*
 * Tells whether a published archive would fit the mods and the game installed here, working from
 * the service's record of its requirements. `check_workshop_requirements` checks the three
 * identifiers, fetches the record, turns it into a manifest and hands that to the local check
 * together with the installed mods. The service is asked before the store is locked, so the
 * library isn't held during a request.
 */
#include "workshop/reviewed_requirements.h"
#include "base/text.h"
#include "json/read.h"
#include "service/requests.h"
#include "workshop/compatibility.h"
#include "workshop/game.h"

namespace workshop {

constinit const json::Record ReviewedRequirements::Dependency::table = {"ReviewedDependency", json::lenient, {
    json::required("modId", &Dependency::mod_id),
    json::required("minimumVersion", &Dependency::minimum_version)}};
constinit const json::Record ReviewedRequirements::table = {"ReviewedRequirements", json::lenient, {
    json::required("modId", &ReviewedRequirements::mod_id),
    json::required("modVersion", &ReviewedRequirements::mod_version),
    json::required("minimumGameVersion", &ReviewedRequirements::minimum_game_version),
    json::required("required", &ReviewedRequirements::required),
    json::required("optional", &ReviewedRequirements::optional)}};

namespace {

// The lock ends with this function, so callers work on the returned game without holding the
// store.
Result<WorkshopGame> find_game(Store& store) {
    const auto core = store.lock();
    if (!core) return fail("The game library is busy.");
    return resolve_workshop_game(**core);
}

// What the service tells of the archive that the player is looking at.
Result<CheckedManifest> fetch_reviewed_manifest(net::Client& client, const std::string& listing_id,
                                                const std::string& publication_id, const std::string& archive_sha256) {
    const json::Value answer = TRY(service::send_community_request(
        client, account::marketplace, {"workshop-requirements", json::Object{{"publicationId", publication_id}}}));
    // The request names only the publication, so this is where the listing and the archive are
    // compared with it. A key that is absent or isn't text counts as a mismatch.
    for (auto& [key, expected] : {std::pair("listingId", &listing_id), {"publicationId", &publication_id},
                                  {"archiveSha256", &archive_sha256}}) {
        const auto* text = answer.find<std::string>(key);
        if (!text || *text != *expected)
            return fail("The reviewed archive changed. Reopen the listing to check again.");
    }
    // Absent requirements are refused, not taken for an archive that requires nothing.
    const auto* requirements = answer.find("requirements");
    const auto* manifest = requirements ? requirements->find<std::string>("manifest") : nullptr;
    if (!manifest || *manifest != "declared")
        return fail("This archive’s requirements aren’t available for a local check.");
    const auto reviewed = json::read_free<ReviewedRequirements>(*requirements);
    auto checked = reviewed ? manifest_from_requirements(*reviewed) : std::nullopt;
    if (!checked) return fail("Tolvu couldn’t read the reviewed archive’s requirements.");
    return std::move(*checked);
}

}

// Goes through `check_manifest` instead of filling a manifest directly, so nothing comes back when
// the recorded fields don't pass it.
std::optional<CheckedManifest> manifest_from_requirements(const ReviewedRequirements& reviewed) {
    const auto texts = [](const std::vector<ReviewedRequirements::Dependency>& dependencies) {
        std::vector<std::string> list;
        // Written as manifests do: "abc" with the minimum "1.2.0" becomes "abc:1.2.0", and without
        // a minimum it stays "abc".
        for (auto& [id, least] : dependencies) list.push_back(least ? id + ":" + *least : id);
        return list;
    };
    // A colon parts id and version in a dependency, so "abc:1.2.0" would parse as one although it
    // is no bare id. Hence the separate look for a colon.
    if (reviewed.mod_id.contains(':') || !mod_formats::parse_mod_dependency(reviewed.mod_id)) return std::nullopt;
    auto manifest = mod_formats::check_manifest({.id = reviewed.mod_id, .version = reviewed.mod_version,
                                                 .minimum_raradu_version = reviewed.minimum_game_version,
                                                 .game_id = std::string(workshop_mod_game),
                                                 .dependencies = texts(reviewed.required),
                                                 .optional_dependencies = texts(reviewed.optional)});
    if (manifest) manifest->is_complete = true;
    return manifest;
}

Result<> check_workshop_requirements(Store& store, net::Client& client, std::string listing_id,
                                     std::string publication_id, std::string archive_sha256) {
    // Malformed identifiers are refused before the network or the store is touched.
    const bool is_digest = is_sha256_in_any_case(archive_sha256);
    if (!is_canonical_uuid(listing_id) || !is_canonical_uuid(publication_id) || !is_digest)
        return fail("Choose an exact reviewed Workshop release.");
    const auto candidate = TRY(fetch_reviewed_manifest(client, listing_id, publication_id, archive_sha256));
    const WorkshopGame game = TRY(find_game(store));
    // The lambda borrows `game`, so it must not be kept beyond this call.
    return check_local_requirements(game.mods, listing_id, candidate, [&] { return verified_game_version(game); });
}

}
