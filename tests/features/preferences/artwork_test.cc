/*
 * Follows a picture from the player's file to the screen: prepare_artwork turns it into a PNG,
 * keep_artwork stores that under a name made from its content, and read_artwork or read_cover
 * fetches it by that name. Loading the preferences clears out stored pictures that no game refers
 * to. The last case runs the same path through a Player, with commands, dialog answers and picture
 * addresses. Hooks set with files::interfere stay until an empty one replaces them, so they are
 * cleared before the folder is examined.
 */
#include "base/digest.h"
#include "json/read.h"
#include "preferences/artwork.h"
#include "preferences/document.h"
#include "preferences/games.h"
#include "support/folder.h"
#include "support/pictures.h"
#include "support/player.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace preferences;

namespace {

// Folds both outcomes into one string, so that a test needs a single comparison. An error starts
// with "! ", which a PNG cannot, as its first byte is 0x89.
std::string prepared(const TemporaryFolder& folder, const std::string& content, ArtworkKind role = ArtworkKind::card) {
    write_text(folder / "picked", content);
    auto png = prepare_artwork(folder / "picked", role);
    return png ? *png : "! " + png.error().text;
}

}

TEST_CASE("a picture of the player's becomes a PNG of the size that is shown") {
    TemporaryFolder folder;
    const auto size = [](const std::string& png) { return images::read_header(png).value().size; };
    // Small pictures are enlarged and keep their shape: 100x50 becomes 1024x512. Large ones
    // shrink: 3000x1000 at a width of 1280 gives 426.67, rounded to 427.
    CHECK(size(prepared(folder, jpeg(plain_picture(100, 50)), ArtworkKind::logo)) == images::Size{1024, 512});
    CHECK(size(prepared(folder, webp(plain_picture(3000, 1000)), ArtworkKind::hero)) == images::Size{1280, 427});

    const std::string undecodable = "! Could not decode this image within the 8192px / 128 MB limit.";
    CHECK(prepared(folder, png(8193, 1)) == undecodable);
    CHECK(prepared(folder, "no picture") == undecodable);
    // A tiny valid PNG filled up to exactly 20 * 1024 * 1024 bytes is still accepted, and the
    // bytes after the image do not disturb decoding. One byte more is refused for its size.
    std::string padded = png(4, 4);
    padded.resize(20'971'520);
    CHECK(size(prepared(folder, padded)) == images::Size{720, 720});
    CHECK(prepared(folder, padded + "!") == "! Choose an image smaller than 20 MB.");
    CHECK(prepare_artwork(folder / "missing", ArtworkKind::card).error().text == "Image unavailable.");
    CHECK(prepare_artwork(folder.path, ArtworkKind::card).error().text == "Image unavailable.");
}

TEST_CASE("a stored picture is used again, and nothing else in its place is touched") {
    TemporaryFolder folder;
    const auto covers = folder / "covers";
    const std::string name = keep_artwork(covers, "a picture").value();
    CHECK(name == sha256_hex("a picture") + ".png");
    CHECK(keep_artwork(covers, "a picture") == name);
    CHECK(std::distance(std::filesystem::directory_iterator(covers), {}) == 1);
    // Nine bytes, just like "a picture", so comparing sizes would not notice the change; the
    // content has to be checked.
    write_text(covers / name, "changed!!");
    CHECK(keep_artwork(covers, "a picture").error().text == "An existing artwork file could not be verified.");
    CHECK(text_in(covers / name) == "changed!!");

    // With the file gone, the next call has to write again and so passes through the steps that
    // are made to fail.
    std::filesystem::remove(covers / name);
    for (auto step : {files::Step::write, files::Step::flush, files::Step::rename}) {
        files::interfere([=](files::Step now, const files::Path&) {
            return now == step ? std::make_error_code(std::errc::no_space_on_device) : files::Failure();
        });
        CHECK(keep_artwork(covers, "a picture").error().text == "Could not save artwork.");
        files::interfere({});
        // A failure at any of the three steps must leave neither a finished picture nor a partial
        // one behind.
        CHECK(std::filesystem::is_empty(covers));
    }
    // The link leads to a folder that worked a moment ago, so the refusal is for the link itself.
    std::filesystem::create_directory_symlink(covers, folder / "link");
    CHECK(keep_artwork(folder / "link", "a picture").error().text == "Artwork folder cannot be a link.");
}

TEST_CASE("the next start removes pictures that no game shows, and nothing else") {
    TemporaryFolder folder;
    const auto covers = folder / "covers";
    std::vector<std::string> names;
    // A different width gives different content, and with it a different name, for each of the
    // five.
    for (int width = 1; width <= 5; ++width) names.push_back(keep_artwork(covers, png(width, 1)).value());
    for (auto& name : names) REQUIRE(read_cover(covers, name));               // and makes the small ones
    write_text(covers / "mine.png", "the player's");
    CHECK(load(folder.path));                                 // their list is out of reach, and may come back
    // Five pictures, their five small copies and mine.png.
    CHECK(std::distance(std::filesystem::directory_iterator(covers), {}) == 11);
    REQUIRE(load(folder.path).value()->change([&](PreferencesDocument& next) {
        // The four names are spread over all four places where a game can hold a picture, so each
        // kind of reference must count. Only names[4] is left unused.
        next.games["zelda64"].cover = names[0];
        next.games["angband"].artwork = {.hero = names[1], .background = names[2], .logo = names[3]};
    }));
    CHECK(load(folder.path));
    for (auto& name : names) CHECK(read_artwork(covers, name).has_value() == (name != names[4]));
    // The unused picture took its small copy with it: 11 - 2 = 9.
    CHECK(std::distance(std::filesystem::directory_iterator(covers), {}) == 9);
    CHECK(std::filesystem::exists(covers / "mine.png"));
}

