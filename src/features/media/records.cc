/*
 * Ties the JSON keys of gallery pages to the fields of the records, one table for each type. The
 * tables nest as the types do: a Document holds galleries, a Gallery its creator, items and
 * assets, an Asset its metadata, and that perhaps a thumbnail. All are constinit, so they are
 * ready before any code runs that could read or write a page. Saved pages are known by the digest
 * of their text, so a changed key also changes what a page is known by.
 */
#include "media/records.h"

namespace media {

using json::defaulted, json::lenient, json::required;

constinit const json::Record Thumbnail::table = {"Thumbnail", lenient, {
    required("sha256", &Thumbnail::sha256),
    required("sizeBytes", &Thumbnail::size_bytes),
    required("mime", &Thumbnail::mime),
    required("width", &Thumbnail::width),
    required("height", &Thumbnail::height)}};

// Apart from the mime, these fields are optionals, which keeps "not told" apart from a real value:
// a missing hasAudio is not the same as false.
constinit const json::Record Metadata::table = {"Metadata", lenient, {
    required("mime", &Metadata::mime),
    required("width", &Metadata::width).unless_empty(),
    required("height", &Metadata::height).unless_empty(),
    required("duration", &Metadata::duration).unless_empty(),
    required("hasAudio", &Metadata::has_audio).unless_empty(),
    required("codec", &Metadata::codec).unless_empty(),
    required("fastStart", &Metadata::fast_start).unless_empty(),
    required("cueCount", &Metadata::cue_count).unless_empty(),
    required("lastCueEnd", &Metadata::last_cue_end).unless_empty(),
    required("thumbnail", &Metadata::thumbnail).unless_empty()}};

// Service relies on size and digest together: a file that fits in one section is checked against
// sha256 before that section is stored.
constinit const json::Record Asset::table = {"Asset", lenient, {
    required("id", &Asset::id),
    required("kind", &Asset::kind).one_of(file_kinds),
    required("sha256", &Asset::sha256),
    required("sizeBytes", &Asset::size_bytes),
    required("metadata", &Asset::metadata)}};

constinit const json::Record Track::table = {"Track", lenient, {
    required("assetId", &Track::asset_id),
    required("language", &Track::language),
    required("label", &Track::label)}};

// item_kinds is the first two of file_kinds, so an item is an image or a video and cannot be a
// captions file; those are named by the tracks in `captions`. That is also the one key here that
// is defaulted and not required.
constinit const json::Record Item::table = {"Item", lenient, {
    required("assetId", &Item::asset_id),
    required("kind", &Item::kind).one_of(item_kinds),
    required("caption", &Item::caption),
    required("context", &Item::context),
    required("platform", &Item::platform),
    required("build", &Item::build),
    required("language", &Item::language),
    required("sourceUrl", &Item::source_url),
    required("credit", &Item::credit),
    required("spoiler", &Item::spoiler),
    required("audience", &Item::audience).one_of(audiences),
    required("warnings", &Item::warnings).one_of(all_warnings),
    required("category", &Item::category).unless_empty(),
    required("posterId", &Item::poster_id).unless_empty(),
    defaulted("captions", &Item::captions).unless_empty()}};

// This is the type of Gallery::document, not the Document that stands for a whole page.
constinit const json::Record Selection::table = {"Selection", lenient, {required("items", &Selection::items)}};

// slug is an optional too, but without unless_empty, unlike category and posterId of Item. The
// same holds for nextCursor below.
constinit const json::Record Creator::table = {"Creator", lenient, {
    required("id", &Creator::id),
    required("title", &Creator::title),
    required("slug", &Creator::slug)}};

constinit const json::Record Gallery::table = {"Gallery", lenient, {
    required("id", &Gallery::id),
    required("spaceId", &Gallery::space_id),
    required("projectId", &Gallery::project_id),
    required("number", &Gallery::number),
    required("publishedAt", &Gallery::published_at),
    required("creator", &Gallery::creator),
    required("document", &Gallery::document),
    required("assets", &Gallery::assets),
    required("contentVersion", &Gallery::content_version)}};

constinit const json::Record Document::table = {"Document", lenient, {
    required("schemaVersion", &Document::schema_version),
    required("projectId", &Document::project_id),
    required("capturedAt", &Document::captured_at),
    required("galleries", &Document::galleries),
    required("nextCursor", &Document::next_cursor)}};

}
