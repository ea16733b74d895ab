/*
 * Checks how library folders are added, found again, refused and remembered. A library is known by
 * an id that stands in two places: in the list under the data folder, and in a marker file inside
 * the library itself. The tests damage, move or lose one of the two and then ask for the library
 * again. Disks keeps both places in a temporary folder, and assigning the result of its start() to
 * locations plays a restart, because the list is read from disk anew.
 */
#include "storage/locations.h"
#include "files/guards.h"
#include "support/installation.h"
#include "support/killed.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace storage;

namespace {

constexpr std::string_view unavailable = "This Tolvu library folder is unavailable. Reconnect the drive and try again.";
constexpr std::string_view links = "Tolvu library folders must be ordinary local folders without links.";

// An empty text stands for success, so one comparison checks both the outcome and the message.
template <class T> std::string told(const Result<T>& result) { return result ? "" : result.error().text; }

struct Disks {
    TemporaryFolder home;
    files::Path data = home / "data", games = home / "disk/Tolvu Library";
    // Has to come after home and data: members are set up in the order of their declaration, and
    // start() uses both.
    Locations locations = start();

    // Creating a folder that exists does nothing, so this serves a first start, a restart, and a
    // start after a test has removed the folders.
    Locations start() {
        std::filesystem::create_directories(data);
        std::filesystem::create_directories(home / "disk");
        return load_locations(data);
    }
    // Needs a readable list with at least one folder. With several it gives the first in the
    // container's order, not the latest.
    std::string added() const { return (*locations.stored)->folders.begin()->first; }
    files::Path marker() const { return games / ".tolvu-library"; }
};

library::InstalledVersion version(files::Path root) { return {.root = std::move(root)}; }

}

TEST_CASE("a folder that the player adds becomes a library, and stays one") {
    Disks disks;
    auto& locations = disks.locations;
    CHECK(resolve_location(locations, "app") == disks.data / "games");
    CHECK(told(resolve_location(locations, "other")) == "Unknown library location.");
    REQUIRE(add_location(locations, disks.home / "disk"));
    const std::string id = disks.added();
    CHECK(text_in(disks.marker()) == id);
    CHECK(resolve_location(locations, id) == disks.games);
    CHECK((*locations.stored)->default_location == "app");

    // The write time shows whether the second call saved the list again, which equal content would
    // not reveal.
    const auto before = std::filesystem::last_write_time(disks.data / "storage-locations-v1.json");
    CHECK(add_location(locations, disks.home / "disk"));      // once more: nothing to do
    CHECK((*locations.stored)->folders.size() == 1);
    CHECK(std::filesystem::last_write_time(disks.data / "storage-locations-v1.json") == before);

    REQUIRE(set_default_location(locations, id));
    // Reads the list from disk into a second object, so a default that was set in memory alone
    // would not be found.
    const auto restarted = disks.start();
    CHECK((*restarted.stored)->default_location == id);
    CHECK(resolve_location(restarted, id) == disks.games);
}

TEST_CASE("a library counts only while its marker is as it was written") {
    Disks disks;
    REQUIRE(add_location(disks.locations, disks.home / "disk"));
    const std::string id = disks.added();
    std::string capitals = id;
    for (char& c : capitals) c = char(std::toupper(c));
    // A line end, capitals and an empty text each spoil the marker. An id without letters has no
    // capitals to differ by, so it loses its first character instead.
    for (auto& content : {id + "\n", capitals == id ? id.substr(1) : capitals, std::string()}) {
        write_text(disks.marker(), content);
        CHECK(told(resolve_location(disks.locations, id)) == unavailable);
    }
    // The right id behind a link does not count either; the marker has to be an ordinary file.
    write_text(disks.home / "elsewhere", id);
    std::filesystem::remove(disks.marker());
    std::filesystem::create_symlink(disks.home / "elsewhere", disks.marker());
    CHECK(told(resolve_location(disks.locations, id)) == unavailable);

    // The id is still in the list, but its folder cannot be reached, so it cannot become the
    // default and the old default stays.
    std::filesystem::remove_all(disks.home / "disk");         // the disk is gone
    CHECK(told(set_default_location(disks.locations, id)) == unavailable);
    CHECK(told(add_location(disks.locations, disks.home / "disk")) == "The selected folder is unavailable.");
    CHECK((*disks.locations.stored)->default_location == "app");
}

