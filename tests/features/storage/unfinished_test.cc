/*
 * Checks what becomes of folders and files that were listed as unfinished or given up: what the
 * next start removes, what it keeps, and what stays listed for another try. Most tests lay out
 * folders, list them in memory and call start(), which writes the list to disk, opens a Store
 * there, runs finish_leftovers and reads the list back. An answer of 0 means that nothing waits
 * any more, not that everything was removed. Other tests use Scratch, Unfinished::list or a killed
 * launcher with a Store of their own.
 */
#include "storage/unfinished.h"
#include "base/clock.h"
#include "files/installed_files.h"
#include "library/installation.h"
#include "library/launch_profiles.h"
#include "platform/runner.h"
#include "saves/export_file.h"
#include "storage/state.h"
#include "support/ask.h"
#include "support/installation.h"
#include "support/killed.h"
#include "support/profile.h"
#include <algorithm>
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace storage;
using Kind = Leftover::Kind;

namespace {

// A player's folders after a kill: what was listed then is finished by the next start.
struct Killed : TemporaryFolder {
    // The last part is the id under which remember() puts the game into the library.
    const Path game = path / "games/openttd";
    LeftoverDocument listed;

    // The path is the key, so listing it again replaces the earlier entry. The time is that of the
    // call: a version whose files are newer than it counts as used, so install first and list
    // afterwards.
    void list(const Path& path, Kind kind, std::vector<files::OwnedFile> files = {}) {
        listed.items[path] = {.kind = kind, .files = std::move(files), .listed_at = now_unix_ms()};
    }
    // Answers how many things wait for another start.
    std::size_t start() {
        // This overwrites whatever list is on disk with the one in memory. The result is read back
        // into the same field, so a second start() goes on with what the first one left.
        REQUIRE(store::write_state_file(path / "unfinished-v1.json", listed, 1'000'000));
        Store next{Rank::core, "Library busy.", app::load(path).value()};
        finish_leftovers(next);
        listed = store::read_state_file<LeftoverDocument>(path / "unfinished-v1.json", 1'000'000).value();
        return listed.items.size();
    }
    // Puts the game into the library with this version as today's and no earlier one beside it.
    // Call it before start(), which loads the library from disk.
    void remember(library::InstalledVersion version) {
        REQUIRE(put_game(*library::load_local_library(path).value(), "openttd", {{std::move(version)}}));
    }
};

// Names are relative to the folder and in the order of the scan. Empty folders do not show, so a
// test that cares about them has to ask the file system.
std::vector<std::string> names_of_files(const Path& folder) {
    const auto found = files::scan_installed_files(folder).value();
    std::vector<std::string> names;
    for (auto& file : found.files) names.push_back(file.path);
    return names;
}

}

TEST_CASE("what was not finished goes, but nothing that the library has or the player used") {
    Killed player;
    write_file(player.game / "stage-abcdef/payload/game.exe", "half");
    player.list(player.game / "stage-abcdef", Kind::scratch);
    // The three are alike on disk and in the list, and differ in what follows: the library does
    // not know the first, which goes; it has the second; and the third is listed ten seconds
    // before its files were written.
    for (auto name : {"release-1", "release-2", "release-3"}) {
        install(player.game / name, "1");
        player.list(player.game / name, Kind::version);
    }
    player.remember(install(player.game / "release-2", "1"));
    player.listed.items[player.game / "release-3"].listed_at -= 10'000;          // and then it was played
    std::filesystem::create_directories(player / "elsewhere/saves");
    // A listed scratch folder may turn out to be a link. Whatever clearing does with the link, it
    // must not go through it and empty the folder behind it.
    std::filesystem::create_directory_symlink(player / "elsewhere", player.game / "stage-fedcba");
    player.list(player.game / "stage-fedcba", Kind::scratch);

    // The answer is 0 though two versions stay: what proves to be in use is dropped from the list
    // and not tried again.
    CHECK(player.start() == 0);
    CHECK_FALSE(std::filesystem::exists(player.game / "stage-abcdef"));
    CHECK_FALSE(std::filesystem::exists(player.game / "release-1"));
    CHECK(std::filesystem::exists(player.game / "release-2/game.exe"));
    CHECK(std::filesystem::exists(player.game / "release-3/game.exe"));
    CHECK(std::filesystem::exists(player / "elsewhere/saves"));
}

