/*
 * Lays out versions of a game in temporary folders and checks what moves from the old ones to the
 * next, or from a folder the player chose to a fresh install. A Version writes its packaged files
 * and records their digests and sizes; what a test writes afterwards differs from that record and
 * so counts as changed or added. The carry helper copies and then verifies that the sources stayed
 * as they were. The tests read the result in the new folder, where a dash stands for a file that
 * is not there.
 */
#include "base/digest.h"
#include "downloads/adoption.h"
#include "downloads/user_files.h"
#include "support/folder.h"
#include <doctest/doctest.h>
#include <map>

using namespace downloads;

namespace {

// A version of a game on the disk: what its package brought, and what came later.
struct Version {
    // Writes each packaged file and records it from the same content, so a new Version matches its
    // own package exactly. The executable is kept as a full path, the files as paths relative to
    // the root.
    explicit Version(const Path& root, std::string executable, std::map<std::string, std::string> packaged)
        : root(root), staged{root / executable, {}} {
        for (auto& [path, content] : packaged) {
            write(path, content);
            staged.files.push_back({path, sha256_hex(content), content.size()});
        }
    }
    // Leaves the recorded package as it is. Writing over a packaged file therefore makes it a
    // changed one, and writing a new path makes it the player's own.
    void write(const std::string& path, std::string_view content) {
        std::filesystem::create_directories((root / path).parent_path());
        write_text(root / path, content);
    }
    std::string read(const std::string& path) const {
        return std::filesystem::exists(root / path) ? text_in(root / path) : "-";
    }
    // The flags that follow these three members keep their defaults; a test that needs one sets it
    // on the copy it gets here.
    GameFiles files() const { return {root, staged.executable, staged.files}; }

    Path root;
    StagedInstall staged;
};

// Whether all came along that could.
Result<bool> carry(const std::vector<GameFiles>& old, const GameFiles& next, const archive::Progress& progress = {}) {
    const Carried carried = TRY(carry_user_files(old, next, progress));
    // Has to come after the copy, so that what was written to the old folders in the meantime can
    // still turn the result into an error.
    TRY(ensure_unchanged(carried));
    return carried.is_whole;
}

}

TEST_CASE("the player's own files and changed settings move on to the next version") {
    TemporaryFolder folder;
    // The program moves from the root into bin/, so what lay beside it has to arrive under bin/
    // too: saves/1.sav becomes bin/Saves/1.sav, in the spelling of the new package's folder.
    Version old(folder / "old", "Game.exe",
                {{"Game.exe", "1"},
                 {"data/level", "1"},
                 {"data/all.mpk", "1"},
                 {"game.ini", "1"},
                 {"video.INI", "1"},
                 {"gone.cfg", "1"},
                 {"cards/1.mcr", "blank"}});
    Version next(folder / "new", "bin/Game.exe",
                 {{"bin/Game.exe", "2"},
                  {"bin/data/all.mpk", "2"},
                  {"bin/cards/1.mcr", "blank"},
                  {"bin/cards/2.SRM", "blank"},
                  {"bin/data/level", "2"},
                  {"bin/Game.ini", "2"},
                  {"bin/video.INI", "2"},
                  {"bin/Saves/readme", "2"},
                  {"bin/Saves/Auto.sav", "2"},
                  {"bin/keys.cfg/default", "2"}});
    old.write("saves/1.sav", "deep");
    old.write("saves/README", "mine");                        // the new version has such files
    old.write("saves/auto.sav", "deeper");
    old.write("keys.cfg", "mine");                            // and a folder
    // The first card is in both packages and was changed since; the second is new in the next
    // package. Both are saves, so the player's content replaces the blank ones.
    old.write("cards/1.mcr", "deep");
    old.write("cards/2.SRM", "deeper");
    // Changed too, but neither settings nor saves: here the new package's files win.
    for (const char* name : {"data/level", "data/all.mpk"}) old.write(name, "changed");
    old.write("video.INI", "dark");
    old.write("gone.cfg", "kept");
    // Only the copy is the player's. The game.ini beside it is as packaged, so the new Game.ini
    // keeps its content.
    old.write("game.ini.bak", "mine");
    // The setup log is left out only at the top of the folder. A file of the same name deeper down
    // is treated as the player's and moves on.
    old.write(".quellspire-setup.log", "ours");
    old.write("tools/.quellspire-setup.log", "mine");
    old.write("mods/.tolvu-workshop-v1/a/repair-backup-1.rtz", "stays");

    // The result is true although some files stayed behind: those that give way to the new
    // package, the setup log and the workshop's backup do not count as something still to bring.
    CHECK(carry({old.files()}, next.files()) == true);
    for (auto& [path, content] : std::map<std::string, std::string>{{"bin/Saves/1.sav", "deep"},
                                                                    {"bin/Saves/Auto.sav", "deeper"},
                                                                    {"bin/Saves/auto.sav", "-"},
                                                                    {"bin/keys.cfg/default", "2"},
                                                                    {"bin/Saves/readme", "2"},
                                                                    {"bin/Saves/README", "-"},
                                                                    {"bin/cards/1.mcr", "deep"},
                                                                    {"bin/cards/2.SRM", "deeper"},
                                                                    {"bin/data/level", "2"},
                                                                    {"bin/data/all.mpk", "2"},
                                                                    {"bin/Game.ini", "2"},
                                                                    {"bin/game.ini", "-"},
                                                                    {"bin/video.INI", "dark"},
                                                                    {"bin/gone.cfg", "kept"},
                                                                    {"bin/game.ini.bak", "mine"},
                                                                    {"bin/.quellspire-setup.log", "-"},
                                                                    {"bin/tools/.quellspire-setup.log", "mine"},
                                                                    {"bin/mods/.tolvu-workshop-v1", "-"}}) {
        CAPTURE(path);
        CHECK(next.read(path) == content);
    }

    // A link is refused and not followed, and the error names it by its path within the old
    // folder. It is added only now because it makes the whole run fail.
    std::filesystem::create_symlink("/", old.root / "saves/link");
    CHECK(carry({old.files()}, next.files()).error() ==
          Error("Linked user files need manual migration.", "file", "saves/link"));
}

