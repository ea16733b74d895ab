#pragma once
#include "base/result.h"
#include "json/table.h"
#include "support/web_server.h"
#include <filesystem>

// What the player has put on the own profile: pictures and films. It stays there after a restart.
//
//     GET  /api/hub/profile-gallery                 {profile, images: [item]}
//     POST /api/hub/profile-gallery                 "add" {id, title, audience, image}, "remove" {id}: {item}
//     GET  /api/hub/gallery-image?id=ID             as WebP, with `variant=thumbnail` a small one
//     GET  /api/hub/gallery-backup                  the pictures, with a manifest, in a ZIP file
//     GET  /api/hub/profile-videos                  {items: [item]}
//     POST /api/hub/profile-videos                  "reserve", "complete", "remove" {id}: {item}; or how to send it
//     PUT  /api/hub/profile-videos?id=ID            a small one; large ones go to the blob store
//     GET  /api/hub/gallery-video?id=ID, gallery-video-copy?id=ID
namespace support {

class OwnProfile {
public:
    struct Item {
        std::string id, title, about, audience = "public";
        std::optional<std::string> project_id;
        std::uint64_t at = 0;
        std::string sha256;
        bool has_arrived = true;
        static const json::Record table;
    };

    explicit OwnProfile(std::filesystem::path folder);
    // Nothing for other requests.
    std::optional<Reply> answer(const Asked& asked, const std::string& account_key);
    std::optional<Reply> store_blob(const Asked& asked);
    const std::vector<Item>& films() const { return known.films; }
    std::string content_of(const Item& item) const;

private:
    struct Known { std::vector<Item> pictures, films; static const json::Record table; };
    using Answer = Result<json::Value>;
    Answer change_pictures(const json::Value& data);
    Answer change_films(const json::Value& data);
    Answer reserve(const json::Value& data);
    std::string backup() const;
    void keep(const Item& item, std::string_view content) const;
    void save() const;

    const std::filesystem::path folder;
    Known known;
    std::map<std::string, std::string> tokens;                // of the blob store, by path
};

}
