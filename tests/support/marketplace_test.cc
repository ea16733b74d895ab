/*
 * Tries the local marketplace from the outside: each case sends actions as an editor or a player
 * would and looks at the answers. Shop holds a folder of its own, a package store and a
 * marketplace over both, and its helpers build on each other, from ask() through change() to
 * save() and submit(). A refusal comes back as its code, so it can be compared like any other
 * answer.
 */
#include "support/marketplace.h"
#include "base/digest.h"
#include "catalogue/games.h"
#include "json/read.h"
#include "support/folder.h"
#include "support/player.h"
#include "support/program.h"
#include "support/project_media.h"
#include "support/zip.h"
#include <doctest/doctest.h>

using json::Array, json::Object, json::Value;

namespace {

const std::string robin(32, 'a');

struct Shop {
    // The order of the members matters: the packages need the folder, and the marketplace keeps a
    // reference to the packages.
    const std::filesystem::path offered = Player::sample_releases();
    TemporaryFolder folder;
    const support::PackageStore packages{folder / "packages", offered / "packages.tolvu.example", "https://store.test"};
    std::optional<support::Marketplace> marketplace;
    int keys = 0;

    Shop() { start(); }
    void start() {
        // emplace() drops the marketplace that was there, with all it had in memory. The folder
        // stays, so a second start() shows what was really written down.
        marketplace.emplace(folder / "marketplace", offered / "community.tolvu.example/marketplace.json", packages);
    }
    // Refusals answer their code.
    Value ask(std::string_view action, const Value& data = Object()) {
        const auto answer = marketplace->answer(action, data, robin);
        return answer ? *answer : Value(answer.error().code);
    }
    Value change(std::string_view action, Object data) {
        // insert() leaves a requestKey that the test gave, which is how a case repeats a change.
        // The counter goes up all the same.
        data.insert({{"accountKey", robin}, {"requestKey", std::to_string(++keys)}});
        return ask(action, data);
    }
    Value save(std::string title, Object more = {}) {
        more.insert({{"spaceId", support::own_space.id}, {"spaceRevision", 1}, {"evidence", Object()},
                     {"document", Object{{"title", std::move(title)}}}});
        return change("listing-save", std::move(more));
    }
    // A package's way until it is submitted.
    Value submit(const Value& listing, const std::string& version, const std::string& package) {
        // Reserves the build, submits it too early, sends the package and submits it again. The
        // result is the build's id, or the code of the refusal, so a case can check either one.
        const Value build = change("build-reserve", {{"listingId", listing}, {"version", version},
                                                     {"archiveBytes", std::uint64_t{package.size()}},
                                                     {"archiveSha256", sha256_hex(package)}});
        const Value id = *build.find("buildId");
        CHECK(change("build-submit", {{"buildId", id}}) == Value("upload_missing"));
        const Value link =
            ask("build-upload-token", Object{{"accountKey", robin}, {"listingId", listing}, {"buildId", id}});
        CHECK(send("PUT", *link.find<std::string>("uploadUrl"), package).status == 200);
        const Value submitted = change("build-submit", {{"buildId", id}});
        return submitted.has("state", "build-submitted") ? id : submitted;
    }
    support::Reply send(std::string method, const std::string& link, std::string body = {}) const {
        const auto address = Address::parse(link).value();
        // Goes straight to the store without a network. The link must have a query, as it is used
        // here without a check.
        return packages.answer({.method = std::move(method), .path = address.path, .query = *address.query,
                                .body = std::move(body)});
    }
};

}

