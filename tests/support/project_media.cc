/*
 * Takes an upload from its reservation to the finished file. reserve records an asset, its bytes
 * come in through take_part or, with a token, through take_blob, and complete compares the digest
 * and marks it ready, after which show hands it out. Both ways in write to the same file, named by
 * the asset's id. The records are saved to assets.json after each change, while the tokens live in
 * memory only.
 */
#include "support/project_media.h"
#include "base/base64.h"
#include "base/clock.h"
#include "base/digest.h"
#include "base/text.h"
#include "base/uuid.h"
#include "files/files.h"
#include "images/image.h"
#include "json/read.h"
#include "support/folder.h"
#include "support/replies.h"
#include <algorithm>
#include <fmt/format.h>
#include <fstream>
#include <webp/encode.h>

namespace support {

// All fields are required on reading, so a new field here makes an assets.json from before it
// unreadable, and the constructor then begins with no assets.
constinit const json::Record ProjectMedia::Asset::table = {"Asset", json::strict, {
    json::required("id", &Asset::id), json::required("spaceId", &Asset::space_id),
    json::required("projectId", &Asset::project_id), json::required("kind", &Asset::kind),
    json::required("mime", &Asset::mime), json::required("sha256", &Asset::sha256),
    json::required("requestKey", &Asset::request_key), json::required("sizeBytes", &Asset::size_bytes),
    json::required("arrived", &Asset::arrived), json::required("state", &Asset::state)}};

constinit const json::Record ProjectMedia::Known::table = {
    "Known", json::strict, {json::required("assets", &Known::assets)}};

namespace {

// 5 MiB. Both upload paths compute a part's place in the file from this, so each part but the last
// must have exactly this size.
constexpr std::uint64_t part_size = 5'242'880;
constexpr std::string_view token_prefix = "vercel_blob_client_", multipart_id = "local-multipart";

// complete accepts pictures by the same limits that as_webp later decodes them with, so a picture
// that became ready does not fail there for its size.
constexpr images::Limits largest_picture{.longest_side = 16'384, .decoded_bytes = 268'435'456};

constexpr Space spaces[] = {own_space, {"b27d9e14-51c8-4f3a-8d06-92ac4be7f530", "Paper harbour"}};

std::unexpected<Error> unknown() { return fail("There is no such media.", "not_found"); }

// Rounds up: 5'242'880 bytes are one part, 5'242'881 are two, and 0 bytes are none.
std::uint64_t parts_of(std::uint64_t size) { return (size + part_size - 1) / part_size; }

}

// Only ever shrinks: a picture within the box keeps its size. One that cannot be decoded throws at
// value(), so callers check it first, as complete does.
std::string as_webp(const std::string& picture, images::Size box) {
    const auto image = images::decode(picture, largest_picture).value();
    const bool fits = image.size.width <= box.width && image.size.height <= box.height;
    return as_webp(images::scaled(image, fits ? image.size : images::fitted(image.size, box)));
}

std::string as_webp(const images::Image& shown) {
    std::uint8_t* bytes = nullptr;
    const auto size = WebPEncodeRGBA(shown.pixels.data(), int(shown.size.width), int(shown.size.height),
                                     int(shown.size.width) * 4, 85, &bytes);
    // libwebp allocates the buffer, so WebPFree must release it; that happens after the returned
    // string has copied the bytes.
    const std::unique_ptr<std::uint8_t, void (*)(void*)> held(bytes, WebPFree);
    return {reinterpret_cast<const char*>(bytes), size};
}

std::string blob_token(const std::string& pathname, std::uint64_t size, const std::string& mime) {
    const json::Object rights{{"pathname", pathname},
                              {"maximumSizeInBytes", size},
                              {"allowedContentTypes", json::Array{mime}},
                              {"addRandomSuffix", false},
                              {"allowOverwrite", false},
                              {"validUntil", now_unix_ms() + 60'000}};
    // Random rather than computed from the rights, so two tokens for the same file differ.
    // take_blob recognises a token by its whole text and does not work the signature out again.
    const std::string signature = random_hex_token();
    return fmt::format("{}localstore_{}", token_prefix,
                       base64(signature + "." + base64(json::compact(json::Value(rights)))));
}

// Serves as the key by which token and take_blob find an asset again; the file on disk is named by
// the id alone.
std::string ProjectMedia::Asset::pathname() const {
    return fmt::format("project-media/raw/{}/{}.upload", space_id, id);
}

ProjectMedia::ProjectMedia(std::filesystem::path given) : folder(std::move(given)) {
    // A file that is missing or does not parse leaves known empty instead of failing.
    if (auto kept = json::read<Known>(text_in(folder / "assets.json"))) known = std::move(*kept);
}

// Also makes the folder. reserve calls this before any bytes can arrive, and write relies on it,
// since opening a file does not create its folder.
void ProjectMedia::save() {
    std::filesystem::create_directories(folder);
    files::replace(folder / "assets.json", json::indented(known), folder / "assets.json.tmp");
}

void ProjectMedia::write(Asset& asset, std::uint64_t offset, std::string_view bytes) {
    // Opening with in and out keeps the existing content but fails without a file, and out alone
    // would empty it. Appending nothing first creates the file and leaves earlier parts untouched.
    // A part sent twice lands on the same bytes.
    std::ofstream(file_of(asset), std::ios::app);             // makes it when there is none
    std::fstream(file_of(asset), std::ios::in | std::ios::out | std::ios::binary)
        .seekp(std::streamoff(offset))
        .write(bytes.data(), std::streamsize(bytes.size()));
}

std::optional<Reply> ProjectMedia::answer(const Asked& asked, const std::string& account_key) {
    // The leading slash gives an empty first piece, so "/api/project-media/assets" splits into
    // four: "", "api", "project-media" and "assets".
    const auto parts = split(asked.path, '/');                // "/api/AREA/ACTION"
    if (parts.size() != 4 || parts[2] != "project-media") return std::nullopt;
    const std::string_view action = parts[3];
    if (action == "account")
        return json_reply(json::Object{{"accountKey", account_key}, {"connected", true},
                                       {"needsCommunityGrant", false}, {"profile", json::Object{{"status", "active"}}}});
    if (action == "workspaces") {
        json::Array all;
        for (auto& [id, title] : spaces) all.push_back(json::Object{{"id", id}, {"title", title}});
        return json_reply(json::Object{{"spaces", std::move(all)}});
    }
    if (action == "assets") return reply_to(assets());
    if (action == "asset") return show(asked);
    const bool is_raw = action == "upload-parts" || action == "upload-part";
    const auto data = json::read<json::Value>(asked.body).value_or(nullptr);
    // Raw uploads have file bytes or nothing as their body, so they name the account in a header;
    // the others name it in their JSON. A token request is let through without it. The actions
    // answered above do not reach this check.
    if ((is_raw ? asked.header("x-tolvu-media-account") : given(data, "accountKey")) != account_key &&
        action != "upload-token")
        return reply_to(fail("The connected account changed.", "account_changed"));
    // The local parts hides the method of that name, hence this->.
    if (action == "upload-parts") return reply_to(this->parts(asked));
    if (action == "upload-part") return reply_to(take_part(asked));
    if (action == "upload-reserve") return reply_to(reserve(data));
    if (action == "upload-token") return reply_to(token(data));
    if (action == "upload-complete") return reply_to(complete(data));
    return std::nullopt;
}

ProjectMedia::Answer ProjectMedia::assets() const {
    json::Array all;
    for (std::size_t i = 0; i < known.assets.size(); ++i) {
        const Asset& one = known.assets[i];
        const char* name = one.kind == "video" ? "Film" : one.kind == "image" ? "Picture" : "Captions";
        // The number is the position among all assets, not within a kind: a picture followed by a
        // video gives "Picture 1" and "Film 2".
        json::Object shown{{"id", one.id}, {"spaceId", one.space_id}, {"projectId", one.project_id},
                           {"kind", one.kind}, {"name", fmt::format("{} {}", name, i + 1)}, {"state", one.state}};
        all.emplace_back(std::move(shown));
    }
    return json::Object{{"assets", std::move(all)}};
}

ProjectMedia::Answer ProjectMedia::reserve(const json::Value& data) {
    // A repeated request key finds the asset made the first time, so a client that tries again
    // gets the same id and path and no second record.
    Asset* asset = find(known.assets, &Asset::request_key, given(data, "requestKey"));
    const json::Value* size = data.find("sizeBytes");
    const auto size_bytes = size ? size->whole() : std::nullopt;
    if (!size_bytes) return fail("Invalid upload.", "invalid_request");
    if (!asset) {
        // Growing the vector can move the assets, so pointers taken before this are void; asset is
        // set from the new element.
        asset = &known.assets.emplace_back(Asset{
            .id = Uuid::random().text(), .space_id = given(data, "spaceId"), .project_id = given(data, "projectId"),
            .kind = given(data, "kind"), .mime = given(data, "mime"), .sha256 = given(data, "sha256"),
            .request_key = given(data, "requestKey"), .size_bytes = *size_bytes});
        save();
    }
    json::Object answer{{"assetId", asset->id}, {"uploadPath", asset->pathname()}, {"spaceId", asset->space_id},
                        {"projectId", asset->project_id}, {"kind", asset->kind}, {"mime", asset->mime},
                        {"sizeBytes", asset->size_bytes}};
    // Only films carry this mark, which tells the client to send parts to the service's own
    // storage.
    if (asset->kind == "video") answer["rawStorage"] = "vps";
    return answer;
}

ProjectMedia::Answer ProjectMedia::complete(const json::Value& data) {
    Asset* asset = find(known.assets, &Asset::id, given(data, "assetId"));
    if (!asset) return unknown();
    // An asset that is ready already skips the digest, so completing twice succeeds. Otherwise the
    // whole file must match the digest given at the reservation, whichever way it came. The state
    // changes only after both checks, so a refused upload can be sent again.
    if (asset->state != "ready" && sha256_hex(text_in(file_of(*asset))) != asset->sha256)
        return fail("The file has not arrived yet.", "upload_missing");
    if (asset->kind == "image" && !images::decode(text_in(file_of(*asset)), largest_picture))
        return fail("This picture is damaged.", "invalid_media");
    asset->state = "ready";
    save();
    return json::Object{{"state", asset->state}, {"assetId", asset->id}, {"spaceId", asset->space_id}};
}

// --- The service's own storage

ProjectMedia::Answer ProjectMedia::parts(const Asked& asked) {
    const Asset* asset = find(known.assets, &Asset::id, asked.field("assetId"));
    if (!asset) return unknown();
    // confirmedParts is where a client resumes: with 2 confirmed, it goes on with part 3.
    return json::Object{{"partCount", parts_of(asset->size_bytes)}, {"partBytes", part_size},
                        {"confirmedParts", parts_of(asset->arrived)}};
}

ProjectMedia::Answer ProjectMedia::take_part(const Asked& asked) {
    Asset* asset = find(known.assets, &Asset::id, asked.field("assetId"));
    // Parts count from 1. Text that is no number becomes 0 and is turned away with the unknown
    // assets.
    const std::uint64_t number = std::strtoull(asked.field("part").c_str(), nullptr, 10);
    if (!asset || number == 0) return unknown();
    // Parts come in order, without gaps: after two confirmed parts, 3 is taken and 4 refused,
    // while 1 and 2 may come again.
    if (sha256_hex(asked.body) != asked.header("x-tolvu-part-sha256") || number > parts_of(asset->arrived) + 1)
        return fail("This part cannot be taken.", "part_refused");
    write(*asset, (number - 1) * part_size, asked.body);
    // The maximum keeps a repeated part from lowering the count. For a file of 12 MiB, part 3
    // brings arrived to 12'582'912; part 1 sent again would give 5'242'880.
    asset->arrived = std::max(asset->arrived, (number - 1) * part_size + asked.body.size());
    save();
    return json::Object{{"part", number}, {"confirmedParts", parts_of(asset->arrived)}};
}

// --- The blob store

ProjectMedia::Answer ProjectMedia::token(const json::Value& data) {
    const auto* payload = data.find("payload");
    const Asset* asset = payload ? find(known.assets, &Asset::pathname, given(*payload, "pathname")) : nullptr;
    if (!asset) return unknown();
    const std::string made = blob_token(asset->pathname(), asset->size_bytes, asset->mime);
    // Remembered until take_blob spends it; after a restart the client has to ask for a new one.
    tokens.insert(made);
    return json::Object{{"clientToken", made}};
}

ProjectMedia::Answer ProjectMedia::take_blob(const Asked& asked) {
    const auto pathname = asked.field("pathname");
    Asset* asset = find(known.assets, &Asset::pathname, pathname);
    const auto bearer = asked.header("authorization");
    // The token is erased last, so a request for an unknown path does not use it up. A valid one
    // is spent here even if the request fails further down, and each step of a multipart upload
    // needs its own.
    if (!asset || !bearer.starts_with("Bearer ") || !tokens.erase(bearer.substr(7)))
        return fail("This token is not valid.", "forbidden");
    const json::Object stored{{"pathname", pathname}};
    if (asked.path == "/api/blob/") {
        write(*asset, 0, asked.body);
        return stored;
    }
    const auto action = asked.header("x-mpu-action");
    // Answered before the upload id is compared, because the client learns the id from this reply.
    if (action == "create") return json::Object{{"uploadId", std::string(multipart_id)}, {"key", pathname}};
    if (asked.header("x-mpu-upload-id") != multipart_id || asked.header("x-mpu-key") != encode_component(pathname))
        return unknown();
    // Nothing is left to join, since each part was written straight to its place in the file.
    if (action == "complete") return stored;
    const auto number = std::strtoull(asked.header("x-mpu-part-number").c_str(), nullptr, 10);
    // arrived stays as it is on this path; only the digest in complete tells whether everything
    // came.
    write(*asset, (number - 1) * part_size, asked.body);
    return json::Object{{"etag", '"' + sha256_hex(asked.body) + '"'}};
}

Reply ProjectMedia::store_blob(const Asked& asked) { return reply_to(take_blob(asked)); }

// --- What its owner sees

Reply ProjectMedia::show(const Asked& asked) {
    const Asset* asset = find(known.assets, &Asset::id, asked.field("id"));
    // An unfinished upload gets the same answer as an unknown id.
    if (!asset || asset->state != "ready") return reply_to(unknown());
    std::string content = text_in(file_of(*asset));
    const bool is_picture = asset->kind == "image", is_small = asked.field("variant") == "thumbnail";
    // Pictures are encoded anew for each request, within 320x180 or 1920x1080; films and captions
    // go out as they were stored.
    if (is_picture) content = as_webp(content, is_small ? images::Size{320, 180} : images::Size{1'920, 1'080});
    return private_reply(asked, std::move(content), is_picture ? "image/webp" : asset->mime);
}

}
