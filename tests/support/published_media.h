/*
 * Makes the files, records and page of a gallery, and answers requests for those files. Each
 * file's record is worked out from its content and kept beside it; the page is put together from
 * such records, and the reply uses the same digest as its ETag, so page and download agree.
 */
#pragma once
#include "base/digest.h"
#include "json/read.h"
#include "media/records.h"
#include "support/local_service.h"
#include <fmt/format.h>

// Galleries for tests, as creators publish them.
namespace support {

// The number fills the first eight digits in hex: 77 gives 0000004d-0000-4000-8000-000000000000.
// Equal numbers give equal ids, so files on one page need different numbers.
inline std::string uuid(int number) { return fmt::format("{:08x}-0000-4000-8000-000000000000", number); }

struct PublishedFile { media::Asset asset; std::string content; };

// Digest and length are taken before the content is moved out. A kind other than the three below
// keeps empty metadata.
inline PublishedFile published(int id, std::string kind, std::string content) {
    media::Asset asset = {uuid(id), kind, sha256_hex(content), content.size(), {}};
    if (kind == "image") asset.metadata = {.mime = "image/webp", .width = 640, .height = 360};
    if (kind == "video")
        asset.metadata = {.mime = "video/mp4", .width = 640, .height = 360, .duration = 12, .has_audio = true,
                          .codec = "avc1", .fast_start = true};
    if (kind == "captions") asset.metadata = {.mime = "text/vtt", .cue_count = 3, .last_cue_end = 13};
    return {std::move(asset), std::move(content)};
}

inline media::Item item_of(const media::Asset& shown) {
    return {.asset_id = shown.id, .kind = shown.kind, .caption = "The harbour at dusk", .context = "port-gameplay",
            .platform = "Linux", .build = "1.0", .language = "en", .source_url = "https://creators.example.org/harbour?a=1",
            .credit = "Robin Vale", .spoiler = false, .audience = "general", .warnings = {"flashing"}};
}

// One page with one gallery: every picture and video is shown; the first picture is the videos' poster.
inline media::Document gallery_page(std::string project, const std::vector<media::Asset>& assets, int id = 1) {
    media::Gallery gallery = {.id = uuid(id), .space_id = uuid(77), .project_id = project, .number = 1,
                              .published_at = "2026-03-01T10:00:00Z", .creator = {uuid(77), "robin", "Robin's harbour"},
                              .assets = assets, .content_version = std::string(32, 'c')};
    for (const media::Asset& asset : assets) {
        // Captions get no item of their own: they stay among the gallery's assets and are attached
        // to each video.
        if (asset.kind == "captions") continue;
        media::Item item = item_of(asset);
        if (asset.kind == "video") {
            // The poster is simply the first asset, so a page with a video needs a picture at the
            // front.
            item.category = "gameplay", item.poster_id = assets.front().id;
            for (auto& other : assets)
                if (other.kind == "captions") item.captions.push_back({other.id, "en", "English"});
        }
        gallery.document.items.push_back(std::move(item));
    }
    return {1, std::move(project), "2026-03-02T10:00:00Z", {std::move(gallery)}, {}};
}

// The service's answer for a file, whole or in part.
inline Reply media_reply(const PublishedFile& file, const Asked& asked) {
    Reply reply{.headers = {{"ETag", fmt::format("\"{}\"", file.asset.sha256)}, {"Content-Type", file.asset.metadata.mime}}};
    std::size_t first = 0, last = file.content.size() - 1;
    // Both ends count: of ten bytes, "bytes=2-5" gives status 206, "bytes 2-5/10" and a body of
    // four bytes.
    if (std::sscanf(asked.header("range").c_str(), "bytes=%zu-%zu", &first, &last) == 2) {
        reply.status = 206;
        reply.headers.emplace_back("Content-Range", fmt::format("bytes {}-{}/{}", first, last, file.content.size()));
    }
    // HEAD has no body to measure, so the length of the whole file is stated.
    if (asked.method == "HEAD") reply.headers.emplace_back("Content-Length", std::to_string(file.content.size()));
    else reply.body = file.content.substr(first, last - first + 1);
    return reply;
}

}