TEST_CASE("settings that their game wrote anew in another spelling move on") {
    TemporaryFolder folder;
    Version old(folder / "old", "Game.exe", {{"Game.exe", "1"}, {"config/game.ini", "1"}, {"config/video.ini", "1"}}),
        next(folder / "new", "Game.exe", {{"Game.exe", "2"}, {"config/game.ini", "2"}, {"config/video.ini", "2"}});
    // The packaged spellings are removed first, so that each setting exists once, under the name
    // the game gave it. GAME.INI is then matched with config/game.ini of the package regardless of
    // case.
    for (const char* name : {"game.ini", "video.ini"}) std::filesystem::remove(old.root / "config" / name);
    old.write("config/GAME.INI", "mine");
    // Another spelling alone is no change: the content is compared with the packaged one, so the
    // new version's default wins.
    old.write("config/Video.ini", "1");                       // as the package had it
    CHECK(carry({old.files()}, next.files()) == true);
    CHECK(next.read("config/game.ini") == "mine");
    CHECK(next.read("config/GAME.INI") == "-");
    CHECK(next.read("config/video.ini") == "2");
}

TEST_CASE("a note that tells the game its release is never an old one") {
    TemporaryFolder folder;
    Version old(folder / "old", "Game.exe", {{"Game.exe", "1"}, {"version.json", "1"}}),
        next(folder / "new", "Game.exe", {{"Game.exe", "2"}, {"version.json", "2"}});
    old.write("version.json", "1, and what the game added");
    GameFiles files = next.files();
    // Named on the new version's side. Its own note stays even though the old one was changed, and
    // the result still counts as whole.
    files.version_note = "version.json";
    CHECK(carry({old.files()}, files) == true);
    CHECK(next.read("version.json") == "2");
}

