#include "support/own_profile.h"
#include "base/digest.h"
#include "base/embedded.h"
#include "json/read.h"
#include "support/zip.h"
#include <fmt/format.h>

extern "C" const Embedded made_up_community[];

namespace support {
namespace {

constexpr const char* film_id = "0c8e7a52-3f19-4b6d-a7e4-51d2c90b6f38";
constexpr std::pair<const char*, const char*> pictures[] = {
    {"4d1f9b70-62ce-4a83-9f05-e8b3a7261dc4", "gallery/calm-sea.webp"},
    {"9a60c3e8-17b4-4d2f-8e91-2f7bd05c4a63", "gallery/evening.webp"}};

std::string content_of(const char* file) { return std::string(find_embedded(made_up_community, file)->text()); }

std::string backup() {
    std::vector<ZipMember> members(1);
    json::Array images;
    for (auto& [id, file] : pictures) {
        members.push_back({fmt::format("images/{}.webp", id), content_of(file)});
        const auto& [name, content] = std::tie(members.back().name, members.back().content);
        json::Object image{{"filename", name}, {"bytes", std::uint64_t{content.size()}}, {"sha256", sha256_hex(content)}};
        images.emplace_back(std::move(image));
    }
    const json::Object manifest{{"format", "tolvu-profile-images"}, {"version", 1}, {"images", std::move(images)}};
    members[0] = {"manifest.json", json::compact(json::Value(manifest))};
    return make_zip(members);
}

}

std::optional<Reply> own_profile_answer(const Asked& asked, const std::string& account_key) {
    const auto copy = [&](std::string content, const char* type) {
        const std::string digest = sha256_hex(content);
        return Reply{200, std::move(content),
                     {{"Content-Type", type}, {"X-Tolvu-Account-Key", account_key}, {"ETag", '"' + digest + '"'}}};
    };
    if (asked.path == "/api/hub/profile-gallery")
        return Reply{200, fmt::format(R"({{"profile":"robin","images":{},"videos":[{{"id":"{}","title":"Out at sea"}}]}})",
                                      std::size(pictures), film_id),
                     {{"Content-Type", "application/json"}}};
    if (asked.path == "/api/hub/gallery-backup") return copy(backup(), "application/zip");
    if (asked.path == "/api/hub/gallery-video-copy") return copy(content_of("gallery/film.mp4"), "video/mp4");
    return std::nullopt;
}

}
