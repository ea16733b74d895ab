/*
 * Checks that a copy of a profile's pictures or of a video lands in Downloads byte for byte, or
 * not at all. A test scripts the reply of a local service with offers, asks for the copy with
 * images or video, and then looks at the folder with saved. HOME points to a temporary folder
 * meanwhile, and Downloads is looked for there. The account key is the same text in the request
 * and in the reply's header.
 */
#include "base/digest.h"
#include "json/read.h"
#include "preferences/document.h"
#include "storage/unfinished.h"
#include "support/killed.h"
#include "support/local_service.h"
#include "support/profile.h"
#include "support/zip.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

namespace {

constexpr const char* unverified = "! Tolvu could not verify the profile download. Reopen your profile and try again.";
constexpr const char* other_account = "! Reconnect the same account and reopen your profile.";
const std::string picture = "RIFF....WEBP and more", film = "....ftypisom",
                  id = "6f1b3c52-8a0d-4e57-9c21-3d5e7a90b412", key(32, 'b');

// The numbers are kept as text, so that a test can write them in a form that a number would lose,
// such as 1.0 for the version. With the picture above, bytes is 21.
struct Manifest { std::string name = "images/" + id + ".webp", bytes = std::to_string(picture.size()), version = "1"; };

// The digest is that of picture whatever m holds, so an archive with other content under the same
// name contradicts its manifest.
std::string manifest(const Manifest& m = {}) {
    return fmt::format(R"({{"format":"tolvu-profile-images","version":{},"images":[{{"filename":"{}","bytes":{},"sha256":"{}"}}]}})",
                       m.version, m.name, m.bytes, sha256_hex(picture));
}

// The members are made in this order: the service needs the folder, the client needs the service's
// endpoints, and HOME is read before the constructor's body changes it. The destructor puts the
// former value back for the tests that follow.
struct OwnProfile : Profile {
    TemporaryFolder home;
    support::LocalService service{{.folder = home.path}};
    net::Client client{service.endpoints()};
    const std::string home_before = std::getenv("HOME") ? std::getenv("HOME") : "";

    OwnProfile() {
        states.add(client);
        (void)(*store.lock())->preferences->change([](auto& document) { document.settings.offline = false; });
        ::setenv("HOME", home.path.c_str(), 1);
    }
    ~OwnProfile() { ::setenv("HOME", home_before.c_str(), 1); }

    void offers(const char* what, std::string body, std::string type, std::string etag = {}) {
        service.script(fmt::format("GET /api/hub/{}", what),
                       {200, std::move(body),
                        {{"Content-Type", std::move(type)}, {"X-Tolvu-Account-Key", key}, {"ETag", std::move(etag)}}});
    }
    // The item is the inside of a JSON object without its braces, so that the account key can be
    // put behind it.
    std::string save(std::string_view item) const {
        return (*this)("save_profile_media_copy", fmt::format(R"({{"item":{{{},"accountKey":"{}"}}}})", item, key));
    }
    std::string images() const { return save(R"("kind":"images","profile":"robin")"); }
    std::string video() const { return save(fmt::format(R"("kind":"video","id":"{}")", id)); }
    // Counts whatever lies in Downloads, under whatever name. The folder may not exist yet, and a
    // directory_iterator on it would throw.
    int saved() const {
        if (!std::filesystem::exists(home / "Downloads")) return 0;
        const std::filesystem::directory_iterator files(home / "Downloads");
        return int(std::distance(begin(files), end(files)));
    }
};

}

TEST_CASE("pictures and videos of the own profile are saved as they came") {
    OwnProfile me;
    const std::string backup = make_zip({{"manifest.json", manifest()}, {"images/" + id + ".webp", picture}});
    me.offers("gallery-backup", backup, "application/zip");
    const auto name = json::read<std::string>(me.images()).value();
    CHECK(text_in(me.home / "Downloads" / name) == backup);
    // 14 characters of prefix, 36 between and 4 of ending make 54.
    CHECK((name.starts_with("Tolvu-profile-") && name.ends_with(".zip") && name.size() == 54));

    me.offers("gallery-video-copy", film, "video/mp4", '"' + sha256_hex(film) + '"');
    CHECK(me.video().ends_with(".mp4\""));
    CHECK(me.saved() == 2);
}