TEST_CASE("a version that the library gave up keeps what the player made") {
    Killed player;
    const auto left = install(player.game / "release-1", "1"), kept = install(player.game / "release-2", "2");
    write_file(left.root / "saves/1.sav", "mine");
    write_file(left.root / "data/level.dat", "changed");
    write_file(left.root / ".quellspire-setup.log", "the launcher's own");
    write_file(left.root / "linked", "the only one");
    // Today's version reaches this file through a link, so removing it from the older folder would
    // leave the link leading nowhere.
    std::filesystem::create_symlink(left.root / "linked", kept.root / "linked");
    player.list(left.root, Kind::original, left.files);
    // The version that stays is listed as given up too; that the library has it must weigh more
    // than the list.
    player.list(kept.root, Kind::original, kept.files);
    player.remember(kept);

    CHECK(player.start() == 0);
    CHECK_FALSE(std::filesystem::exists(left.root / "game.exe"));
    CHECK_FALSE(std::filesystem::exists(left.root / ".quellspire-setup.log"));
    CHECK(text_in(left.root / "saves/1.sav") == "mine");
    CHECK(text_in(kept.root / "linked") == "the only one");
    CHECK(text_in(left.root / "data/level.dat") == "changed");
    CHECK(std::filesystem::exists(kept.root / "game.exe"));
}

TEST_CASE("a version that is given up while it is still listed as new loses what its package brought") {
    Killed player;
    const auto version = install(player.game / "release-1", "1");
    {
        // The token is stopped before it is handed over: listing has to succeed even while the
        // launcher is already quitting.
        std::stop_source ended;
        ended.request_stop();
        Store store{Rank::core, "Library busy.", app::load(player.path).value()};
        // The same folder is listed twice, first as new and then as given up with the files of its
        // package. The later entry has to replace the earlier one.
        for (const Leftover& item : {Leftover{Kind::version}, Leftover{Kind::original, version.files}})
            REQUIRE(Unfinished::list(store, {{version.root, item}}, ended.get_token()));
    }
    // This is newer than the listing, which would keep a whole folder listed as Kind::version.
    // That the executable goes nevertheless shows that the entry with Kind::original counts.
    write_file(version.root / "saves/1.sav", "mine");
    // start() writes the fixture's list over the file, so what the store has just listed must be
    // taken over first.
    player.listed = store::read_state_file<LeftoverDocument>(player.path / "unfinished-v1.json", 1'000'000).value();
    CHECK(player.start() == 0);
    CHECK_FALSE(std::filesystem::exists(version.executable));
    CHECK(text_in(version.root / "saves/1.sav") == "mine");
}

TEST_CASE("a version that the library gave up stays whole while a game's arguments name one of its files") {
    Killed player;
    const auto program = install(player / "own", "1");
    library::Entry port{.game_id = "custom-port",
                        .now = {.executable = program.executable, .sha256 = std::string(64, 'a')}};
    std::vector<library::InstalledVersion> left;
    for (int i = 1; i <= 4; ++i) {
        left.push_back(install(player.game / fmt::format("release-{}", i), "1"));
        player.list(left.back().root, Kind::original, left.back().files);
    }
    // Three ways to name a folder, and one that only looks like it. The first version is named by
    // a plain path and the second behind "base=Z:". The last argument ends in "release-40/data",
    // which merely begins like release-4 and must not hold that version back.
    port.now.arguments = {"-iwad", (left[0].root / "data/level.dat").native(), "+set",
                          "base=Z:" + left[1].root.native(), left[3].root.native() + "0/data"};
    // Only the argument with the drive letter gets backslashes, as a Windows game would be given
    // it.
    std::ranges::replace(port.now.arguments[3], '/', '\\');
    REQUIRE(put_library_entry(*library::load_local_library(player.path).value(), port));
    library::LaunchProfiles profiles;
    // The third version is named by a launch profile alone, so profiles have to be searched as
    // well as the game's own arguments.
    profiles[port.game_id].profiles[Uuid::random()] = {.name = "Mods", .arguments = {"-data=" + left[2].root.native()}};
    write_text(player / "launch-profiles-v1.json", json::write(profiles).value());

    CHECK(player.start() == 3);
    for (int i : {0, 1, 2}) CHECK(std::filesystem::exists(left[i].executable));
    CHECK_FALSE(std::filesystem::exists(left[3].root));
    // With the game out of the library, neither its arguments nor its profile keep a version. The
    // game's folder goes along with the last of them.
    REQUIRE(remove_game(*library::load_local_library(player.path).value(), port.game_id));
    CHECK(player.start() == 0);
    CHECK_FALSE(std::filesystem::exists(player.game));
}

