/*
 * Drives the sharing of a recorded range and the preparation of a screenshot through the
 * launcher's own commands, and compares the text that comes back with the requests that the
 * service noted. Sharer builds the JSON arguments and sets a shell command as the encoder, which
 * leaves a mark in `words` for each run. By these marks a case can tell a new encoding from a
 * repeated transfer. Refusals come back as sentences that start with "! ", successes as JSON. The
 * cases that film call is_ready first and return early without a recorder.
 */
#include "base/base64.h"
#include "images/image.h"
#include "support/filmmaker.h"
#include "support/pictures.h"
#include "support/soon.h"
#include <doctest/doctest.h>

namespace fs = std::filesystem;

namespace {

constexpr const char *review = "! Review your video range, title, description and sharing permission.",
                     *changed = "! Your Tolvu connection changed. Reopen Captures and try again.",
                     *unconfirmed = "! The video could not be confirmed. Retry this upload.";
constexpr std::string_view asked_of_service = "POST /api/hub/profile-videos";

// What the overlay says about a video, as JSON texts by name.
using Details = std::map<std::string, std::string>;

struct Sharer : Filmmaker {
    // The base class is complete before this member is initialised, so the launcher can already be
    // asked for its status here. The key must be the one that the launcher reports, as a foreign
    // one is refused.
    const std::string account_key = [&] {
        return *json::read<json::Value>((*this)("native_auth_status"))->find<std::string>("accountKey");
    }();
    const std::string id = "6f1b3c52-8a0d-4e57-9c21-3d5e7a90b412";

    bool is_ready() {
        if (!has_recorder()) return false;
        // Each run appends one newline to `words`. The film consists of the encoder's arguments,
        // padded to at least 48 characters, so other arguments also give other bytes and another
        // digest.
        record_with(fmt::format(R"(echo >> '{}'; printf '%48s' "$9 $*" > "$file")", words.native()));
        return true;
    }
    // The details start out complete and acceptable, so a case names only what it changes. Values
    // are raw JSON texts: {"start", "11"} becomes "start":11, while a string has to bring its own
    // quotes. A name that is not in the map yet is added, which is how a case sends an unknown
    // member. An empty key means the player's own account.
    std::string words_for(const Details& changes, std::string_view capture = film, std::string key = {}) const {
        Details details{{"id", '"' + id + '"'}, {"start", "10"}, {"length", "30"}, {"title", R"("Out at sea")"},
                        {"description", R"("The wind turns.")"}, {"audience", R"("friends")"}, {"rights", "true"}};
        for (auto& [name, value] : changes) details[name] = value;
        std::string members;
        for (auto& [name, value] : details)
            members += fmt::format(R"({}"{}":{})", members.empty() ? "" : ",", name, value);
        // Doubled braces come out as single ones, so `{{{}}}}}` is an opening brace, the members,
        // and the two braces that close the details and the whole.
        return fmt::format(R"({{"captureId":"{}","accountKey":"{}","details":{{{}}}}})", capture,
                           key.empty() ? account_key : key, members);
    }
    // The last argument names the window that calls. Without it the command is refused, as a later
    // case checks.
    std::string share(const Details& changes = {}, std::string_view capture = film) {
        return (*this)("upload_profile_capture", words_for(changes, capture), "game-overlay");
    }
    std::string prepare(std::string_view capture = picture) {
        return (*this)("prepare_profile_capture",
                       fmt::format(R"({{"id":"{}","accountKey":"{}"}})", capture, account_key), "game-overlay");
    }
    // The file holds one newline for each run of the encoder and nothing else, so its size is the
    // count.
    std::size_t encoded() const { return text_in(words).size(); }             // how often
    std::string on_profile() {
        return (*this)("hub_request", R"({"action":"profile-videos","data":{}})");
    }
};

}