TEST_CASE("lists show a small copy of a cover, or the large one where none can be made") {
    TemporaryFolder folder;
    // The second one has the PNG signature but no image after it, so no small copy can be made
    // from it.
    const std::string large = png(480, 720), odd = "\x89PNG\r\n\x1a\n.";
    const std::string name = keep_artwork(folder.path, large).value();
    // The first round makes the small copy and the second finds it there. The folder then holds
    // two files, the large picture and one copy.
    for (int time = 0; time < 2; ++time)
        CHECK(images::read_header(read_cover(folder.path, name).value()).value().size == images::Size{256, 384});
    CHECK(read_artwork(folder.path, name) == large);
    CHECK(std::distance(std::filesystem::directory_iterator(folder.path), {}) == 2);
    CHECK(read_cover(folder.path, keep_artwork(folder.path, odd).value()) == odd);
    CHECK_FALSE(read_cover(folder.path, "missing.png"));
}

TEST_CASE("a player gives games pictures of their own, and shows some on their pages") {
    Player player;
    // The name says PNG but the content is JPEG, so the choice cannot rest on the extension.
    write_text(player.home / "picked.png", jpeg(plain_picture(64, 36)));
    const std::string dialog = "{\"dialog\":\"" + (player.home / "picked.png").native() + "\"}";
    // The dialog's answer has to be waiting before the command runs, because the command asks for
    // it.
    const auto choose = [&](std::string_view command, std::string_view arguments = "{}") {
        player.launcher->say(dialog);
        return player(command, arguments);
    };
    CHECK(choose("choose_cover", R"({"gameId":"openttd"})") == "null");
    CHECK(choose("choose_cover", R"({"gameId":"openttd","role":"background"})") == "null");
    CHECK(choose("choose_cover", R"({"gameId":"freedoom-1","role":"logo"})") == "null");
    CHECK(choose("choose_cover", R"({"gameId":"no-such-game"})") == "! Unknown game.");
    // A dialog closed without a choice is not an error: the command answers null and the hero
    // stays as it was.
    player.launcher->say(R"({"dialog":null})");
    CHECK(player("choose_cover", R"({"gameId":"openttd","role":"hero"})") == "null");

    // Looks like the remains of a write that never finished; the next start has to clear it away.
    write_text(player.data() / "covers/.artwork-0b7c1f4e.tmp", "half a pic");
    player.start();
    CHECK_FALSE(std::filesystem::exists(player.data() / "covers/.artwork-0b7c1f4e.tmp"));
    using Covers = std::map<std::string, std::map<std::string, std::string>>;
    const auto covers = json::read<Covers>(player("local_covers")).value();
    const auto& openttd = covers.at("openttd");
    CHECK(openttd.size() == 3);                               // the first background kept the card as its hero
    CHECK(openttd.at("card").starts_with("data:image/png;base64,"));
    CHECK(openttd.at("hero") == openttd.at("card"));
    CHECK(openttd.at("background") == openttd.at("card"));
    CHECK(covers.at("freedoom-1").size() == 1);
    // Puts the data URL prefix before the body, so that the result compares directly with what
    // local_covers gives. Where there is no picture the body is empty and only the prefix remains.
    const auto shown = [&](std::string_view address) {
        const auto answer = player.launcher->look(fmt::format(R"("scheme":"app","address":"/pictures/{}")", address));
        const auto read = json::read<json::Value>(answer).value();
        return "data:image/png;base64," + std::get<std::string>(*read.find("body"));
    };
    // Whatever follows the question mark does not affect which picture is found.
    for (auto address : {"openttd/card", "openttd/hero?changed"}) CHECK(shown(address) == openttd.at("card"));
    CHECK(shown("openttd/cover").size() < openttd.at("card").size());
    // Roles without a picture, unknown roles and games, and addresses of the wrong shape all get
    // the same empty body.
    for (auto address : {"openttd/logo", "openttd/title", "openttd", "..", "freedoom-1/card", "none/card", "a/b/c"})
        CHECK(shown(address) == "data:image/png;base64,");
    CHECK(player("reset_local_artwork", R"({"gameId":"openttd","role":"card"})") == "null");
    // The hero and background are still there, so openttd keeps its entry and at() does not throw;
    // only the card is gone.
    CHECK_FALSE(json::read<Covers>(player("local_covers")).value().at("openttd").contains("card"));

    CHECK(choose("choose_profile_avatar").starts_with("\"data:image/jpeg;base64,"));
    // Replaces the content at the same path, so the prepared dialog answer still fits. The content
    // is now a GIF under a PNG name.
    write_text(player.home / "picked.png", "GIF89a");
    CHECK(choose("choose_creator_image") == "! Choose a static PNG, JPEG or WebP image.");
    player.launcher->say(R"({"dialog":null})");
    CHECK(player("choose_creator_image") == "null");
}
