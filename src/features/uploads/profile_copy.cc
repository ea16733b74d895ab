/*
 * Downloads a copy of a player's profile media, verifies it and puts it under a new name into the
 * downloads folder. The kind of item decides the address, the expected type, the size limit and
 * the check of the content. The session is read under the store's lock at the start, goes with the
 * request, and is compared again under the lock just before the file gets its final name. The
 * content is held in memory and checked in full before anything is written to disk.
 */
#include "uploads/profile_copy.h"
#include "account/session.h"
#include "archive/zip.h"
#include "base/digest.h"
#include "base/text.h"
#include "net/endpoints.h"
#include "platform/folders.h"
#include "preferences/document.h"
#include "storage/unfinished.h"
#include <algorithm>
#include <set>

namespace uploads {

constinit const json::Record ProfileImages::table = {"Item::Images", json::strict, {
    json::required("profile", &ProfileImages::profile), json::required("accountKey", &ProfileImages::account_key)}};
constinit const json::Record ProfileVideo::table = {"Item::Video", json::strict, {
    json::required("id", &ProfileVideo::id), json::required("accountKey", &ProfileVideo::account_key)}};
// The names follow the order of the alternatives in ProfileMedia: images first, then video.
constinit const json::Choice ProfileMedia::table = {"Item", "kind", "", {"images", "video"}};

namespace {

constexpr const char* unverified = "Tolvu could not verify the profile download. Reopen your profile and try again.";
constexpr const char* unsaved = "Tolvu could not save a new file in Downloads. Check permissions and free space.";
constexpr const char* other_account = "Reconnect the same account and reopen your profile.";

// ---- Whose profile it is

struct Session {
    std::string account_key;
    account::Caller caller;
    // The caller is compared along with the account key, so an equal key alone does not make two
    // sessions equal.
    bool operator==(const Session&) const = default;
};

std::optional<Session> current_session(const Core& core) {
    const auto* account = core.sessions->signed_in();
    // Being offline counts as having no session, which callers answer with the same sentence as a
    // changed account.
    if (!account || core.preferences->is_offline()) return std::nullopt;
    return Session{account->account_key, {account->token, core.sessions->identity}};
}

// ---- What the service may send

// Pictures come as they are, each with its digest in the manifest.
struct Manifest {
    struct Image { std::string filename, sha256; std::uint64_t bytes = 0; static const json::Record table; };
    std::string format;
    std::uint64_t version = 0;
    std::vector<Image> images;
    static const json::Record table;
};
// Lenient, unlike the tables for the commands' own data: this text comes from the service.
constinit const json::Record Manifest::Image::table = {"Image", json::lenient, {
    json::required("filename", &Image::filename),
    json::required("bytes", &Image::bytes),
    json::required("sha256", &Image::sha256)}};
constinit const json::Record Manifest::table = {"Manifest", json::lenient, {
    json::required("format", &Manifest::format),
    json::required("version", &Manifest::version),
    json::required("images", &Manifest::images)}};

// "images/ID.webp", with the id as it is always written.
std::optional<Uuid> id_of(std::string_view filename) {
    constexpr std::string_view folder = "images/", extension = ".webp";
    if (!filename.starts_with(folder) || !filename.ends_with(extension)) return std::nullopt;
    filename.remove_prefix(folder.size());
    // The length is capped because remove_suffix must not be asked for more than is there.
    filename.remove_suffix(std::min(extension.size(), filename.size()));
    // Only the canonical spelling is taken, so one id cannot appear under two different filenames.
    return is_canonical_uuid(filename) ? Uuid::parse(filename) : std::nullopt;
}

bool is_sound_backup(std::string_view body) {
    const auto zip = archive::Zip::open(archive::Input(body));
    // The limits stand for one manifest and 1 to 12 pictures.
    if (!zip || zip->entries().size() < 2 || zip->entries().size() > 13) return false;
    const auto text = zip->read_stored("manifest.json", 131'072);
    // A manifest that cannot be read becomes a failed result, so the next test covers it together
    // with one that cannot be parsed.
    const auto manifest = text ? json::read<Manifest>(*text) : fail("");
    if (!manifest || manifest->format != "tolvu-profile-images" || manifest->version != 1 ||
        manifest->images.size() + 1 != zip->entries().size())
        return false;
    std::set<Uuid> ids;
    return std::ranges::all_of(manifest->images, [&](const Manifest::Image& image) {
        const auto id = id_of(image.filename);
        // A repeated id fails the backup, because the same picture listed twice would make the
        // count above come out right while another entry went unchecked.
        if (!id || !ids.insert(*id).second) return false;
        const auto content = zip->read_stored(image.filename, 2'097'152);
        // A WebP file starts with "RIFF", four bytes of size and then "WEBP", 12 bytes in all. The
        // length is tested before substr, which throws when its start lies beyond the end.
        return content && content->starts_with("RIFF") && content->size() >= 12 && content->substr(8, 4) == "WEBP" &&
               content->size() == image.bytes && sha256_hex(*content) == image.sha256;
    });
}

struct Source {
    std::string question;                                     // path and query
    // Both views refer to string literals, so they stay valid however the Source is copied.
    std::string_view type, extension;
    std::uint64_t largest;
};

Source source_of(const ProfileImages& images) {
    // The limit is 25 MiB. Twelve pictures of 2 MiB each make 24 MiB, which leaves 1 MiB for the
    // manifest of at most 128 KiB and the ZIP structure.
    return {"gallery-backup?" + encode_form({{"galleryProfile", images.profile}, {"accountKey", images.account_key}}),
            "application/zip", ".zip", 26'214'400};
}
Source source_of(const ProfileVideo& video) {
    // The limit is 24 MiB, for the video alone.
    return {"gallery-video-copy?" + encode_form({{"id", video.id.text()}, {"accountKey", video.account_key}}),
            "video/mp4", ".mp4", 25'165'824};
}

bool is_sound(const ProfileImages&, const net::Answer& answer) { return is_sound_backup(answer.body); }
bool is_sound(const ProfileVideo&, const net::Answer& answer) {
    // An MP4 file has its "ftyp" mark after a four-byte box size, hence the offset 4 and the least
    // length of 8. The digest comes from the ETag header, which must be the SHA-256 of the body in
    // double quotes.
    return answer.body.size() >= 8 && answer.body.substr(4, 4) == "ftyp" &&
           answer.header("etag") == "\"" + sha256_hex(answer.body) + "\"";
}

Result<std::string> fetch(net::Client& client, const ProfileMedia& item, const Source& source, const Session& session) {
    // The profile is the only free text that goes into the query; it is limited to 1 to 100 bytes
    // before any connection is opened.
    if (const auto* images = std::get_if<ProfileImages>(&item))
        if (images->profile.empty() || images->profile.size() > 100) return fail(unverified);
    const net::Profile profile{.connect = {}, .head = {}, .read = {}, .whole = net::Seconds(90),
                               .largest_answer = source.largest};
    auto stream = client.open(profile, {.address = client.endpoints().community + "/api/hub/" + source.question,
                                        .headers = {{"X-Quellspire-Session", *session.caller.token}}});
    if (!stream) return fail("Could not download the profile file. Check your connection.");
    const net::Head& head = stream->head();
    // A request refused for its frequency gets its own sentence, as waiting helps there and
    // reopening the profile does not.
    if (head.status == 429) return fail("Please wait a minute before downloading again.");
    // The head is judged before the body is read, so an answer of the wrong type or for another
    // account is not downloaded.
    if (head.status != 200 || head.header("content-type") != source.type ||
        head.header("x-tolvu-account-key") != session.account_key)
        return fail(unverified);
    auto body = stream->rest();
    if (!body) return fail(unverified);
    net::Answer answer{head, std::move(*body)};
    if (!std::visit([&](auto& kind) { return is_sound(kind, answer); }, item)) return fail(unverified);
    // A member of a local object is not moved by a plain return; without std::move up to 25 MiB
    // would be copied.
    return std::move(answer.body);
}

// ---- Where it goes

// The file gets its name only while the same account is still signed in.
Result<> place(Store& store, const Session& session, const std::string& name, std::string_view content) {
    files::Path folder = platform::folder(platform::Folder::downloads);
    files::Failure unavailable = files::make_folders(folder);                 // a new account may have none yet
    // The folder is resolved to its real path, so the temporary file and the final name are in the
    // same directory even when links lead there.
    if (!unavailable) folder = std::filesystem::canonical(folder, unavailable);
    if (unavailable) return fail(unsaved);
    const auto temporary = storage::Scratch::reserve(store, folder, ".tmp");
    // When no temporary name could be reserved, a failure stands in for the file, and the next
    // line handles both cases without touching an empty result.
    auto made = temporary ? files::create(temporary->path, true) : std::unexpected(files::Failure());
    // The content is written and flushed before the rename, so that the final name does not appear
    // on a half-written file.
    if (!made || made->write(bytes_of(content)) || made->flush()) return fail(unsaved);
    {
        // The lock is held across the comparison and the rename. Releasing it in between would let
        // the account change after the check.
        auto core = TRY(store.lock());
        if (current_session(*core) != session) return fail(other_account);
        // An existing file of that name is not overwritten; the download fails instead.
        if (files::rename_without_replace(temporary->path, folder / name)) return fail(unsaved);
    }
    (void)files::flush_folder(folder);
    return {};
}

}

Result<std::string> save_profile_media_copy(Store& store, net::Client& client, ProfileMedia item) {
    const auto& account_key = std::visit([](auto& kind) -> auto& { return kind.account_key; }, item);
    // The lock is taken for this statement only. Holding it during the download could block the
    // store for up to 90 seconds.
    const auto session = current_session(*TRY(store.lock()));
    if (!session || session->account_key != account_key) return fail(other_account);

    static std::mutex only_one;
    // A second call does not wait for the first but is turned away at once. The mutex is static,
    // so it counts for all calls in the process.
    const std::unique_lock lock(only_one, std::try_to_lock);
    if (!lock) return fail("Another profile download is in progress.");
    const Source source = std::visit([](auto& kind) { return source_of(kind); }, item);
    const std::string content = TRY(fetch(client, item, source, *session));
    // A random id in the name keeps repeated downloads apart.
    const std::string name = "Tolvu-profile-" + Uuid::random().text() + std::string(source.extension);
    TRY(place(store, *session, name, content));
    return name;
}

}
