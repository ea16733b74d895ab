#pragma once
#include "media/records.h"
#include <memory>
#include <unordered_map>

namespace media {

// A page of galleries with its compact text, and with its files by their digests. It never changes, so that whoever
// keeps it shares it and writes nothing anew.
class GalleryPage {
public:
    explicit GalleryPage(Document document);
    GalleryPage(const GalleryPage&) = delete;

    const Document document;
    const std::string text;

    bool holds(std::string_view sha256) const { return files.contains(sha256); }
    std::optional<Asset> find(std::string_view sha256) const;                 // thumbnails are files too
    std::shared_ptr<const GalleryPage> without(std::string_view sha256) const;       // the galleries that show this file

private:
    std::unordered_map<std::string_view, const Asset*> files; // the first that answers to the digest
};

using SharedPage = std::shared_ptr<const GalleryPage>;

}