TEST_CASE("a range of a recording arrives on the profile, by the way that the service names") {
    Sharer player;
    if (!player.is_ready()) return;                           // a build without the samples offers no recorder
    const auto record = json::read<json::Value>(player.share()).value();
    CHECK(record.find("item")->has("id", player.id));
    CHECK(player.on_profile().contains(R"("title":"Out at sea")"));
    // The first POST reserves the place and the PUT carries the film. Digest and size are compared
    // with the body that was really sent, so the reservation has to describe the finished
    // encoding.
    const auto reserved = json::read<json::Value>(player.service.asked(asked_of_service).at(0).body).value();
    CHECK(reserved.has("category", "replay"));
    CHECK(reserved.has("gameId", nullptr));                   // the catalogue does not know it
    const auto sent = player.service.asked("PUT /api/hub/profile-videos").at(0);
    CHECK(reserved.has("sha256", sha256_hex(sent.body)));
    CHECK(reserved.whole("size") == sent.body.size());

    // What the service has is neither sent nor completed again.
    const auto before = player.service.asked(asked_of_service).size();
    CHECK(player.share().contains(player.id));
    // One more request is the reservation alone; a completion would be a second POST to the same
    // path.
    CHECK(player.service.asked(asked_of_service).size() == before + 1);

    // The film is now 5,000,000 bytes long and goes to blob storage instead of the service's own
    // address. It needs a new id, because the service already has the first one.
    player.record_with(R"(truncate -s 5000000 "$file")");
    CHECK(player.share({{"id", R"("7a1b3c52-8a0d-4e57-9c21-3d5e7a90b412")"}}).contains("7a1b3c52"));
    const auto stored = player.service.asked("PUT https://vercel.com/api/blob/").at(0);
    CHECK(stored.field("pathname") == "profile-gallery/video/7a1b3c52-8a0d-4e57-9c21-3d5e7a90b412.mp4");
    CHECK(stored.body.size() == 5'000'000);
}

TEST_CASE("what did not arrive is sent again without another encoding, for as long as its range is the same") {
    Sharer player;
    if (!player.is_ready()) return;
    const std::string put = "PUT /api/hub/profile-videos";
    constexpr const char* full =
        "! Private storage returned HTTP 507. Retry this transfer; its original reservation is kept.";
    // A fixed reply stays in force for every later PUT until it is replaced or taken away, so all
    // three attempts below meet the full storage.
    player.service.script(put, {507, "{}"});
    CHECK(player.share() == full);
    // Title and audience do not touch the film, so the count stays at 1. A start of 11 instead of
    // 10 is another range and raises it to 2.
    CHECK(player.share({{"title", R"("Another title")"}, {"audience", R"("public")"}}) == full);
    CHECK(player.encoded() == 1);
    CHECK(player.share({{"start", "11"}}) == full);
    CHECK(player.encoded() == 2);

    // The service may have it though the transfer seems to have failed.
    player.service.script(put, [&](const support::Asked& asked) {
        // The script removes itself first, so that answer() handles the request in the ordinary
        // way and keeps the video. Only then does the caller get its 502.
        player.service.unscript(put);
        (void)player.service.answer(asked);
        return support::Reply{502, "{}"};
    });
    CHECK(player.share({{"start", "11"}}).contains(player.id));
    CHECK(player.encoded() == 2);
}

TEST_CASE("an answer that does not fit ends the upload with its own sentence") {
    Sharer player;
    if (!player.is_ready()) return;
    const std::string path = "profile-gallery/video/" + player.id + ".mp4";
    struct Row { std::string answer; const char* sentence; };
    // The rows go from the outside in: a path with something before it, a transport in the wrong
    // case, the right path without a token, and a token of the wrong form. Each must end after the
    // reservation.
    for (const auto& [answer, sentence] : {
             Row{R"({"uploadPath":"x/)" + path + R"("})", "! The video upload location could not be verified."},
             Row{R"({"transport":"VPS-v1"})", "! The video upload location could not be verified."},
             Row{R"({"uploadPath":")" + path + R"("})", "! The private upload token is unavailable."},
             Row{R"({"uploadPath":")" + path + R"(","clientToken":"no"})",
                 "! The upload service returned an invalid or mismatched client token."}}) {
        CAPTURE(answer);
        const auto before = player.service.asked(asked_of_service).size();
        player.service.script(std::string(asked_of_service), {200, answer});
        CHECK(player.share() == sentence);
        CHECK(player.service.asked(asked_of_service).size() == before + 1);   // nothing is completed
    }
    // Here the transfer succeeds, but the item that the service names has another id than the one
    // that was sent.
    player.service.script(std::string(asked_of_service), {200, R"({"transport":"vps-v1","item":{"id":"other"}})"});
    player.service.script("PUT /api/hub/profile-videos", {200, R"({"uploaded":true})"});
    CHECK(player.share() == unconfirmed);
    // All five attempts had the same id and range, so one encoding served them all.
    CHECK(player.encoded() == 1);
}

