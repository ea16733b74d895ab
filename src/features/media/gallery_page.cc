/*
 * Indexes a page's assets and thumbnails by digest once, when it is built, answers lookups from
 * that index, and makes a removal a new page instead of a change.
 */
#include "media/gallery_page.h"
#include "json/read.h"
#include "media/validation.h"
#include <algorithm>

namespace media {

GalleryPage::GalleryPage(Document given) : document(std::move(given)), text(json::compact(document)) {
    for (const Gallery& gallery : document.galleries)
        for (const Asset& asset : gallery.assets) {
            // Key and pointer refer into this page's own `document`, so they hold only while it
            // stays unchanged and in place.
            files.emplace(asset.sha256, &asset);
            if (auto& picture = asset.metadata.thumbnail) files.emplace(picture->sha256, &asset);
        }
}

std::optional<Asset> GalleryPage::find(std::string_view sha256) const {
    const auto found = files.find(sha256);
    return found == files.end() ? std::nullopt : find_gallery_file(sha256, *found->second);
}

SharedPage GalleryPage::without(std::string_view sha256) const {
    Document rest = document;
    std::erase_if(rest.galleries, [&](const Gallery& gallery) {
        return std::ranges::any_of(gallery.assets, [&](auto& asset) { return find_gallery_file(sha256, asset).has_value(); });
    });
    return std::make_shared<const GalleryPage>(std::move(rest));
}

}
