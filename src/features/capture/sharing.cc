/*
 * Brings captures to the player's profile: a range of a recording or replay is encoded and
 * uploaded, while a screenshot becomes a JPEG data URL that is handed back. For a video, an
 * Uploader ties the work to one account, the encoded clip is held in state.profile_video, and
 * send_video reserves a place, sends the bytes and asks the service to confirm them. The account
 * is checked again around the slow steps, so that nothing is finished for somebody who has since
 * signed out. Both entry points try their lock without waiting and answer that they are busy.
 */
#include "capture/sharing.h"
#include "base/base64.h"
#include "base/digest.h"
#include "base/text.h"
#include "capture/clip.h"
#include "capture/library.h"
#include "capture/preview.h"
#include "capture/recorder.h"
#include "catalogue/games.h"
#include "uploads/account.h"
#include "uploads/blob_store.h"
#include <sys/mman.h>

namespace capture {

// Only the shape and the audience are checked here; lengths, ranges and the permission are left to
// is_valid.
constinit const json::Record VideoDetails::table = {"Details", json::strict, {
    json::required("id", &VideoDetails::id), json::required("start", &VideoDetails::start),
    json::required("length", &VideoDetails::length), json::required("title", &VideoDetails::title),
    json::required("description", &VideoDetails::description),
    json::required("audience", &VideoDetails::audience).one_of(audiences),
    json::required("rights", &VideoDetails::rights)}};

// An encoded clip, kept so that a failed upload can be repeated without encoding again. Title,
// description and audience are not in the key, because they do not change the bytes: after editing
// them the same clip is sent. Another id, start or length makes a new one.
struct PreparedVideo {
    struct Key {
        std::string account_key, capture_id, details_id;
        std::uint32_t start, length;
        bool operator==(const Key&) const = default;
    };
    Key key;
    files::File file;
    std::uint64_t size;
    std::string sha256;
};

namespace {

constexpr std::size_t account_key_size = 32;

// ---- Videos

bool is_random_uuid(std::string_view id) { return is_canonical_uuid(id) && id[14] == '4'; }

bool is_written(std::string_view text, std::size_t most) {
    // Blank text is refused, but the limit counts the untrimmed text: with a limit of 90, a title
    // of 88 letters and three trailing spaces has 91 and fails.
    return !trim(text).empty() && count_characters(text) <= most;
}

bool is_valid(const VideoDetails& details) {
    return details.rights && is_one_of(details.audience, audiences) &&
           is_written(details.title, 90) && is_written(details.description, 240) && details.length >= 1 &&
           details.length <= 120 && details.start <= 3'600 && is_random_uuid(details.id);
}

// For whom a video goes up. Nothing more is done for it once somebody else has signed in, or nobody is left.
struct Uploader {
    State& state;
    // owner is the SHA-256 of account_key in hex, the form in which captures name their owner; the
    // key itself goes to the service.
    std::string account_key, owner;
    std::uint64_t identity;
    std::stop_token stop;