TEST_CASE("a library that lies elsewhere now is one again where the player shows it, and its copies are none") {
    // The player may point at the folder around the library or at the library itself, and both
    // have to lead to the same place.
    for (const char* chosen : {"renamed", "renamed/Tolvu Library"}) {
        Disks disks;
        REQUIRE(add_location(disks.locations, disks.home / "disk"));
        const std::string id = disks.added();
        std::filesystem::copy(disks.home / "disk", disks.home / "renamed", std::filesystem::copy_options::recursive);
        // Two folders now bear one id. While the listed one can be reached the copy is refused,
        // and about names the id concerned.
        const auto copied = add_location(disks.locations, disks.home / chosen);
        REQUIRE_FALSE(copied);
        CHECK(copied.error().about == id);
        // With the original gone, the same call gives the known id its new place instead of
        // starting a new library.
        std::filesystem::remove_all(disks.home / "disk");
        CHECK(told(add_location(disks.locations, disks.home / chosen)) == "");
        CHECK(resolve_location(disks.locations, id) == disks.home / "renamed/Tolvu Library");
        CHECK_FALSE(std::filesystem::exists(disks.home / "renamed/Tolvu Library/Tolvu Library"));
        const auto added = add_location(disks.locations, disks.home / "renamed/Tolvu Library");
        REQUIRE_FALSE(added);                                 // it is there already, and no other one comes into it
        CHECK(added.error().about == "");
    }
}

TEST_CASE("a library without its marker is made whole where the player chooses its place") {
    for (const char* chosen : {"disk", "disk/Tolvu Library"}) {
        Disks disks;
        REQUIRE(add_location(disks.locations, disks.home / "disk"));
        const std::string id = disks.added();
        // The marker goes first, then the whole library folder, which the round before has
        // repaired.
        for (auto& lost : {disks.marker(), disks.games}) {
            std::filesystem::remove_all(lost);
            CHECK(told(resolve_location(disks.locations, id)) == unavailable);
            // A library folder that is gone cannot be chosen itself, so this round ends here when
            // it was the choice.
            if (!std::filesystem::exists(disks.home / chosen)) continue;
            CHECK(told(add_location(disks.locations, disks.home / chosen)) == "");
            CHECK(resolve_location(disks.locations, id) == disks.games);
        }
    }
    Disks disks;
    REQUIRE(add_location(disks.locations, disks.home / "disk"));
    const auto games = library::load_local_library(disks.data).value();
    REQUIRE(put_game(*games, "openttd", {{install(disks.games / "openttd/release-1", "1")}}));
    // The marker is well formed but bears another id. That outweighs the game recorded in this
    // folder, so the library is not taken back.
    write_text(disks.marker(), Uuid::random().text());        // another disk lies there
    CHECK(told(add_location(disks.locations, disks.home / "disk", &*games)) == unavailable);
}

TEST_CASE("a library that its list has lost is known by the games in it") {
    Disks disks;
    REQUIRE(add_location(disks.locations, disks.home / "disk"));
    const std::string id = disks.added();
    std::filesystem::remove(disks.data / "storage-locations-v1.json");
    disks.locations = disks.start();
    const auto games = library::load_local_library(disks.data).value();
    // Captures games by reference, so the second call sees the game recorded in between. That game
    // is what lets the unlisted id in the marker be taken over.
    const auto add = [&] { return told(add_location(disks.locations, disks.home / "disk", &*games)); };
    CHECK(add() == "Could not register the new Tolvu Library folder.");          // it may be anybody's
    REQUIRE(put_game(*games, "openttd", {{install(disks.games / "openttd/release-1", "1")}}));
    CHECK(add() == "");
    CHECK(resolve_location(disks.locations, id) == disks.games);
}

