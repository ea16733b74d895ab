#pragma once
#include "base/result.h"
#include "images/image.h"
#include "json/table.h"
#include "support/web_server.h"
#include <filesystem>
#include <set>

// Where creators send their media: the service's own storage takes films in parts, its blob store all else. What has
// arrived stays private and survives a restart.
//
//     GET  /api/project-media/account, workspaces {spaces}, assets {assets}
//     POST /api/project-media/upload-reserve, upload-token, upload-complete
//     GET  /api/project-media/upload-parts          PUT /api/project-media/upload-part
//     GET  /api/project-media/asset?id=ID           the file; pictures as WebP, with `variant=thumbnail` small ones
//     PUT  https://BLOBS/api/blob/                  POST https://BLOBS/api/blob/mpu
namespace support {

// As pages may show it, whatever it was; no larger than the box.
std::string as_webp(const std::string& picture, images::Size box);
std::string as_webp(const images::Image& image);
// With this the blob store takes one file, for a minute.
std::string blob_token(const std::string& pathname, std::uint64_t size, const std::string& mime);

struct Space { const char *id, *title; };
inline constexpr Space own_space{"6f1b3c52-8a0d-4e57-9c21-3d5e7a90b412", "Robin's workshop"};

class ProjectMedia {
public:
    explicit ProjectMedia(std::filesystem::path folder);
    // Nothing for other requests.
    std::optional<Reply> answer(const Asked& asked, const std::string& account_key);
    Reply store_blob(const Asked& asked);

    struct Asset {
        std::string id, space_id, project_id, kind, mime, sha256, request_key;
        std::uint64_t size_bytes = 0, arrived = 0;
        std::string state = "uploading";                      // or ready
        static const json::Record table;
        std::string pathname() const;
    };

private:
    struct Known { std::vector<Asset> assets; static const json::Record table; };
    using Answer = Result<json::Value>;
    Answer reserve(const json::Value& data);
    Answer token(const json::Value& data);
    Answer complete(const json::Value& data);
    Answer parts(const Asked& asked);
    Answer take_part(const Asked& asked);
    Answer assets() const;
    Answer take_blob(const Asked& asked);
    Reply show(const Asked& asked);
    std::filesystem::path file_of(const Asset& asset) const { return folder / asset.id; }
    void write(Asset& asset, std::uint64_t offset, std::string_view bytes);
    void save();

    const std::filesystem::path folder;
    Known known;
    std::set<std::string> tokens;                             // each for one request
};

}
