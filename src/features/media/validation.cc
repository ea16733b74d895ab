/*
 * Decides whether a page of galleries from outside may be used, without changing it. The checks
 * nest: the page checks its own fields, then its galleries, and a gallery registers its assets
 * before its items claim them and before it asks whether one was left over. The first failed check
 * ends the work, and the caller gets the same message whatever the cause. The sets and maps hold
 * views and pointers into the page, so it must stay alive and unmoved meanwhile.
 */
#include "media/validation.h"
#include "base/clock.h"
#include "base/public_address.h"
#include "base/text.h"
#include "catalogue/projects.h"
#include <algorithm>
#include <unordered_map>
#include <unordered_set>

namespace media {
namespace {

constexpr std::uint64_t mebibyte = 1'048'576;
constexpr double longest_video = 10'800;                      // seconds

// An absent value fails, so whatever is checked with this is required. Both ends count: an image
// 16 wide passes, one 15 wide does not.
template <class T> bool is_within(const std::optional<T>& value, T least, T most) {
    return value && *value >= least && *value <= most;
}
// Zero fails, while any fraction above it passes.
bool is_length(const std::optional<double>& seconds, double most) { return seconds && *seconds > 0 && *seconds <= most; }

bool is_valid_thumbnail(const Thumbnail& picture) {
    return is_sha256_text(picture.sha256) && picture.size_bytes >= 1 && picture.size_bytes <= 262'144 &&
           picture.mime == "image/webp" && picture.width == 320 && picture.height == 180;
}

bool is_valid_context(const Item& item) {
    // Only gameplay of a port must name its platform; for the other contexts the lower limit is 0.
    const std::size_t least = item.context == "port-gameplay" ? 2 : 0;
    return text_within(item.platform, least, 60) &&
           is_one_of(item.context, {"promotional", "port-gameplay", "original-game", "project-showcase",
                                    "project-interface"});
}

// The count is tested first, so a long list ends here before its entries are compared with each
// other.
bool are_valid_warnings(const std::vector<std::string>& warnings) {
    return warnings.size() <= 4 && all_different(warnings) && std::ranges::all_of(warnings, [](auto& warning) {
        return is_one_of(warning, all_warnings);
    });
}

// What an item says, apart from the files that it names.
bool is_valid_description(const Item& item) {
    return text_within(item.caption, 5, 300) && is_valid_context(item) && text_within(item.build, 0, 120) &&
           is_slug(item.language) && is_media_source_url(item.source_url) && text_within(item.credit, 2, 120) &&
           is_one_of(item.audience, audiences) && are_valid_warnings(item.warnings);
}

// The files of a gallery. Each must be there for something.
class Files {
public:
    // A second asset with the same id fails, because emplace keeps the first one and reports that
    // nothing was inserted.
    bool add(const Asset& asset) { return is_valid_public_asset(asset) && by_id.emplace(asset.id, &asset).second; }
    // Only ids found in by_id get into `used`, so equal sizes mean equal sets. With a video, its
    // poster and a track that no item names, 2 differs from 3 and the gallery fails.
    bool are_all_used() const { return used.size() == by_id.size(); }

    // An asset can be shown by one item only, but a poster may serve several videos or be shown as
    // an image too, since posters do not go into `items`.
    bool is_shown_by(const Item& item) {
        const Asset* shown = use(item.asset_id, item.kind);
        if (!shown || !is_one_of(item.kind, item_kinds) || !items.insert(item.asset_id).second) return false;
        if (item.kind == "image") return !item.category && !item.poster_id && item.captions.empty();
        // Whatever is not an image must have a category and a poster. A video without a duration
        // was refused by add() already, so the fallback of 0 does not come up for one.
        return item.category && item.poster_id && use(*item.poster_id, "image") && item.captions.size() <= 8 &&
               is_one_of(*item.category, {"setup", "teaser", "gameplay", "cinematic", "dev-diary"}) &&
               have_captions(item.captions, shown->metadata.duration.value_or(0));
    }

private:
    // Finding an asset also marks it as used, but only when its kind is the one asked for.
    const Asset* use(std::string_view id, std::string_view kind) {
        const auto found = by_id.find(id);
        if (found == by_id.end() || found->second->kind != kind) return nullptr;
        used.insert(found->first);
        return found->second;
    }
    bool have_captions(const std::vector<Track>& tracks, double duration) {
        std::unordered_set<std::string_view> languages;
        return std::ranges::all_of(tracks, [&](const Track& track) {
            const Asset* captions = use(track.asset_id, "captions");
            // Each language may occur once per video. The last cue may end up to a second after
            // the video: for 60 seconds, 61 passes and 61.5 does not.
            return captions && is_slug(track.language) && track.language != "und" &&
                   languages.insert(track.language).second && text_within(track.label, 2, 60) &&
                   captions->metadata.last_cue_end <= duration + 1;
        });
    }

