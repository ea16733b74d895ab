#pragma once
#include "base/result.h"
#include "media/records.h"

// What a page of galleries must keep to before it is shown or saved. It came from outside, even when it was saved here.
namespace media {

// Whether the page is the project's and holds together as a whole.
Result<> validate_public_media_document(const Document& page, std::string_view project);
bool is_valid_public_asset(const Asset& asset);
// Two files of one digest are one file: all that is said of it must agree. Their thumbnails may differ.
bool same_asset_content(const Asset& a, const Asset& b);
bool is_page_cursor(std::string_view text);

// The file, when the digest is its own; or its thumbnail, as a picture in its own right.
std::optional<Asset> find_gallery_file(std::string_view sha256, const Asset& asset);

}