TEST_CASE("what lies on a disk that is away waits for it, and another disk in its place is left alone") {
    Killed player;
    TemporaryFolder disk;
    REQUIRE(add_location(app::load(player.path)->storage->locations, disk.path));
    const Path library = disk / "Tolvu Library", copy = library / "openttd/release-1";
    install(copy, "1");
    player.list(copy, Kind::version);

    std::filesystem::rename(library, disk / "away");
    // A missing path does not count as finished, since the disk may come back. The item stays
    // listed.
    CHECK(player.start() == 1);
    // The path exists again, but in a library folder that add_location had no part in. Its
    // presence is not enough: the item goes on waiting and the copy is not touched.
    install(copy, "another disk");
    CHECK(player.start() == 1);
    CHECK(std::filesystem::exists(copy));
    // The false library must go first, because a rename onto a folder that is not empty fails.
    std::filesystem::remove_all(library);
    std::filesystem::rename(disk / "away", library);
    CHECK(player.start() == 0);
    // The game's folder goes once it is empty, but the library folder above it stays.
    CHECK_FALSE(std::filesystem::exists(library / "openttd"));
    CHECK(std::filesystem::exists(library));
}

TEST_CASE("what a player's own folder was to receive goes, and the folder stays") {
    Killed player;
    // This lies beside the games' folders, and one of those would be removed once it is empty. The
    // player's own folder has to outlast the last file in it.
    const Path own = player / "games/My backups";
    write_file(own / "tolvu-backup-abcdef", "half");
    player.list(own / "tolvu-backup-abcdef", Kind::scratch);
    CHECK(player.start() == 0);
    CHECK(std::filesystem::is_empty(own));
}

TEST_CASE("nothing goes that bears another name than the launcher gives, whoever wrote the list") {
    Killed player;
    const Path documents = player / "Documents";
    const auto version = install(documents / "release-1", "1");
    write_file(player.game / "saves/1.sav", "mine");
    // Six paths with three kinds each make eighteen starts. One of them bears a version's name but
    // lies in the wrong place; others are in the right place under a name that is not a version's.
    for (auto& path : {documents, documents / "release-1", documents / "release-1/game.exe", player.game,
                       player.game / "saves", player / "library-v1.json"}) {
        for (Kind kind : {Kind::scratch, Kind::version, Kind::original}) {
            player.list(path, kind, version.files);
            // Doubling the time puts the listing far into the future, so no file can seem newer
            // than it. The path alone has to protect these folders.
            player.listed.items[path].listed_at *= 2;         // nothing changed since
            CHECK(player.start() == 0);
        }
    }
    CHECK(std::filesystem::exists(version.executable));
    CHECK(text_in(player.game / "saves/1.sav") == "mine");
}

TEST_CASE("a version stays whose game left the library, or may have") {
    Killed player;
    const auto version = install(player.game / "release-1", "1");
    player.list(version.root, Kind::version);
    SUBCASE("remembered") {
        auto library = library::load_local_library(player.path).value();
        // The game is no longer in the library, but the list of uninstalled games still names this
        // version, which is enough to keep it.
        library::remember_uninstalled_game(*library, {.game_id = "openttd", .now = {
            .executable = version.executable, .sha256 = std::string(64, 'a'),
            .managed = library::ManagedInstallation{version, {}}}});
    }
    SUBCASE("in a list that is out of reach, which stays") {
        // A folder under the list's name cannot be read as a file. Whether the game is remembered
        // is then unknown, and in doubt the version stays.
        std::filesystem::create_directory(player / "uninstalled-games-v1.json");
    }
    // In both cases the version leaves the list although it stays on disk.
    CHECK(player.start() == 0);
    CHECK(std::filesystem::exists(version.executable));
    CHECK(std::filesystem::exists(player / "uninstalled-games-v1.json"));
}