TEST_CASE("a video that is not described in full, or is none of the player's, goes nowhere") {
    Sharer player;
    if (!player.is_ready()) return;
    const std::string long_title = '"' + std::string(91, 'a') + '"';
    // Each row spoils one detail and leaves the others acceptable, so the refusal can only come
    // from that one. The ids fail for their capital letters and for the version digit, 1 instead
    // of 4 at the start of the third group.
    for (const auto& [name, value] : std::vector<std::pair<std::string, std::string>>{
             {"rights", "false"}, {"audience", R"("Public")"}, {"title", R"(" \t ")"}, {"title", long_title},
             {"description", R"("")"}, {"length", "0"}, {"length", "121"}, {"start", "3601"},
             {"id", R"("6F1B3C52-8A0D-4E57-9C21-3D5E7A90B412")"},
             {"id", R"("6f1b3c52-8a0d-1e57-9c21-3d5e7a90b412")"}}) {
        CAPTURE(name);
        CHECK(player.share({{name, value}}) == review);
    }
    CHECK(player("upload_profile_capture", player.words_for({}, film, "short"), "game-overlay") == review);
    CHECK(player.share({{"more", "1"}}).starts_with("! invalid args `details`"));
    CHECK(player("upload_profile_capture", player.words_for({})) == "! Use the capture controls in your overlay.");
    // A start of 300 passes the bounds that stop 3601, and fails only when the recording is
    // chosen.
    for (const auto& answer : {player.share({}, picture), player.share({{"start", "300"}})})
        CHECK(answer == "! Choose one of your own recordings or replays.");
    // Thirty-two letters have the form of a key, unlike "short" above, so this gets as far as the
    // comparison with the account.
    const auto for_another = player.words_for({}, film, std::string(32, 'b'));
    CHECK(player("upload_profile_capture", for_another, "game-overlay") == changed);
    CHECK(player.encoded() == 0);

    // Whoever signs out takes the video along that is being made.
    player.record_with(fmt::format(R"(echo > '{}'; exec sleep 60)", player.words.native()));
    const int waiting = player.launcher->begin("upload_profile_capture", player.words_for({}), "game-overlay");
    // The mark shows that the encoder is running. Without this wait the second upload could come
    // before the first one is under way.
    REQUIRE(soon([&] { return player.encoded() == 1; }));
    CHECK(player.share() == "! A profile video is already being prepared.");
    player("native_auth_sign_out");
    CHECK(player.launcher->answer(waiting) == changed);
    CHECK(player.service.asked(asked_of_service).empty());
}

TEST_CASE("a screenshot becomes a picture that fits on a profile") {
    Sharer player;
    if (!player.has_recorder()) return;
    // Pictures shrink to fit and keep their proportions: 2,000 by 500 is scaled by 0.96 to 1,920
    // by 480. Smaller ones are not enlarged, so 640 by 360 stays.
    for (const auto& [size, shown] : {std::pair(images::Size{3'840, 2'160}, images::Size{1'920, 1'080}),
                                      std::pair(images::Size{2'000, 500}, images::Size{1'920, 480}),
                                      std::pair(images::Size{640, 360}, images::Size{640, 360})}) {
        write_text(player.picture_file, png(size.width, size.height));
        const auto address = json::read<std::string>(player.prepare()).value();
        constexpr std::string_view start = "data:image/jpeg;base64,";
        REQUIRE(address.starts_with(start));
        // The size is read from the decoded JPEG itself, after the prefix of the data address is
        // cut off.
        CHECK(images::read_header(from_base64(address.substr(start.size())).value())->size == shown);
    }
    CHECK(player.prepare(film) == "! Only your own screenshots can be added to your profile.");
    write_text(player.picture_file, "no picture");
    CHECK(player.prepare() == "! Screenshot could not be decoded.");
    CHECK(player("prepare_profile_capture", fmt::format(R"({{"id":"{}","accountKey":"short"}})", picture),
                 "game-overlay") == "! Your Tolvu account changed. Reopen Captures.");
}