TEST_CASE("what a creator sends to the local marketplace can be tried as a preview, also after its next start") {
    Shop shop;
    const Value listing = *shop.save("Kites").find("listingId");
    // The machine type is written with its low byte first: 64 86 is 0x8664 for x64, and 4c 01 is
    // 0x14c for x86.
    const std::string program = windows_program("\x64\x86"), other = windows_program("\x4c\x01");
    const std::string package =
        make_zip({{"data/", ""}, {"data/a.exe", other}, {"Kites.exe", program}, {"sky", "blue"}});
    const Value build = shop.submit(listing, "0.1", package);
    const Value published = shop.change("preview-publish", {{"buildId", build}});
    const Value which = Object{{"accountKey", robin}, {"publicationId", *published.find("publicationId")}};

    // From here on, the answers come from the file that the marketplace before this one wrote.
    shop.start();
    const Value library = shop.ask("preview-library");
    const Value target = Object{{"accountKey", robin}, {"listingId", listing}, {"architecture", "x64"},
                                {"publicationId", *which.find("publicationId")}, {"version", "0.1"},
                                {"archiveBytes", std::uint64_t{package.size()}}, {"originalDataRequired", false}};
    CHECK(*library.at("/previews/0/target") == target);
    const Value recipe = shop.ask("preview-installation", which);
    // The program in the outer folder is chosen, though data/a.exe comes before it in the package.
    CHECK(recipe.has("launchPath", "Kites.exe"));
    CHECK(recipe.has("launchSha256", sha256_hex(program)));
    // Four entries, but "data/" is a folder and not counted. The 4 bytes in the next sum are the
    // word "blue".
    CHECK(recipe.whole("fileCount") == 3);
    CHECK(recipe.whole("expandedBytes") == program.size() + other.size() + 4);
    const Value download = shop.ask("preview-download", which);
    CHECK(shop.send("GET", *download.find<std::string>("downloadUrl")).body == package);

    shop.change("preview-unpublish", std::get<Object>(which));
    CHECK(shop.ask("preview-installation", which) == Value("not_found"));
    // The same publication id has to come back, and with it the same recipe as before.
    CHECK(shop.change("preview-publish", {{"buildId", build}}).has("publicationId", *which.find("publicationId")));
    CHECK(shop.ask("preview-installation", which) == recipe);
}

TEST_CASE("the local marketplace tells a creator what is wrong with a package") {
    Shop shop;
    const Value listing = *shop.save("Kites").find("listingId");
    // No program at all, no zip file, a machine type of 0xaa64 that is neither x86 nor x64, and a
    // path that leads out of the folder.
    for (const std::string& package : {make_zip({{"readme.txt", "no program"}}), std::string(100, 'x'),
                                       make_zip({{"arm.exe", windows_program("\x64\xaa")}}),
                                       make_zip({{"../out.exe", windows_program("\x64\x86")}})})
        CHECK(shop.submit(listing, "0.1", package) == Value("build_invalid"));
}

TEST_CASE("the local marketplace does a change once") {
    Shop shop;
    // The key is read after save() has raised the counter, so it is the one that this save was
    // sent with.
    const Value first = shop.save("Kites"), key = std::to_string(shop.keys);
    const Object same{{"requestKey", key}};
    shop.start();
    // The stored answer must come back from disk. Another title with the same key has another hash
    // and is refused.
    CHECK(json::compact(shop.save("Kites", same)) == json::compact(first));
    CHECK(shop.save("Kites and strings", same) == Value("request_changed"));
    CHECK(shop.ask("request", Object{{"key", key}}).has("requestHash", *first.find("requestHash")));
    // One listing of its own, and one more where the first contents bring it. The repeated save
    // has not added another.
    CHECK(shop.ask("listings").find<Array>("listings")->size() == (catalogue::find_game("paper-boats") ? 2 : 1));

    // The listing is at revision 1, so 2 is refused and 1 takes it to draft 2.
    Object edited{{"listingId", *first.find("listingId")}, {"revision", 2}};
    CHECK(shop.save("Kites", edited) == Value("revision_changed"));
    // A refused change leaves no record, so its key is still unknown.
    CHECK(shop.ask("request", Object{{"key", std::to_string(shop.keys)}}) == Value("request_unknown"));
    edited["revision"] = 1;
    CHECK(shop.save("Kites", edited).whole("draftNumber") == 2);
}

TEST_CASE("a newcomer finds two previews in the local marketplace, and can carry saves from one to the other") {
    if (!catalogue::find_game("paper-boats")) return;         // a build for players
    Shop shop;
    const Value library = shop.ask("preview-library");
    REQUIRE(library.find<Array>("previews")->size() == 2);
    const Value newer = *library.at("/previews/0/target"), older = *library.at("/previews/1/target");
    // Takes the older preview back first, to show that its saves can still be carried over to the
    // newer one.
    shop.change("preview-unpublish", std::get<Object>(older));
    const Value history = shop.ask("preview-save-sources", newer);
    CHECK(history.find<Array>("sources")->size() == 1);
    CHECK(*history.at("/sources/0/publicationId") == *older.find("publicationId"));
    const Value download = shop.ask("preview-download", newer);
    // Compares the bytes that the link gives with the digest that the recipe tells.
    CHECK(sha256_hex(shop.send("GET", *download.find<std::string>("downloadUrl")).body) ==
          *download.find<std::string>("archiveSha256"));
}