// Each run has a new profile and is killed one step later, until one gets through. The loop still
// adds one after that run, so step > 5 means that at least four runs were killed.
TEST_CASE("killed at any step, a profile's copy is whole or gone after the next start") {
    int step = 1;
    for (bool was_killed = true; was_killed; ++step) {
        CAPTURE(step);
        OwnProfile me;
        me.offers("gallery-video-copy", film, "video/mp4", '"' + sha256_hex(film) + '"');
        was_killed = killed_at(step, [&] { me.video(); });
        // Loads the same folder again, as the next start would. The leftovers have to be finished
        // before Downloads is looked at.
        Store next{Rank::core, "Library busy.", app::load(me.folder.path).value()};
        storage::finish_leftovers(next);
        if (me.saved() == 0) continue;
        for (auto& file : std::filesystem::directory_iterator(me.home / "Downloads")) {
            CHECK(file.path().filename().native().starts_with("Tolvu-profile-"));
            CHECK(text_in(file.path()) == film);
        }
    }
    CHECK(step > 5);
}

TEST_CASE("whatever is wrong with a profile's copy, nothing of it is saved") {
    OwnProfile me;
    const ZipMember image{"images/" + id + ".webp", picture};
    std::string upper = image.name;
    // Index 7 is the first character behind "images/". Manifest and archive agree on the changed
    // name, so the capital letter alone is wrong.
    upper[7] = 'F';
    // By index: 0 lacks the picture, 1 has an entry too many, 3 writes the version as 1.0, 4
    // claims 5 bytes instead of 21, 6 has a picture of the right length with another digest, 7 is
    // no zip.
    const std::string archives[] = {
        make_zip({{"manifest.json", manifest()}}),
        make_zip({{"manifest.json", manifest()}, image, {"images/", ""}}),
        make_zip({{"manifest.json", manifest(), true}, image}),
        make_zip({{"manifest.json", manifest({.version = "1.0"})}, image}),
        make_zip({{"manifest.json", manifest({.bytes = "5"})}, image}),
        make_zip({{"manifest.json", manifest({.name = upper})}, {upper, picture}}),
        make_zip({{"manifest.json", manifest()}, {image.name, "RIFF....WEBP and MORE"}}),
        "no archive"};
    for (auto& archive : archives) {
        CAPTURE(&archive - archives);
        me.offers("gallery-backup", archive, "application/zip");
        CHECK(me.images() == unverified);
    }
    // An ETag without its quotes is refused although the digest fits, and so is a content type
    // with a parameter below.
    me.offers("gallery-video-copy", film, "video/mp4", sha256_hex(film));
    CHECK(me.video() == unverified);
    me.offers("gallery-video-copy", film, "video/mp4; x=1", '"' + sha256_hex(film) + '"');
    CHECK(me.video() == unverified);
    CHECK(me.save(R"("kind":"images","profile":"")") == unverified);
    me.service.script("GET /api/hub/gallery-video-copy", {429, ""});
    CHECK(me.video() == "! Please wait a minute before downloading again.");
    // The account goes while the request is under way, so it has to be compared again once the
    // reply is there. The handler takes the store's lock, which needs the waiting download not to
    // hold it.
    me.service.script("GET /api/hub/gallery-video-copy", [&](const support::Asked&) -> support::Reply {
        (*me.store.lock())->sessions->account.reset();        // signed out while it comes
        return {200, film, {{"Content-Type", "video/mp4"}, {"X-Tolvu-Account-Key", key}, {"ETag", '"' + sha256_hex(film) + '"'}}};
    });
    CHECK(me.video() == other_account);
    // This time the account is missing from the beginning, with the same answer.
    CHECK(me.video() == other_account);
    CHECK(me.saved() == 0);
}