TEST_CASE("of several earlier versions the newest of each file moves on, with its date") {
    TemporaryFolder folder;
    Version old(folder / "old", "Game.exe", {{"Game.exe", "1"}, {"game.ini", "1"}}),
        again(folder / "again", "Game.exe", {{"Game.exe", "2"}, {"game.ini", "2"}}),
        next(folder / "new", "bin/Game.exe", {{"bin/Game.exe", "2"}, {"bin/game.ini", "2"}});
    // Small numbers give dates a few seconds apart, counted from a moment long past, so they have
    // a clear order and none is ahead of the clock.
    const auto date = [](int number) {
        return std::chrono::file_clock::from_sys(std::chrono::sys_time(std::chrono::seconds(1'000'000'000 + number)));
    };
    const auto write = [&](Version& version, std::string path, std::string content, int when) {
        version.write(path, content);
        // Set after writing, because writing gives the file the current time.
        std::filesystem::last_write_time(version.root / path, date(when));
    };
    write(old, "1.sav", "older", 1), write(again, "1.sav", "newer", 2);
    // The two names differ only in case and count as one file. The newer content arrives once,
    // under the spelling of the version that is listed first.
    write(old, "2.sav", "newer", 4), write(again, "2.SAV", "older", 3);
    write(old, "3.sav", "only", 5), write(again, "4.sav", "only", 6);
    write(old, "game.ini", "newer", 8), write(again, "game.ini", "older", 7);
    constexpr int ahead = 1'100'000'000;                      // written while the clock was wrong: that is no newer one
    // With ahead the date comes to 2'100'000'000 seconds, in the year 2036. Such a date decides
    // nothing, so the version listed first wins in both lines: for 5.sav it has the believable
    // date, for 6.sav the wrong one.
    write(old, "5.sav", "played", 9), write(again, "5.sav", "other", ahead);
    write(old, "6.sav", "played", ahead), write(again, "6.sav", "other", 9);
    std::uint64_t told = 0, all = 0;
    CHECK(carry({old.files(), again.files()}, next.files(), [&](std::uint64_t done, std::uint64_t total) {
        told = done, all = total;
        return Result<>();
    }) == true);
    // Only the chosen files are counted, by their bytes: 5 + 5 + 4 + 4 for the first four saves, 5
    // for game.ini and 6 + 6 for the last two make 35.
    CHECK(told == 35);
    CHECK(all == 35);
    for (auto& [name, content] : std::map<std::string, std::string>{
             {"1.sav", "newer"}, {"2.sav", "newer"}, {"3.sav", "only"}, {"4.sav", "only"}, {"game.ini", "newer"},
             {"5.sav", "played"}, {"6.sav", "played"}})
        CHECK(next.read("bin/" + name) == content);
    CHECK(next.read("bin/2.SAV") == "-");
    // The date moves with the content, so a later update can again tell which file is the newest.
    CHECK(std::filesystem::last_write_time(next.root / "bin/1.sav") == date(2));
    CHECK(std::filesystem::last_write_time(next.root / "bin/game.ini") == date(8));
}

TEST_CASE("where one earlier version has a file and another a folder, the newer of them moves on") {
    for (const bool is_folder_newer : {true, false}) {
        TemporaryFolder folder;
        Version old(folder / "old", "Game.exe", {{"Game.exe", "1"}}),
            again(folder / "again", "Game.exe", {{"Game.exe", "2"}}),
            next(folder / "new", "Game.exe", {{"Game.exe", "2"}});
        // This file and the folder Save of the other version have the same name but for case, so
        // only one of them can move on. save.bak merely begins alike and is not part of the
        // conflict.
        old.write("save", "one file");
        again.write("Save/slot1", "a folder");
        again.write("Save/slot2", "a folder");
        again.write("save.bak", "mine");
        // Two hours back, so that the folder's later file, at one hour after this, still lies in
        // the past.
        const auto date = std::filesystem::last_write_time(old.root / "save") - std::chrono::hours(2);
        std::filesystem::last_write_time(old.root / "save", date);
        std::filesystem::last_write_time(again.root / "Save/slot1", date - std::chrono::hours(2));
        // The folder is as new as its newest file. With slot1 two hours older than the single
        // file, slot2 alone decides: one hour later lets the folder win, one hour earlier lets the
        // file win.
        std::filesystem::last_write_time(again.root / "Save/slot2",
                                         date + std::chrono::hours(is_folder_newer ? 1 : -1));
        // The newer version is listed last each time, so it cannot win by its place in the list.
        // The name that arrives is spelled as in the version listed first, though that one's
        // content loses.
        const auto carried = is_folder_newer ? carry({old.files(), again.files()}, next.files())
                                             : carry({again.files(), old.files()}, next.files());
        CHECK(carried);
        CHECK(next.read("save.bak") == "mine");
        if (is_folder_newer) CHECK(next.read("save/slot1") + next.read("save/slot2") == "a foldera folder");
        else CHECK(next.read("Save") == "one file");
    }
}

TEST_CASE("a save that is written during the update is not left behind") {
    TemporaryFolder folder;
    Version old(folder / "old", "Game.exe", {{"Game.exe", "1"}}), next(folder / "new", "Game.exe", {{"Game.exe", "2"}});
    old.write("saves/1.sav", "deep");
    // Two ways to miss something: the file being copied changes, or another one appears beside it
    // after the folder was listed.
    for (std::string written : {"saves/1.sav", "saves/2.sav"}) {
        // Called at the steps of file operations. Returning an empty Failure lets the step itself
        // go on, so the only disturbance is the write into the old folder.
        files::interfere([&](files::Step, const Path& path) {
            if (path.filename() == "1.sav") old.write(written, "deeper");
            return files::Failure();
        });
        const auto carried = carry({old.files()}, next.files());
        // The hook refers to variables of this loop, so it must be gone before they are, and
        // before the cleanup below touches files.
        files::interfere({});
        REQUIRE_FALSE(carried);
        CHECK(carried.error().text ==
              "Could not read " + written + ". Close any program using it and retry the update.");
        // Empties the target, so the second round does not meet the saves of the first.
        std::filesystem::remove_all(next.root / "saves");
    }
}

TEST_CASE("an update waits for the player where he has very much, a game that he installs anew does not") {
    TemporaryFolder folder;
    Version old(folder / "old", "Game.exe", {{"Game.exe", "1"}}), next(folder / "new", "Game.exe", {{"Game.exe", "2"}});
    old.write("1.sav", "deep");
    old.write("mods/movie", ""), old.write("mods/list", "of a movie");
    GameFiles files = old.files();
    // Refers to files, so the flag set further down takes effect in the next call.
    const auto bring = [&] { return carry({files}, next.files()); };
    // Makes the file 128 GiB larger than the free space of the disk. It is only given that size,
    // not filled, so on a file system with sparse files it takes up next to nothing.
    std::filesystem::resize_file(old.root / "mods/movie", *files::disk_space(folder.path).free + (1ull << 37));
    CHECK(bring().error().text == "User data exceeds the automatic migration limit.");
    // With this set, too much data is no error: what fits is brought, and the result is false to
    // tell that something remained.
    files.may_stay = true;
    CHECK(bring() == false);                                  // there is more to bring, once the disk has room
    CHECK(next.read("1.sav") == "deep");
    CHECK(next.read("mods/list") == "-");                     // half a mod is none
    // Removed to show that a second run brings the save again, and not only what was left out the
    // first time. Without the movie the whole folder fits.
    std::filesystem::remove(next.root / "1.sav");
    std::filesystem::remove(old.root / "mods/movie");
    CHECK(bring() == true);
    CHECK(next.read("1.sav") == "deep");
}

TEST_CASE("what lies in the game's folder lies in it again, and the rest where it was") {
    // In both cases the game's folder is Game-1, also when the program lies one level deeper in
    // bin. A save in it follows to Game-2, while shots lies outside and keeps its path.
    for (const std::string program : {"Game.exe", "bin/Game.exe"}) {
        TemporaryFolder folder;
        Version old(folder / "old", "Game-1/" + program, {{"Game-1/" + program, "1"}});
        Version next(folder / "new", "Game-2/" + program, {{"Game-2/" + program, "2"}});
        old.write("Game-1/save", "a");
        old.write("shots/1.png", "b");
        CHECK(carry({old.files()}, next.files()) == true);
        CHECK(next.read("Game-2/save") == "a");
        CHECK(next.read("shots/1.png") == "b");
        CHECK(next.read("Game-1/save") == "-");
    }
}

TEST_CASE("settings and saves stay the player's when a version brings such files for the first time") {
    TemporaryFolder folder;
    // The package brings an empty scores.dat in both versions, while the other files written below
    // are not in the old package at all.
    Version old(folder / "old", "Game.exe", {{"Game.exe", "1"}, {"scores.dat", ""}});
    Version next(folder / "new", "Game.exe",
                 {{"Game.exe", "2"},
                  {"settings.ini", "2"},
                  {"boats.sav", "2"},
                  {"levels.json", "2"},
                  {"scores.dat", ""}});
    for (const char* name : {"settings.ini", "boats.sav", "levels.json", "scores.dat"}) old.write(name, "mine");
    GameFiles files = old.files();
    SUBCASE("what he has now") {}
    // doctest runs the whole test once for each subcase, so each run starts with fresh folders and
    // its own value of the flag.
    SUBCASE("what he had before") { files.only_adds = true; }
    // With only_adds the new package's settings and save are not replaced, and since the player's
    // stay behind, the result is false. levels.json is neither a setting nor a save: it gives way
    // in both runs and does not affect the result.
    CHECK(carry({files}, next.files()) == !files.only_adds);
    CHECK(next.read("settings.ini") == (files.only_adds ? "2" : "mine"));
    CHECK(next.read("boats.sav") == (files.only_adds ? "2" : "mine"));
    CHECK(next.read("levels.json") == "2");
    // A packaged file that is empty holds nothing to protect, so the player's content takes its
    // place even when files may only be added.
    CHECK(next.read("scores.dat") == "mine");
}

TEST_CASE("a list of games that an emulator's own update brought does not outlive it") {
    TemporaryFolder folder;
    // The number serves as the folder's name and as the content of the program and the list, so
    // the two versions differ in both files. keys.ini is the same in each.
    const auto version = [&](const std::string& number) {
        return Version(folder / number, "Game.exe",
                       {{"Game.exe", number}, {"resources/games.yaml", number}, {"keys.ini", "plain"}});
    };
    Version old = version("1"), next = version("2");
    old.write("resources/games.yaml", "changed");
    old.write("keys.ini", "mine");
    bool is_updated = false;
    SUBCASE("changed by the player") {}
    SUBCASE("changed by an update") {
        // A program that no longer matches its package shows that the game was updated in place.
        // The changed list is then taken for part of that update, not for the player's work.
        old.write("Game.exe", "1.1");
        is_updated = true;
    }
    CHECK(carry({old.files()}, next.files()) == true);
    CHECK(next.read("resources/games.yaml") == (is_updated ? "2" : "changed"));
    // The old list is not lost after such an update: it is set aside as a backup, while the new
    // version's list is used.
    CHECK(next.read("repair-backups/1/resources/games.yaml.tolvu-backup") == (is_updated ? "changed" : "-"));
    CHECK(next.read("keys.ini") == "mine");
}

TEST_CASE("files from before a restored backup never mix with it in one folder") {
    TemporaryFolder folder;
    // Both old versions have the same layout, so a file of one would land in the folders of the
    // other if nothing kept them apart.
    Version restored(folder / "restored", "Game-1/bin/Game.exe", {{"Game-1/bin/Game.exe", "1"}}),
        left(folder / "left", "Game-1/bin/Game.exe", {{"Game-1/bin/Game.exe", "1"}}),
        next(folder / "new", "Game-2/bin/Game.exe", {{"Game-2/bin/Game.exe", "2"}});
    restored.write("Game-1/worlds/one/index.dat", "day 1");
    restored.write("Game-1/saves/deep/1.sav", "day 1");
    restored.write("Game-1/first.png", "day 1");
    for (const char* name : {"worlds/one/region9.dat", "worlds/one/deeper/2.dat", "worlds/two/index.dat", "saves/2.sav",
                             "second.png", "bin/log.txt"})
        left.write(std::string("Game-1/") + name, "day 9");
    GameFiles files = left.files();
    files.only_adds = files.may_stay = files.keeps_apart = true;
    // The restored version comes first and moves in full; the other may only add to it. False,
    // because some of its files have to stay behind.
    CHECK(carry({restored.files(), files}, next.files()) == false);
    // worlds/one and saves exist in the restored version, so nothing is added to them, neither
    // deeper down nor beside a save that lies deeper itself. worlds/two is new and comes along.
    // The game's own folder and the program's bin are exempt, so single files are still added
    // there.
    for (auto& [name, content] : std::map<std::string, std::string>{{"worlds/one/index.dat", "day 1"},
                                                                    {"worlds/one/region9.dat", "-"},
                                                                    {"worlds/one/deeper/2.dat", "-"},
                                                                    {"worlds/two/index.dat", "day 9"},
                                                                    {"saves/deep/1.sav", "day 1"},
                                                                    {"saves/2.sav", "-"},
                                                                    {"second.png", "day 9"},
                                                                    {"bin/log.txt", "day 9"}}) {
        CAPTURE(name);
        CHECK(next.read("Game-2/" + name) == content);
    }
}

TEST_CASE("a folder is taken over only when it has the reviewed package") {
    TemporaryFolder folder;
    const std::map<std::string, std::string> package = {{"Game-2/Game.exe", "2"}, {"Game-2/game.cfg", "2"}};
    // Rebuilds the new version for each try, so files from an earlier one cannot make it pass. It
    // gives back the two files' contents joined, or the error's text.
    auto adopt = [&](const Path& chosen) {
        std::filesystem::remove_all(folder / "new");
        Version next(folder / "new", "Game-2/Game.exe", package);
        auto adopted = adopt_existing_folder(chosen, next.root, next.staged);
        return adopted ? next.read("Game-2/save") + next.read("Game-2/game.cfg") : adopted.error().text;
    };
    Version own(folder / "own", "Game-2/Game.exe", package);
    own.write("Game-2/save", "deep ");
    own.write("Game-2/game.cfg", "dark");
    CHECK(adopt(own.root) == "deep dark");
    // The folder inside works as well as the one around it: the package's Game-2 is matched with
    // the chosen folder itself.
    CHECK(adopt(own.root / "Game-2") == "deep dark");
    CHECK(adopt("/") == "Choose the existing game's folder inside the drive.");
    // A changed game.cfg was accepted above, but a changed program means another version. The
    // check after it shows that the player's folder keeps its save when it is refused.
    own.write("Game-2/Game.exe", "1");
    CHECK(adopt(own.root).starts_with("The selected folder does not match"));
    CHECK(own.read("Game-2/save") == "deep ");
}

TEST_CASE("a game is taken over by any folder that has all of its package, however deep its program lies") {
    TemporaryFolder folder;
    const std::map<std::string, std::string> package = {{"Game-2/bin/Game.exe", "2"}, {"Game-2/readme", "2"}};
    Version own(folder / "own", "Game-2/bin/Game.exe", package);
    own.write("Game-2/worlds/1", "deep");
    // The readme lies outside bin, so choosing bin leaves part of the package out, although the
    // program is there. An empty path chooses the outermost folder.
    for (auto [chosen, has_all] : {std::pair("", true), {"Game-2", true}, {"Game-2/bin", false}}) {
        CAPTURE(chosen);
        std::filesystem::remove_all(folder / "new");
        const Version next(folder / "new", "Game-2/bin/Game.exe", package);
        CHECK(adopt_existing_folder(own.root / chosen, next.root, next.staged).has_value() == has_all);
        CHECK(next.read("Game-2/worlds/1") == (has_all ? "deep" : "-"));
    }
}

TEST_CASE("taking over a folder tells how far it is, and can be stopped") {
    TemporaryFolder folder;
    const std::map<std::string, std::string> package = {{"Game.exe", "1"}, {"data", std::string(20'000'000, 'x')}};
    const Version own(folder / "own", "Game.exe", package), next(folder / "new", "Game.exe", package);
    std::uint64_t told = 0;
    const auto adopted = adopt_existing_folder(own.root, next.root, next.staged,
                                               [&](std::uint64_t done, std::uint64_t total) -> Result<> {
        told = done;
        // One byte for Game.exe and 20'000'000 for data.
        CHECK(total == 20'000'001);
        if (done > 5'000'000) return fail("Paused.");
        return {};
    });
    CHECK(adopted.error().text == "Paused.");
    // Refusing to go on after 5'000'000 bytes must stop the work soon: the last report may be less
    // than 2'000'000 past that mark, so progress has to be told within a large file and not only
    // after it.
    CHECK(told < 7'000'000);
}
