#pragma once
#include "base/result.h"
#include "json/value.h"
#include "support/package_store.h"

namespace support {

// The Workshop's texture packs, and what it tells everybody of them. VERSION is {listingId, format, projectId,
// publicationId, version, archiveSha256, archiveBytes}.
//
//     catalogue {listings}: {listingId, storefrontPublicationId, title, about, author, projectId}, by `project`
//     workshop-versions {versions}: the newest first, by `storefrontPublicationId`
//     workshop-subscription {listingId, storefrontPublicationId, current}: the newest VERSION, by `listingId`
//     workshop-rollback-release: the same with the VERSION of a `publicationId`
//     workshop-requirements {listingId, publicationId, archiveSha256, requirements}
//     workshop-download, workshop-rollback-download: VERSION with downloadUrl, downloadExpiresAt, downloadReceipt
//     workshop-download-complete {}
class Workshop {
public:
    // The file is as tools/sample.mjs writes it, and may be missing.
    Workshop(const std::filesystem::path& file, const PackageStore& packages);

    static bool answers(std::string_view action);
    Result<json::Value> answer(std::string_view action, const json::Value& data) const;

private:
    json::Object grant(const json::Value& version) const;

    json::Array packs;                                        // {listing, versions: [{version: VERSION, requirements}]}
    const PackageStore& packages;
};

}
