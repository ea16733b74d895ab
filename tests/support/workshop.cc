/*
 * Answers the marketplace's requests about texture packs out of a JSON array that is read once, in
 * the constructor. One loop over the packs does the work: what concerns a listing is settled
 * first, and the remaining actions by the version whose "publicationId" the caller names.
 * Downloads pass through grant(), which has the package store sign a link. The entries need the
 * fields that are read here, as the results of find() are dereferenced at once.
 */
#include "support/workshop.h"
#include "base/clock.h"
#include "base/text.h"
#include "json/read.h"
#include "support/folder.h"
#include "support/replies.h"
#include <algorithm>

namespace support {
namespace {

using json::Array, json::Object, json::Value;

const std::string& text(const Value& object, std::string_view key) { return *object.find<std::string>(key); }

// VERSION is an entry of "versions" here, which wraps the version proper beside its requirements;
// grant() takes the inner one.
Value subscription(const Value& pack, const Value& version) {
    const Value& listing = *pack.find("listing");
    return Object{{"listingId", *listing.find("listingId")},
                  {"storefrontPublicationId", *listing.find("storefrontPublicationId")},
                  {"current", *version.find("version")}};
}

}

// When no array can be read, packs stays empty: the catalogue is then an empty list, and a search
// for a pack ends in missing().
Workshop::Workshop(const std::filesystem::path& file, const PackageStore& packages) : packages(packages) {
    if (auto told = json::read<Array>(text_in(file))) packs = std::move(*told);
}

// To be asked before answer(), which does not check the name: another action with a known
// "publicationId" would get the requirements there.
bool Workshop::answers(std::string_view action) {
    return is_one_of(action, {"catalogue", "workshop-versions", "workshop-subscription", "workshop-rollback-release",
                              "workshop-requirements", "workshop-download", "workshop-rollback-download",
                              "workshop-download-complete"});
}

Object Workshop::grant(const Value& version) const {
    auto granted = std::get<Object>(version);
    const std::string path = "/marketplace-builds/private/" + text(version, "listingId") + "/" +
                             text(version, "publicationId") + ".zip";
    const auto link = packages.sign(path, *version.find("archiveBytes")->whole(), text(version, "archiveSha256"));
    granted["downloadUrl"] = link.address;
    granted["downloadExpiresAt"] = date_time(link.expires_at);
    granted["downloadReceipt"] = "receipt-" + text(version, "publicationId");
    return granted;
}

Result<Value> Workshop::answer(std::string_view action, const Value& data) const {
    // A key that is missing from the request, or is no string, matches nothing.
    const auto asked = [&](const Value& object, std::string_view key) {
        const auto* wanted = data.find<std::string>(key);
        return wanted && *wanted == text(object, key);
    };
    if (action == "workshop-download-complete") return Object();
    Array listings;
    for (const Value& pack : packs) {
        const Value& listing = *pack.find("listing");
        const Array& versions = *pack.find<Array>("versions");
        if (action == "catalogue" && (!data.find("project") || *data.find("project") == *listing.find("projectId")))
            listings.push_back(listing);
        // The newest version stands first, and a listing needs at least one for front().
        if (action == "workshop-subscription" && asked(listing, "listingId"))
            return subscription(pack, versions.front());
        if (action == "workshop-versions" && asked(listing, "storefrontPublicationId")) {
            Array all;
            for (const Value& one : versions) all.push_back(*one.find("version"));
            return Object{{"versions", std::move(all)}};
        }
        for (const Value& one : versions) {
            const Value& version = *one.find("version");
            if (!asked(version, "publicationId")) continue;
            if (action == "workshop-rollback-release") return subscription(pack, one);
            // Takes in "workshop-download" and "workshop-rollback-download" alike.
            if (action.ends_with("-download")) return grant(version);
            return Object{{"listingId", *version.find("listingId")},
                          {"publicationId", *version.find("publicationId")},
                          {"archiveSha256", *version.find("archiveSha256")},
                          {"requirements", *one.find("requirements")}};
        }
    }
    if (action == "catalogue") return Object{{"listings", std::move(listings)}};
    return missing();
}

}
