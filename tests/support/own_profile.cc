/*
 * Plays the part of the web service that keeps a player's pictures and films. Requests are routed
 * by path and method; changes work on two lists in memory, which are written to profile.json after
 * each POST that succeeds. Contents lie beside it in files named by item id, except those of the
 * first items, which are embedded in the program. A film takes three steps: it is reserved, its
 * content is sent here or to the blob store, and "complete" compares the hash before the film is
 * listed. Upload tokens are held in memory only.
 */
#include "support/own_profile.h"
#include "base/base64.h"
#include "base/clock.h"
#include "base/digest.h"
#include "base/embedded.h"
#include "files/files.h"
#include "json/read.h"
#include "support/folder.h"
#include "support/project_media.h"
#include "support/replies.h"
#include "support/zip.h"
#include <algorithm>
#include <fmt/format.h>

extern "C" const Embedded made_up_community[];

namespace support {

constinit const json::Record OwnProfile::Item::table = {"Item", json::strict, {
    json::required("id", &Item::id), json::required("title", &Item::title), json::required("about", &Item::about),
    json::required("audience", &Item::audience), json::defaulted("projectId", &Item::project_id),
    json::required("at", &Item::at), json::required("sha256", &Item::sha256),
    json::required("hasArrived", &Item::has_arrived)}};

constinit const json::Record OwnProfile::Known::table = {"Known", json::strict, {
    json::required("pictures", &Known::pictures), json::required("films", &Known::films)}};

namespace {

// The limits are inclusive: a twelfth picture still fits, and a film of exactly 4'194'304 bytes,
// which is 4 MiB, is still taken here.
constexpr std::size_t most_pictures = 12, largest_taken_here = 4'194'304;

// What is there from the beginning, with its file.
struct First { const char *id, *title, *file; };
// The ending of the file decides whether an entry becomes a picture or a film, and the id is what
// content_of recognises it by.
constexpr First beginning[] = {
    {"4d1f9b70-62ce-4a83-9f05-e8b3a7261dc4", "Calm sea", "gallery/calm-sea.webp"},
    {"9a60c3e8-17b4-4d2f-8e91-2f7bd05c4a63", "Evening", "gallery/evening.webp"},
    {"0c8e7a52-3f19-4b6d-a7e4-51d2c90b6f38", "Out at sea", "gallery/film.mp4"}};

std::vector<OwnProfile::Item> first_items(std::string_view extension) {
    std::vector<OwnProfile::Item> items;
    // The items are dated one day back, 86'400'000 ms, so that whatever the player adds is newer.
    // They count as arrived by the default of Item.
    for (auto& [id, title, file] : beginning)
        if (std::string_view(file).ends_with(extension))
            items.push_back({.id = id, .title = title, .at = now_unix_ms() - 86'400'000});
    return items;
}

// Used both when a path is handed out and when an upload is matched to its film, so the two must
// go on sharing it.
std::string blob_path(std::string_view id) { return fmt::format("profile-gallery/video/{}.mp4", id); }

// The time is that of this computer, not one from the request. The item counts as arrived by
// default, which reserve has to undo for films.
OwnProfile::Item item_in(const json::Value& data) {
    OwnProfile::Item item{.id = given(data, "id"), .title = given(data, "title"), .about = given(data, "description"),
                          .audience = given(data, "audience"), .at = now_unix_ms(), .sha256 = given(data, "sha256")};
    if (const auto* game = data.find<std::string>("gameId")) item.project_id = *game;
    return item;
}

json::Value answer_with(const OwnProfile::Item& item) { return json::Object{{"item", json::free(item)}}; }

std::unexpected<Error> unknown() { return fail("This is not on your profile.", "not_found"); }

Result<json::Value> remove(std::vector<OwnProfile::Item>& all, const std::string& id) {
    if (!std::erase_if(all, [&](auto& one) { return one.id == id; })) return unknown();
    return json::Object{{"item", nullptr}};
}

// Leaves out films that are reserved but not completed yet.
json::Array shown(const std::vector<OwnProfile::Item>& all) {
    json::Array found;
    for (auto& one : all) if (one.has_arrived) found.push_back(json::free(one));
    return found;
}

}

OwnProfile::OwnProfile(std::filesystem::path given)
    : folder(std::move(given)), known{first_items(".webp"), first_items(".mp4")} {
    // A profile that can be read replaces both lists as a whole, so a first item that was removed
    // does not come back after a restart. Otherwise the first items stay.
    if (auto kept = json::read<Known>(text_in(folder / "profile.json"))) known = std::move(*kept);
}

void OwnProfile::save() const {
    files::replace(folder / "profile.json", json::indented(known), folder / "profile.json.tmp");
}

void OwnProfile::keep(const Item& item, std::string_view content) const {
    std::filesystem::create_directories(folder);
    write_text(folder / item.id, content);
}

std::string OwnProfile::content_of(const Item& item) const {
    // The first items have no file in the folder, so their ids are looked for before it is read.
    // Each file named in `beginning` has to be among the embedded ones.
    const auto first = std::ranges::find(beginning, item.id, &First::id);
    if (first == std::end(beginning)) return text_in(folder / item.id);
    return std::string(find_embedded(made_up_community, first->file)->text());
}

std::string OwnProfile::backup() const {
    // The first place is held for the manifest, which can only be written once all pictures are
    // hashed, yet comes first in the archive.
    std::vector<ZipMember> members(1);
    json::Array images;
    for (auto& item : known.pictures) {
        members.push_back({fmt::format("images/{}.webp", item.id), content_of(item)});
        // These names refer to the strings inside the last member. They hold until the next
        // push_back, which may move the members, so the manifest entry is made within the same
        // round.
        const auto& [name, content] = std::tie(members.back().name, members.back().content);
        json::Object image{
            {"filename", name}, {"bytes", std::uint64_t{content.size()}}, {"sha256", sha256_hex(content)}};
        images.emplace_back(std::move(image));
    }
    const json::Object manifest{{"format", "tolvu-profile-images"}, {"version", 1}, {"images", std::move(images)}};
    members[0] = {"manifest.json", json::compact(json::Value(manifest))};
    return make_zip(members);
}

OwnProfile::Answer OwnProfile::change_pictures(const json::Value& data) {
    const std::string id = given(data, "id"), image = given(data, "image");
    if (given(data, "operation") == "remove") return remove(known.pictures, id);
    // Comes before the limit, so that repeating an "add" whose answer was lost returns the stored
    // picture, even when the gallery is full by then.
    if (const Item* there = find(known.pictures, &Item::id, id)) return answer_with(*there);
    if (known.pictures.size() == most_pictures)
        return fail("Your profile shows up to 12 pictures. Remove one first.", "gallery_full");
    // Takes what follows the comma of a data address: "data:image/png;base64,AAAA" leaves "AAAA".
    // Without a comma, find gives npos, and adding 1 wraps round to 0, so the whole text is read.
    const auto picture = from_base64(std::string_view(image).substr(image.find(',') + 1));
    if (!picture || !images::recognise(*picture)) return fail("This is no picture.", "image_invalid");
    const Item& item = *known.pictures.insert(known.pictures.begin(), item_in(data));
    // Stored as WebP whatever came in, since pictures are later served as image/webp and named
    // .webp in the backup.
    keep(item, as_webp(*picture, {1'920, 1'920}));
    return answer_with(item);
}

OwnProfile::Answer OwnProfile::reserve(const json::Value& data) {
    const Item item = item_in(data);
    const Item* there = find(known.films, &Item::id, item.id);
    if (there && there->has_arrived) return answer_with(*there);
    // A reservation that was not completed gives way to the new one, with its new title and hash.
    // `there` points into this list and must not be used from here on.
    std::erase_if(known.films, [&](auto& one) { return one.id == item.id; });
    known.films.insert(known.films.begin(), item)->has_arrived = false;
    // Without a size the film counts as small and is sent here. 4'194'304 bytes still go this way,
    // 4'194'305 go to the blob store.
    const std::uint64_t size = data.whole("size").value_or(0);
    if (size <= largest_taken_here) return json::Object{{"transport", "vps-v1"}};
    const std::string path = blob_path(item.id);
    // A new reservation overwrites the token of an earlier one for the same path, which is then
    // refused.
    const std::string& token = tokens[path] = blob_token(path, size, "video/mp4");
    return json::Object{{"transport", "blob"}, {"uploadPath", path}, {"clientToken", token}};
}

OwnProfile::Answer OwnProfile::change_films(const json::Value& data) {
    const std::string id = given(data, "id"), operation = given(data, "operation");
    if (operation == "reserve") return reserve(data);
    if (operation == "remove") return remove(known.films, id);
    Item* item = find(known.films, &Item::id, id);
    if (operation != "complete" || !item) return unknown();
    // Compares what was stored with the hash given at the reservation. A film that has arrived
    // skips this, so "complete" may be repeated.
    if (!item->has_arrived && sha256_hex(content_of(*item)) != item->sha256)
        return fail("The video has not arrived yet.", "upload_missing");
    item->has_arrived = true;
    return answer_with(*item);
}

std::optional<Reply> OwnProfile::store_blob(const Asked& asked) {
    const std::string path = asked.field("pathname");
    const Item* item = find(known.films, [](auto& one) { return blob_path(one.id); }, path);
    if (!item) return std::nullopt;
    // Takes the token out of the map whatever the header says: it serves for one attempt, and
    // another upload needs a new reservation.
    const auto token = tokens.extract(path);
    if (token.empty() || asked.header("authorization") != "Bearer " + token.mapped())
        return reply_to(fail("This token is not valid.", "forbidden"));
    // Only stores the content. The film stays hidden until "complete" has compared its hash.
    keep(*item, asked.body);
    return reply_to(json::Object{{"pathname", path}});
}

std::optional<Reply> OwnProfile::answer(const Asked& asked, const std::string& account_key) {
    constexpr std::string_view area = "/api/hub/";
    if (!asked.path.starts_with(area)) return std::nullopt;
    const auto action = std::string_view(asked.path).substr(area.size());
    const bool is_about_pictures = action == "profile-gallery", is_about_films = action == "profile-videos";
    if (asked.method == "POST" && (is_about_pictures || is_about_films)) {
        // A body that cannot be read goes on as null, to the same account check as others.
        const auto data = json::read<json::Value>(asked.body).value_or(nullptr);
        if (given(data, "accountKey") != account_key)
            return reply_to(fail("The connected account changed.", "account_changed"));
        const auto answer = is_about_films ? change_films(data) : change_pictures(data);
        // A refused change leaves the file as it was. Reservations are saved too, but their tokens
        // are not.
        if (answer) save();
        return reply_to(answer);
    }
    if (is_about_pictures) return reply_to(json::Object{{"profile", "robin"}, {"images", shown(known.pictures)}});
    if (is_about_films && asked.method == "GET") return reply_to(json::Object{{"items", shown(known.films)}});

    // Names the account in the answer, so that the receiver can tell whose content it got.
    const auto owned = [&](Reply reply) {
        reply.headers.emplace_back("X-Tolvu-Account-Key", account_key);
        return reply;
    };
    if (action == "gallery-backup") return owned(private_reply(asked, backup(), "application/zip"));
    const std::string id = asked.field("id");
    const Item *picture = find(known.pictures, &Item::id, id), *film = find(known.films, &Item::id, id);
    if (action == "gallery-image" && picture) {
        const bool is_small = asked.field("variant") == "thumbnail";
        const std::string content = content_of(*picture);
        return private_reply(asked, is_small ? as_webp(content, {320, 180}) : content, "image/webp");
    }
    // GET and POST for films have been answered above, so this is the upload of a small one. With
    // another account's key it is not stored and ends as an unanswered request.
    if (is_about_films && film && asked.header("x-tolvu-media-account") == account_key) {
        keep(*film, asked.body);
        return reply_to(json::Object{{"uploaded", true}});
    }
    if (film && (action == "gallery-video" || action == "gallery-video-copy"))
        return owned(private_reply(asked, content_of(*film), "video/mp4"));
    return std::nullopt;
}

}