TEST_CASE("folders that cannot become a library are refused and left alone") {
    Disks disks;
    auto& locations = disks.locations;
    const auto add = [&](const files::Path& folder) { return told(add_location(locations, folder)); };
    CHECK(add(disks.data) == "Choose a folder outside Tolvu's existing libraries and app storage.");
    CHECK(add("disk") == "Choose a local Windows drive for this library folder.");
    std::filesystem::create_symlink(disks.home / "disk", disks.home / "link");
    CHECK(add(disks.home / "link") == links);
    write_text(disks.home / "file", "");
    CHECK(add(disks.home / "file") == "Choose a folder.");
    // The chosen folder is ordinary here, and the library folder inside it is the link. Removing
    // it takes the link and not its target.
    std::filesystem::create_directory_symlink(disks.home.path, disks.games);
    CHECK(add(disks.home / "disk") == links);
    REQUIRE(std::filesystem::remove(disks.games));

    std::filesystem::create_directories(disks.games);
    write_text(disks.marker(), "someone else's");
    CHECK(add(disks.home / "disk") == "Could not register the new Tolvu Library folder.");
    CHECK(text_in(disks.marker()) == "someone else's");
    std::filesystem::remove(disks.marker());

    // Fails one kind of step at a time, and just for paths in the library folder, so the list
    // itself could still be saved. No library folder may remain, even in the first round, which
    // starts with an empty one.
    for (auto step : {files::Step::write, files::Step::flush, files::Step::flush_folder}) {
        files::interfere([&](files::Step now, const files::Path& path) {
            return now == step && path.native().starts_with(disks.games.native())
                       ? std::make_error_code(std::errc::io_error)
                       : files::Failure();
        });
        CHECK(add(disks.home / "disk") == "Could not save the Tolvu Library folder marker.");
        files::interfere({});
        CHECK_FALSE(std::filesystem::exists(disks.games));
    }

    // The list is saved by way of this name. A link there refuses the saving, and the library
    // folder must not be left behind without an entry.
    std::filesystem::create_symlink(disks.home / "file", disks.data / "storage-locations-v1.json.tmp");
    CHECK(add(disks.home / "disk") == "Tolvu cannot save library locations to a linked file.");
    CHECK_FALSE(std::filesystem::exists(disks.games));
    std::filesystem::remove(disks.data / "storage-locations-v1.json.tmp");

    REQUIRE(add(disks.home / "disk") == "");
    std::filesystem::create_directories(disks.games / "openttd");
    CHECK(add(disks.games / "openttd") == "Choose a folder outside Tolvu's existing libraries and app storage.");
    // The path begins with the text of an existing library's path but does not lie inside it, so
    // comparing plain text would refuse it wrongly.
    std::filesystem::create_directories(disks.home / "disk/Tolvu Library2");
    CHECK(add(disks.home / "disk/Tolvu Library2") == "");

    // Fills the list to 32 with folders that do not exist; those added above count too. The
    // relative path was refused for its form earlier, so the other message now shows that the
    // limit is checked first.
    auto full = **locations.stored;
    for (int i = 0; full.folders.size() < 32; ++i)
        full.folders[fmt::format("folder-{}", i)] = fmt::format("/gone/{}", i);
    REQUIRE(locations.stored->replace(full));
    CHECK(add("disk") == "This Tolvu installation can manage up to 32 additional folders.");
}

TEST_CASE("a folder can be added again, whenever the program was killed while it was added") {
    int kills = 0;
    // Kills the adding at step 1, then at step 2 and so on, until a round runs to its end and
    // stops the loop.
    for (Disks disks; killed_at(kills + 1, [&] { (void)add_location(disks.locations, disks.home / "disk"); }); ++kills) {
        CAPTURE(kills);
        disks.locations = disks.start();
        const bool is_listed = !(*disks.locations.stored)->folders.empty();
        // Marker and list must agree after the restart. A marker without an entry would be refused
        // as unknown, as the test with the lost list shows, and the folder could not be added
        // again.
        CHECK(std::filesystem::exists(disks.marker()) == is_listed);
        CHECK(told(add_location(disks.locations, disks.home / "disk")) == "");
        CHECK(resolve_location(disks.locations, disks.added()) == disks.games);
        // Takes away both places so that start() makes them anew and the next round begins with
        // nothing.
        for (auto& rest : {disks.data, disks.home / "disk"}) std::filesystem::remove_all(rest);
        disks.locations = disks.start();
    }
    // Without this, a loop that ended at once would pass without having checked anything.
    CHECK(kills > 5);
}