TEST_CASE("second copies of a game that has left again go once it is back") {
    Killed player;
    const auto left = install(player.game / "release-1", "1"), last = install(player.game / "release-2", "1");
    // The same content in both folders makes the older one a second copy, which may go only when
    // the other is known to be in use.
    for (auto& version : {left, last}) write_file(version.root / "mods/large", "mine");
    player.list(left.root, Kind::original, left.files);
    library::remember_uninstalled_game(*library::load_local_library(player.path).value(),
                                       {.game_id = "openttd",
                                        .now = {.executable = last.executable,
                                                .sha256 = std::string(64, 'a'),
                                                .managed = library::ManagedInstallation{last, {}}}});
    // While the game is uninstalled, the older version loses what its package brought but keeps
    // the player's file and stays listed. Once the game is back, the second copy goes as well.
    CHECK(player.start() == 1);
    CHECK_FALSE(std::filesystem::exists(left.executable));
    CHECK(text_in(left.root / "mods/large") == "mine");
    player.remember(last);
    CHECK(player.start() == 0);
    CHECK_FALSE(std::filesystem::exists(left.root));
}

TEST_CASE("a version whose folder the game still names keeps what the player has there") {
    // The folder is written as a Windows game might save it: with a drive, doubled backslashes and
    // other capitals. The temporary folder is not part of it, so it can be recognised only by its
    // last parts, whatever their case.
    constexpr const char* folder = R"(saves = "Z:\\Games\\openttd\\Release-1\\saves")";
    std::string wide;
    // A zero byte after each letter gives the same text in UTF-16, little end first, as Windows
    // programs often store it.
    for (const char* letter = folder; *letter; ++letter) wide.append({*letter, '\0'});
    TemporaryFolder wine;
    ::setenv("WINEPREFIX", wine.path.c_str(), 1);
    // Ask only after WINEPREFIX is set, so that the answer lies in the temporary prefix and not in
    // the player's own.
    const Path local_data = platform::windows_folder(platform::WindowsFolder::local_data);
    std::filesystem::create_directories(local_data);
    const Path own = "games/openttd/release-2/config";
    // is_named tells whether the text should hold the older folder back, and so also how many
    // items should wait: 1 or 0.
    struct Case { Path file; std::string text; bool is_named; };
    for (auto& [file, text, is_named] : {
             Case{own / "game.conf", folder, true},
             {own / "game.log", folder, false},               // names each version in turn
             {own / "game.conf", "saves = /games/openttd/release-2/saves", false},
             {local_data.parent_path() / "LocalLow/Game/game.dat", wide, true}}) {
        CAPTURE(file);
        Killed player;
        const auto left = install(player.game / "release-1", "1"), today = install(player.game / "release-2", "2");
        // Both versions have this save with the same content, so the older one would go as a
        // second copy if no file named its folder.
        for (auto& version : {left, today}) write_file(version.root / "saves/1.sav", "mine");
        std::filesystem::create_directory(left.root / "screenshots");
        // A path under the Wine prefix is absolute, and operator/ then drops player.path. So the
        // last case is written into the prefix and not into the player's folder.
        write_file(player.path / file, text);
        player.list(left.root, Kind::original, left.files);
        player.remember(today);
        CHECK(player.start() == is_named);
        CHECK_FALSE(std::filesystem::exists(left.executable));
        // The empty folder counts too: a game that is told to save there may need it to exist.
        for (auto name : {"saves/1.sav", "screenshots"}) CHECK(std::filesystem::exists(left.root / name) == is_named);
        std::filesystem::remove(player.path / file);          // the game has forgotten it
        CHECK(player.start() == 0);
        CHECK_FALSE(std::filesystem::exists(left.root));
    }
    ::unsetenv("WINEPREFIX");
}

TEST_CASE("whoever quits does not wait until an earlier version is cleared away") {
    Killed player;
    const auto left = install(player.game / "release-1", "1"), today = install(player.game / "release-2", "1");
    // The fifty empty folders and the fifty files that both versions share give clearing two long
    // stretches, so that a stop can fall into the middle of either.
    for (int i = 0; i < 50; ++i) {
        std::filesystem::create_directories(left.root / fmt::format("empty/{}", i));
        for (auto& version : {left, today}) write_file(version.root / fmt::format("mods/{}", i), "mine");
    }
    player.listed.items[left.root] = given_up(left);
    player.remember(today);
    // Written here and not by start(), which hands over no stop token.
    REQUIRE(store::write_state_file(player / "unfinished-v1.json", player.listed, 1'000'000));
    for (const char* place : {"mods", "empty"}) {
        std::stop_source quitting;
        int removed = 0;
        // The hook sees each step and lets it pass by returning an empty Failure. At the third
        // removal in the chosen folder it asks for the stop; a count that is still 3 afterwards
        // shows that no fourth was tried.
        files::interfere([&](files::Step step, const Path& path) {
            if (step == files::Step::remove && path.parent_path() == left.root / place && ++removed == 3)
                quitting.request_stop();
            return files::Failure();
        });
        Store store{Rank::core, "Library busy.", app::load(player.path).value()};
        finish_leftovers(store, quitting.get_token());
        // The hook refers to removed and quitting, which end with this round, so it must be taken
        // away before they do.
        files::interfere({});
        CHECK(removed == 3);
    }
    CHECK(player.start() == 0);                               // the next start goes on with it
    CHECK_FALSE(std::filesystem::exists(left.root));
}