    Result<> check() const {
        if (stop.stop_requested()) return fail("Preparing the profile video was interrupted.");
        const auto now = capture_owner(state);
        // The owner and the identity must both still match. An owner that cannot be read counts as
        // a change, too.
        if (now && *now == owner && uploads::ensure_same_account(state.store, identity)) return {};
        return fail("Your Tolvu connection changed. Reopen Captures and try again.");
    }
    Result<json::Value> ask(const json::Object& data) const {
        TRY(check());
        auto answer = uploads::for_owner(state.store, identity, [&](const std::string& session) {
            return service::send_community_request(
                state.client, account::hub,
                {.action = "profile-videos", .data = data, .session = session, .stop = stop});
        });
        // The account may have changed while the request was under way; its answer is then dropped
        // for the error, even if the service has already acted on it.
        TRY(check());
        return answer;
    }
};

Result<Uploader> current_uploader(State& state, const std::string& account_key, std::stop_token stop) {
    const auto caller = TRY(account::community_caller(state.store));
    if (!caller.token) return fail("Sign in to add a video to your profile.");
    Uploader uploader{state, account_key, sha256_hex(account_key), caller.identity, std::move(stop)};
    // Ensures that the key the caller passed belongs to whoever is signed in now, before any work
    // is done for it.
    TRY(uploader.check());
    return uploader;
}

Result<Capture> find_video(const Uploader& uploader, const std::string& id, std::uint32_t start) {
    if (leads_elsewhere(uploader.state.root)) return fail("That capture is unavailable.");
    auto capture = TRY(find_capture(uploader.state, id));
    const Asset& asset = capture.asset;
    // The start must lie inside the film: in one of 30 seconds, 29 is accepted and 30 is not.
    if (asset.owner != uploader.owner || !is_one_of(asset.kind, {"replay", "recording"}) || start >= asset.seconds)
        return fail("Choose one of your own recordings or replays.");
    return capture;
}

Result<std::shared_ptr<const PreparedVideo>> prepare_video(const Uploader& uploader, const files::Path& capture,
                                                           PreparedVideo::Key key) {
    const auto encoder = TRY(recorder_ready(uploader.state.root));
    // The check goes along into the encoder, so that a stop or a change of account can be noticed
    // there and not only afterwards.
    const auto content =
        TRY(encode_clip_range(encoder, capture, key.start, key.length, [&] { return uploader.check(); }));
    files::File file(::memfd_create("profile-video", MFD_CLOEXEC));           // in memory only
    // write answers with a failure, so a true value here means that it went wrong.
    if (!file || file.write(bytes_of(content))) return fail("The prepared video could not be read.");
    return std::make_shared<const PreparedVideo>(std::move(key), std::move(file), content.size(), sha256_hex(content));
}

// What the service's blob store wants to see; nothing when the service takes the video itself.
Result<std::optional<uploads::BlobCredentials>> credentials_in(const json::Value& reservation,
                                                               const uploads::Blob& blob) {
    // The reservation decides the way: raw storage needs no credentials, and anything else must
    // name exactly the path worked out here and bring a token that passes the check against this
    // blob.
    if (reservation.has("transport", uploads::raw_storage)) return std::nullopt;
    if (!reservation.has("uploadPath", blob.pathname)) return fail("The video upload location could not be verified.");
    const auto* token = reservation.find<std::string>("clientToken");
    if (!token) return fail("The private upload token is unavailable.");
    return TRY(uploads::check_client_token(*token, blob));
}

bool holds_video(const json::Value& answer, const std::string& id) {
    const auto* item = answer.find("item");
    return item && item->has("id", id);
}

// The service's record of the video, once it has all of it.
Result<json::Value> send_video(const Uploader& uploader, const Asset& asset, const VideoDetails& details,
                               const PreparedVideo& video) {
    const std::string& id = details.id;
    const bool is_known_game = catalogue::find_game(asset.game_id);
    // Raw storage is only proposed here; credentials_in reads from the answer whether the service
    // agreed. A game that the catalogue does not know is sent as null.
    const auto reservation = TRY(uploader.ask({{"operation", "reserve"},
                                               {"id", id},
                                               {"accountKey", uploader.account_key},
                                               {"category", asset.kind},
                                               {"audience", details.audience},
                                               {"title", details.title},
                                               {"description", details.description},
                                               {"rights", details.rights},
                                               {"size", video.size},
                                               {"sha256", video.sha256},
                                               {"transport", uploads::raw_storage},
                                               {"gameId", is_known_game ? json::Value(asset.game_id) : nullptr}}));
    // The service already has this video, for instance from an earlier try whose confirmation was
    // lost, so no bytes are sent again.
    if (holds_video(reservation, id)) return reservation;

    const uploads::Blob blob{"profile-gallery/video/" + id + ".mp4", "video/mp4", video.size};
    const auto credentials = TRY(credentials_in(reservation, blob));
    const uploads::Sending sending{.client = uploader.state.client,
                                   .may_go_on = [&] { return uploader.check(); },
                                   .stop = uploader.stop};
    const auto sent = credentials
        ? uploads::put_blob(sending, *credentials, blob, video.file)
        : uploads::for_owner(uploader.state.store, uploader.identity, [&](const std::string& session) {
              return uploads::RawStorage{sending, uploader.account_key, session}
                  .send_profile_video(id, video.file, video.size);
          });
    // It may have arrived though its answer was lost.
    auto confirmed =
        uploader.ask({{"operation", "complete"}, {"id", id}, {"accountKey", uploader.account_key}});
    // The confirmation outranks the result of sending: if the upload reports a timeout but the
    // service holds the item, this is a success. Otherwise the sending error is told first, as the
    // likelier cause, then that of the confirmation.
    if (confirmed && holds_video(*confirmed, id)) return confirmed;
    if (!sent) return std::unexpected(sent.error());
    if (!confirmed) return confirmed;
    return fail("The video could not be confirmed. Retry this upload.");
}

// ---- Screenshots

Result<std::string> profile_picture(const files::Path& file) {
    const auto image = TRY(decode_screenshot(file, {1'920, 1'920}));
    // The best quality that fits wins. The limit of 2 MiB applies before base64, which adds a
    // third: 2,097,152 bytes become 2,796,204 characters after the prefix.
    for (const int quality : {86, 74, 60}) {
        const auto content = images::encode_jpeg(image, quality);
        if (!content) return fail("Screenshot could not be prepared for your profile.");
        if (content->size() <= 2'097'152) return "data:image/jpeg;base64," + base64(*content);
    }
    return fail("This screenshot is too large for your profile.");
}

}

Result<json::Value> upload_profile_video(State& state, std::string capture_id, std::string account_key,
                                         VideoDetails details, std::stop_token stop) {
    if (!is_valid(details) || account_key.size() != account_key_size)
        return fail("Review your video range, title, description and sharing permission.");
    // Held until the upload is over, because the slot below is used all that time; a second call
    // meanwhile is refused with its own error code.
    const auto lock = state.profile_video.try_lock();
    if (!lock) return fail("A profile video is already being prepared.", "already_sending");
    const auto uploader = TRY(current_uploader(state, account_key, std::move(stop)));
    const auto capture = TRY(find_video(uploader, capture_id, details.start));

    std::shared_ptr<const PreparedVideo>& video = **lock;
    const PreparedVideo::Key key{account_key, capture_id, details.id, details.start, details.length};
    if (!video || video->key != key) {
        // The old clip is let go before the new one is encoded, so the slot does not keep two in
        // memory, and it stays empty if encoding fails.
        video.reset();
        video = TRY(prepare_video(uploader, capture.file, key));
    }
    auto answer = send_video(uploader, capture.asset, details, *video);
    // After a failure the clip stays, and a retry with the same key goes straight to sending.
    if (answer) video.reset();
    return answer;
}

Result<std::string> prepare_profile_screenshot(State& state, std::string id, std::string account_key) {
    const std::string owner = sha256_hex(account_key);
    const auto check = [&]() -> Result<> {
        // The length is tested first. When the owner cannot be read, TRY passes on that error
        // instead of the message below.
        if (account_key.size() == account_key_size && TRY(capture_owner(state)) == owner) return {};
        return fail("Your Tolvu account changed. Reopen Captures.");
    };
    TRY(check());
    const auto lock = state.index.try_lock();
    if (!lock) return fail("Captures are busy. Try again.");
    if (leads_elsewhere(state.root)) return fail("That screenshot is unavailable.");
    const auto [asset, file] = TRY(find_capture(state, id));
    if (asset.owner != owner || asset.kind != "screenshot")
        return fail("Only your own screenshots can be added to your profile.");
    auto picture = TRY(profile_picture(file));
    // Decoding and compressing take time, so the account is checked again before the picture is
    // handed out.
    TRY(check());
    return picture;
}

}