TEST_CASE("a version is found in its library by its folder alone") {
    Disks disks;
    REQUIRE(add_location(disks.locations, disks.home / "disk"));
    // Gives the id or the error text. None of the version folders exists yet, so the path alone
    // decides.
    const auto where = [&](std::string_view game, files::Path root) {
        auto found = location_of_installation(disks.locations, game, version(std::move(root)));
        return found ? *found : found.error().text;
    };
    constexpr std::string_view misplaced = "The installation is outside its registered game folder.";
    CHECK(where("openttd", disks.data / "games/openttd/release-1") == "app");
    CHECK(where("openttd", disks.games / "openttd/release-1") == disks.added());
    // The folder must match the game's id in upper and lower case. In the next two checks it does
    // match, and the id itself is refused, for its characters or its 101 letters.
    CHECK(where("openttd", disks.games / "opentTd/release-1") == misplaced);
    CHECK(where("Open_ttd", disks.games / "Open_ttd/release-1") == misplaced);
    CHECK(where(std::string(101, 'a'), disks.games / std::string(101, 'a') / "1") == misplaced);
    CHECK(where("openttd", disks.home / "disk/openttd/release-1") ==
          "The installation is outside Tolvu's registered library locations.");
    CHECK(where("openttd", "/") == unavailable);

    const auto installed = version(disks.games / "openttd/release-1");
    CHECK(resolve_installation_root(disks.locations, "openttd", installed) == disks.games);
    std::filesystem::create_directories(disks.games / "openttd");
    std::filesystem::create_directory_symlink(disks.home.path, installed.root);
    CHECK(told(resolve_installation_root(disks.locations, "openttd", installed)) == links);
    // The link is still there, yet the message is now about the missing marker, so the library is
    // checked before the version in it.
    std::filesystem::remove(disks.marker());
    CHECK(told(resolve_installation_root(disks.locations, "openttd", installed)) == unavailable);
}

TEST_CASE("a list of libraries that cannot be read is told, and only the main library works") {
    Disks disks;
    const auto file = disks.data / "storage-locations-v1.json";
    // Each call that needs the list must fail with the same message, even choosing app as the
    // default, while app itself still resolves.
    const auto check = [&](std::string_view message) {
        disks.locations = disks.start();
        CHECK(resolve_location(disks.locations, "app").has_value());
        CHECK(told(resolve_location(disks.locations, "other")) == message);
        CHECK(told(set_default_location(disks.locations, "app")) == message);
        CHECK(told(add_location(disks.locations, disks.home / "disk")) == message);
    };
    // One text is cut off, one lacks the folders, and one has a name too many. The file must keep
    // its text, as saving a new list over it would lose the libraries it named.
    for (auto damaged : {"{", R"({"default":"app"})", R"({"default":"app","folders":{},"more":1})"}) {
        write_text(file, damaged);
        check("Local data could not be read. Keep a copy before repairing it.");
        CHECK(text_in(file) == damaged);
    }
    std::filesystem::remove(file);
    // The content would be accepted in an ordinary file, so it is the link that is refused here,
    // with a message of its own.
    write_text(disks.home / "elsewhere", R"({"folders":{}})");
    std::filesystem::create_symlink(disks.home / "elsewhere", file);
    check("Tolvu could not read the local library locations.");
    std::filesystem::remove(file);
    // A missing default means app, whereas missing folders count as damage, as the second text
    // above shows.
    write_text(file, R"({"folders":{}})");
    CHECK((*disks.start().stored)->default_location == "app");
}