TEST_CASE("second copies go also where the package's folder bears the version") {
    Killed player;
    // Here the package has a top folder of its own, and the two versions name it differently.
    // boats-1/mods/large must be matched with boats-2/mods/large, while "beside" has the same path
    // in both.
    const auto install_in = [&](const Path& root, const std::string& folder) {
        auto version = install(root, folder, 1, {folder + "/bin/game.exe"});
        version.executable = root / folder / "bin/game.exe";
        for (const Path& file : {root / folder / "mods/large", root / "beside"}) write_file(file, "mine");
        return version;
    };
    const auto left = install_in(player.game / "release-1", "boats-1");
    write_file(left.root / "boats-1/mods/changed", "older");
    player.remember(install_in(player.game / "release-2", "boats-2"));
    player.listed.items[left.root] = given_up(left);
    CHECK(player.start() == 0);
    // Only the file that today's version does not have is left, which also shows that both second
    // copies are gone.
    CHECK(names_of_files(left.root) == std::vector<std::string>{"boats-1/mods/changed"});
}

TEST_CASE("a folder that a game left by a move stays listed as long as the game saves there") {
    Killed player;
    const auto left = install(player.game / "release-1", "1"), today = install(player / "other/openttd/release-2", "1");
    write_file(left.root / "saves/1.sav", "mine");
    // Today's version lies in another library, but its settings still lead into the older folder,
    // so the game goes on writing there.
    write_file(today.root / "game.conf", "saves = " + (left.root / "saves").native());
    player.listed.items[left.root] = given_up(left);
    player.remember(today);
    CHECK(player.start() == 1);                               // so nobody tells the player to delete it
    std::filesystem::remove(today.root / "game.conf");
    // Here 0 means that the folder is no longer listed. Its save has no twin in today's version
    // and stays on disk.
    CHECK(player.start() == 0);
    CHECK(text_in(left.root / "saves/1.sav") == "mine");      // the disk that the game is on now may fail
}

TEST_CASE("a world from before a restored backup stays whole, and what is the same as today goes") {
    Killed player;
    const auto left = install(player.game / "release-1", "1");
    auto today = install(player.game / "release-2", "2");
    // This marks today's version as one into which a backup was restored. Its files may then be
    // older than those in the folder that was given up.
    today.restored_at = 1;
    for (auto& version : {left, today})
        for (const char* name : {"world/region1", "mods/large", "1.sav"}) write_file(version.root / name, "same");
    write_file(left.root / "world/index", "day 9");
    // One file of the world differs, so region1 stays as well though it is the same in both: the
    // parts of a world are of use only together. mods/large and 1.sav have no such neighbour and
    // go.
    write_file(today.root / "world/index", "day 1");
    player.remember(today);
    player.listed.items[left.root] = given_up(left);
    CHECK(player.start() == 0);
    CHECK(names_of_files(left.root) == std::vector<std::string>{"world/index", "world/region1"});

    // This version holds the same world, complete, and the library keeps it beside today's. The
    // older folder therefore has nothing of its own left.
    auto retained = install(player.game / "release-3", "1");  // the player can go back to that world
    for (const char* name : {"world/index", "world/region1"})
        write_file(retained.root / name, text_in(left.root / name));
    REQUIRE(put_game(*library::load_local_library(player.path).value(), "openttd", {{today, {retained}}}));
    // The start before has taken the folder off the list, so it has to be listed again.
    player.listed.items[left.root] = given_up(left);
    CHECK(player.start() == 0);
    CHECK_FALSE(std::filesystem::exists(left.root));
}