    // The keys are views of text that the gallery owns, so this must not outlive the gallery.
    std::unordered_map<std::string_view, const Asset*> by_id;
    std::unordered_set<std::string_view> used, items;
};

bool is_valid_creator(const Creator& creator, std::string_view space) {
    return creator.id == space && text_within(creator.title, 1, 120) && (!creator.slug || is_name(*creator.slug, 0, 40));
}

bool is_valid_gallery(const Gallery& gallery, std::string_view project) {
    const auto& items = gallery.document.items;
    // Bounds come before the work on single assets. 24 videos, each with its own poster and 8
    // tracks, name 24 * 10 = 240 files, which is just the limit.
    if (!is_canonical_uuid(gallery.id) || !is_canonical_uuid(gallery.space_id) || gallery.project_id != project ||
        gallery.number < 1 || !parse_date_time(gallery.published_at) ||
        !is_valid_creator(gallery.creator, gallery.space_id) || !is_account_key(gallery.content_version) ||
        items.empty() || items.size() > 24 || gallery.assets.size() > 240)
        return false;
    Files files;
    // The order matters: items look up what add() registered, and are_all_used() means something
    // only after all items have made their claims.
    return std::ranges::all_of(gallery.assets, [&](auto& asset) { return files.add(asset); }) &&
           std::ranges::all_of(items, [&](auto& item) { return is_valid_description(item) && files.is_shown_by(item); }) &&
           files.are_all_used();
}

bool is_valid(const Document& page, std::string_view project) {
    if (page.schema_version != 1 || page.project_id != project || !catalogue::project_index_ids().contains(project) ||
        !parse_date_time(page.captured_at) || page.galleries.size() > 20 ||
        (page.next_cursor && !is_page_cursor(*page.next_cursor)))
        return false;
    // Gallery ids must differ within the page. Asset ids need to differ only within their gallery,
    // as each gallery has its own Files.
    std::unordered_set<std::string_view> ids;
    std::unordered_map<std::string_view, const Asset*> by_digest;
    return std::ranges::all_of(page.galleries, [&](const Gallery& gallery) {
        return ids.insert(gallery.id).second && is_valid_gallery(gallery, project) &&
               std::ranges::all_of(gallery.assets, [&](const Asset& asset) {
                   // For a new digest emplace stores this asset, which is then compared with
                   // itself. For a known one it returns the earlier asset, so one digest given as
                   // 500 bytes here and 600 there fails the page.
                   return same_asset_content(*by_digest.emplace(asset.sha256, &asset).first->second, asset);
               });
    });
}

}

bool is_page_cursor(std::string_view text) {
    return !text.empty() && text.size() <= 4'096 &&
           std::ranges::all_of(text, [](char c) { return is_letter(c) || is_digit(c) || c == '-' || c == '_'; });
}

bool is_valid_public_asset(const Asset& asset) {
    const Metadata& about = asset.metadata;
    if (!is_canonical_uuid(asset.id) || !is_sha256_text(asset.sha256) || asset.size_bytes < 1) return false;
    if (about.thumbnail && (asset.kind != "image" || !is_valid_thumbnail(*about.thumbnail))) return false;
    // The end may be 10,801 seconds, which leaves room for the extra second that have_captions
    // allows after the longest video.
    if (asset.kind == "captions")
        return asset.size_bytes <= mebibyte && about.mime == "text/vtt" && is_within(about.cue_count, 1u, 10'000u) &&
               is_length(about.last_cue_end, longest_video + 1);
    if (asset.kind == "image")
        return asset.size_bytes <= 32 * mebibyte && about.mime == "image/webp" && is_within(about.width, 16u, 4'096u) &&
               is_within(about.height, 16u, 4'096u);
    // An unknown kind gets this far and fails at the first comparison.
    return asset.kind == "video" && asset.size_bytes <= 128 * mebibyte && about.mime == "video/mp4" &&
           is_within(about.width, 16u, 7'680u) && is_within(about.height, 16u, 4'320u) &&
           is_length(about.duration, longest_video) && about.has_audio && about.fast_start == true &&
           (about.codec == "avc1" || about.codec == "avc3");
}

bool same_asset_content(const Asset& a, const Asset& b) {
    Metadata about = a.metadata;
    // With b's thumbnail put into the copy, the comparison below covers the metadata except for
    // thumbnails. Digests are not compared here; the caller has to have matched them.
    about.thumbnail = b.metadata.thumbnail;
    return a.kind == b.kind && a.size_bytes == b.size_bytes && about == b.metadata;
}

// This only judges the page. Leaving the saved copy alone, as the message says, is up to the
// caller.
Result<> validate_public_media_document(const Document& page, std::string_view project) {
    if (is_valid(page, project)) return {};
    return fail("The public media document is invalid; the previous saved copy was kept.");
}

std::optional<Asset> find_gallery_file(std::string_view sha256, const Asset& asset) {
    if (asset.sha256 == sha256) return asset;
    const auto& picture = asset.metadata.thumbnail;
    if (!picture || picture->sha256 != sha256) return std::nullopt;
    // The picture keeps the id of its asset, so the two can be told apart by digest but not by id.
    return Asset{asset.id, "image", picture->sha256, picture->size_bytes,
                 {.mime = picture->mime, .width = picture->width, .height = picture->height}};
}

}
