#pragma once
#include "base/result.h"
#include "json/table.h"
#include "support/package_store.h"

namespace support {

// Where creators write listings, send builds of their games and publish them as private previews. The player is
// creator, reviewer and tester in one: what is submitted is approved at once, if it can be played. All is kept in a
// folder, written before it is answered.
//
//     account, spaces {spaces}; workspace {profile, workspace}: by `id`
//     listings {listings}: {id, title, revision}, by `spaceId`; listing {listing}: by `id`
//     builds {listing, builds}: the newest first, by `listingId`; what is not known yet is null
//     preview-library {previews}: {title, instructions, target}, the newest first
//     preview-installation, preview-download: how the preview of a `publicationId` is installed, the latter with a link
//     preview-save-sources {sources}: the older previews of its listing, also those that were taken back
//     build-upload-token: by `buildId`, with a link for its package
//     request: what was answered to the change of that `key`, or "request_unknown"
//
// Changes have a `requestKey`, and each is done once. Its answer has the `action` and the `requestHash`, which is the
// SHA-256 of the action, a line feed and the body. The same key with another hash is "request_changed".
//
//     listing-save {state, draftNumber, listingId}: `spaceRevision`, `document`, `evidence`; of an old listing also
//                  `listingId` and `revision`. Another revision than the current one is "revision_changed"
//     build-reserve {state, buildId}: `listingId`, `version`, `archiveBytes`, `archiveSha256`
//     build-submit {state}: "upload_missing" before the package came, "build_invalid" when it cannot be played
//     preview-publish {state, publicationId}: by `buildId`, which keeps its `publicationId` when it is published again
//     preview-unpublish {state}: by `publicationId`
class Marketplace {
public:
    // What a new folder begins with may be missing.
    Marketplace(std::filesystem::path folder, std::filesystem::path beginning, const PackageStore& packages);
    Result<json::Value> answer(std::string_view action, const json::Value& data, const std::string& account_key);

    struct Listing {
        std::string id;
        std::uint64_t revision = 0;
        json::Value document, evidence;                       // as the editor writes them
        static const json::Record table;
    };
    struct Build {
        std::string id, listing_id, version;
        std::uint64_t archive_bytes = 0;
        std::string archive_sha256;
        std::string state = "upload-pending";                 // build-submitted, preview-published, preview-unpublished
        std::string publication_id = {};                      // since it was first published
        json::Object recipe = {};                             // what is in its package, since that was submitted
        std::string package() const;                          // its place on the store
        static const json::Record table;
    };
    struct Known {
        std::vector<Listing> listings;                        // the newest first, as the builds are
        std::vector<Build> builds;
        std::map<std::string, json::Value> requests = {};     // what was answered to them
        static const json::Record table;
    };

private:
    using Answer = Result<json::Value>;
    Result<> begin();
    Result<> keep(Known next);
    Answer change(std::string_view action, const json::Value& data);
    Result<json::Object> carry_out(std::string_view action, const json::Value& data, Known& next) const;
    static Result<json::Object> save_listing(const json::Value& data, Known& next);
    static Result<json::Object> reserve(const json::Value& data, Known& next);
    static Result<json::Object> publish(Build& build);
    Result<json::Object> review(const Build& build, const Known& all) const;
    Answer upload(const json::Value& data);
    Answer preview(std::string_view action, const json::Value& data, const std::string& account_key);
    Result<json::Object> look_up(std::string_view action, const json::Value& data, const std::string& account_key);

    const std::filesystem::path folder, beginning;
    const PackageStore& packages;
    std::optional<Known> known;                               // read when somebody asks first
};

}