TEST_CASE("a launcher that is killed leaves nothing half done in the player's own folders") {
    bool was_killed = true;
    // Each round begins with new folders and is killed one step later than the last. The loop ends
    // with the first round that runs to its end.
    for (int step = 1; was_killed; ++step) {
        Killed player;
        player.remember(install(player.game / "release-1", "1"));
        const Path chosen = player / "chosen", desktop = player / "Desktop";
        for (const Path& folder : {chosen, desktop}) std::filesystem::create_directory(folder);
        was_killed = killed_at(step, [&] {
            // Both lead into the temporary folder, so that the shortcut lands on the Desktop made
            // above.
            for (auto name : {"HOME", "XDG_CONFIG_HOME"}) ::setenv(name, player.path.c_str(), 1);
            Store store{Rank::core, "Library busy.", app::load(player.path).value()};
            (void)saves::write_export_file(store, chosen / "saves.zip", "all", "zip");
            commands::States states;
            states.add(store);
            ask(states, "change_library_shortcut",
                R"({"gameId":"openttd","location":"desktop","action":"create"})");
        });
        Store next{Rank::core, "Library busy.", app::load(player.path).value()};
        finish_leftovers(next);
        CAPTURE(step);
        // A name that begins with a dot is taken for a file that was not finished. None may be
        // left after the next start, wherever the kill fell.
        for (const Path& folder : {chosen, desktop})
            for (auto& file : std::filesystem::directory_iterator(folder))
                CHECK_FALSE(file.path().filename().native().starts_with('.'));
        // A killed round may have neither the export nor the shortcut; only the one that ran
        // through must have both.
        if (was_killed) continue;
        CHECK(text_in(chosen / "saves.zip") == "all");
        CHECK_FALSE(std::filesystem::is_empty(desktop));
    }
}

TEST_CASE("from a full disk a file gets out to another one, and what could not come to count is refused at once") {
    Profile player;
    const TemporaryFolder elsewhere;
    // Only writes inside the player's folder fail, as on a full disk. The other folder still takes
    // files.
    files::interfere([&](files::Step step, const Path& path) {
        const bool is_full = step == files::Step::write && files::path_inside(player.folder.path, path);
        return is_full ? std::make_error_code(std::errc::no_space_on_device) : files::Failure();
    });
    // The stage cannot be listed on the full disk, and so it is refused before anything is made.
    // The folder is found empty at the end.
    CHECK_FALSE(Scratch::make(player.store, elsewhere.path, "stage-"));
    {
        // reserve() succeeds where make() fails, so a file can still be saved to another disk. It
        // is removed when leaving goes out of scope.
        const auto leaving = Scratch::reserve(player.store, elsewhere.path, ".tmp");
        REQUIRE(leaving);
        write_text(leaving->path, "half");
    }
    files::interfere({});
    CHECK(std::filesystem::is_empty(elsewhere.path));
}

TEST_CASE("a damaged list is set aside, and a new one begins") {
    Killed player;
    const Path list = player / "unfinished-v1.json";
    // One text is broken JSON, the other is sound but of a version that is not read. Both are
    // treated alike.
    for (auto damaged : {"{", R"({"version": 2, "items": {}})"}) {
        write_text(list, damaged);
        Store store{Rank::core, "Library busy.", app::load(player.path).value()};
        finish_leftovers(store);
        const auto scratch = Scratch::make(store, player.game, "stage-");
        REQUIRE(scratch);
        CHECK(store::read_state_file<LeftoverDocument>(list, 1'000'000)->items.contains(scratch->path));
        // The damaged text must turn up unchanged in another file beside the list, not be
        // overwritten.
        CHECK(std::ranges::any_of(std::filesystem::directory_iterator(player.path), [&](auto& entry) {
            return entry.is_regular_file() && entry.path() != list && text_in(entry.path()) == damaged;
        }));
    }
}

TEST_CASE("a list that is out of reach stops nothing and stays as it is") {
    Killed player;
    // A folder in the list's place can be neither read nor written as a file.
    std::filesystem::create_directory(player / "unfinished-v1.json");
    Store store{Rank::core, "Library busy.", app::load(player.path).value()};
    finish_leftovers(store);
    std::optional<Path> used;
    {
        // The scratch folder is still given out though it cannot be listed, and its own end
        // removes it. The path is copied because it is needed after that.
        const auto scratch = Scratch::make(store, player.game, "stage-");
        REQUIRE(scratch);
        used = scratch->path;
        CHECK(std::filesystem::is_empty(*used));
    }
    CHECK_FALSE(std::filesystem::exists(*used));
    CHECK(std::filesystem::is_directory(player / "unfinished-v1.json"));
}
