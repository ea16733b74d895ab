/*
 * Covers the way from a game to the contents of its saves: which folders are searched, which files
 * in them are found, and how a found file is read. The search has limits on depth, links, number
 * of files and effort. Reading goes through a SaveReads that the caller keeps between calls, so
 * that an unchanged file is not read twice.
 */
#include "achievements/save_reads.h"
#include "achievements/save_search.h"
#include "library/records.h"
#include "support/installation.h"
#include <doctest/doctest.h>
#include <fmt/format.h>
#include <sys/stat.h>

using namespace achievements;
namespace fs = std::filesystem;

TEST_CASE("saves are found by their names, two folders deep and never through a link") {
    const TemporaryFolder folder;
    // File patterns ignore case, but the names of skipped folders do not: "mods" is passed over
    // and "Mods" is searched. The file in one/two is at the greatest depth, and the one in "three"
    // is beyond it. Folders beginning with a dot or a tilde and "backups" are skipped too.
    for (auto name : {"save1.dat", "SAVE2.DAT", "FILE1.JSON", "save.bak", "one/two/save3.dat", "one/two/three/save4.dat",
                      "mods/save5.dat", "Mods/save6.dat", ".old/save7.dat", "backups/save8.dat", "~romhacks/save9.dat"})
        write_file(folder / name, "save");
    // This name matches the pattern but is not valid UTF-8, and it is left out of the result.
    write_file(folder / "save\xff.dat", "save");
    fs::create_symlink("save1.dat", folder / "save-link.dat");
    fs::create_directory_symlink("one", folder / "linked");
    ::mkfifo((folder / "save-pipe.dat").c_str(), 0600);

    std::set<files::Path> found;
    find_saves(folder.path, {"save*.dat", "file1.json"}, found);
    CHECK(found == std::set<files::Path>{folder / "save1.dat", folder / "SAVE2.DAT", folder / "FILE1.JSON",
                                         folder / "one/two/save3.dat", folder / "Mods/save6.dat"});
    found.clear();
    // A link is refused even as the folder to start from, with a pattern that matches everything.
    find_saves(folder / "linked", {"*"}, found);
    CHECK(found.empty());

    // More matching files than the limit allows, so the set must stop at exactly most_saves.
    for (int i = 0; i < 70; ++i) write_text(folder / fmt::format("save-{}.dat", i), "save");
    find_saves(folder.path, {"save*.dat"}, found);
    CHECK(found.size() == most_saves);
}

TEST_CASE("a folder with very many files costs no more than a small one, however they are spread") {
    const TemporaryFolder folder;
    for (auto name : {"one", "two", "three"}) {
        write_file(folder / name / "save.dat", "save");
        // Three folders with 1025 files each. The effort is limited for the whole search and not
        // for each folder, so at most one of the three saves is reached. Which one, if any,
        // depends on the order in which the file system lists them.
        for (int i = 0; i < 1'024; ++i) write_text(folder / name / std::to_string(i), "");
    }
    std::set<files::Path> found;
    find_saves(folder.path, {"save.dat"}, found);
    CHECK(found.size() <= 1);                                 // nobody looked into the others
}

TEST_CASE("the folder that the player chose takes the place of all others") {
    const files::Path chosen = "/saves";
    const library::Entry entry{.now = {.executable = "/games/omw/openmw.exe", .working_directory = "/games/omw"}};
    // The entry has a folder of its own, but the chosen one is the sole answer.
    CHECK(save_folders_for_game("openmw", &chosen, &entry) == std::vector{chosen});
    // The program's folder and the working folder are the same here and are listed once.
    CHECK(save_folders_for_game("starship", nullptr, &entry) == std::vector<files::Path>{"/games/omw"});
    ::setenv("USERPROFILE", R"(/home\robin)", 1);
    // The backslash in USERPROFILE has become a separator, so the path can be used on this system
    // too.
    CHECK(save_folders_for_game("openmw", nullptr, &entry) ==
          std::vector<files::Path>{"/games/omw", "/home/robin/Documents/My Games/OpenMW/saves"});
    ::unsetenv("USERPROFILE");
}

TEST_CASE("a save folder that was chosen in a version of the game follows to the present one") {
    library::Entry entry{.relocated_roots = {{"/old/doom/release-1", "/games/doom/release-1"}}};
    // Nothing is managed yet, so there is no present version to follow to.
    CHECK(present_save_folder("/games/doom/release-1/saves", &entry) == "/games/doom/release-1/saves");
    entry.now.managed.emplace().current.root = "/games/doom/release-2";
    // The second path takes two steps: the relocated root leads from /old/doom/release-1 to
    // /games/doom/release-1, and from there it goes to the current release-2. The parent folder
    // and an unrelated folder lie in no version and stay as they are.
    for (auto [chosen, present] : {std::pair("/games/doom/release-1/saves", "/games/doom/release-2/saves"),
                                   std::pair("/old/doom/release-1/saves", "/games/doom/release-2/saves"),
                                   std::pair("/games/doom/release-2/saves", "/games/doom/release-2/saves"),
                                   std::pair("/games/doom", "/games/doom"), std::pair("/saves", "/saves")})
        CHECK(present_save_folder(chosen, &entry) == present);
}

TEST_CASE("a save is read once, and never while it is no ordinary file of its size") {
    const TemporaryFolder folder;
    SaveReads reads;
    const auto read = [&](const char* name, const char* adapter = "mania-achievements") {
        const auto save = read_found_save(folder / name, adapter, reads);
        return save ? fmt::format("{} reached", (*save)->readings->at(0).at("native0")) : save.error().text;
    };
    const std::string unusual = "Save is empty, linked, or exceeds the 64 MiB reader limit.";
    write_text(folder / "empty", "");
    // One byte less than the format's 1024.
    write_text(folder / "short", std::string(1023, '\0'));
    write_text(folder / "huge", "");
    // 64 * 1024 * 1024 + 1, one byte over the limit. Resizing sets the size without writing all
    // that data.
    fs::resize_file(folder / "huge", 67'108'865);
    fs::create_symlink("short", folder / "link");
    ::mkfifo((folder / "pipe").c_str(), 0600);
    CHECK(read("missing") == "Save file is unavailable.");
    // The pipe has to be turned away before anything reads from it, since opening it for reading
    // would wait for a writer. The dot is the folder itself.
    for (auto name : {"empty", "huge", "link", "pipe", "."}) CHECK(read(name) == unusual);
    CHECK(read("short") == "This file's size does not match the selected game's save format.");
    CHECK(reads.empty());

    const auto save = folder / "save";
    write_text(save, std::string(1024, '\0'));
    CHECK(read("save") == "0 reached");
    const auto written = fs::last_write_time(save);
    write_text(save, "\1" + std::string(1023, '\0'));
    // Size and date are now the same as before while the first byte differs. The old answer of 0
    // shows that those two decide whether a file is read again.
    fs::last_write_time(save, written);
    CHECK(read("save") == "0 reached");                       // nobody looked into it again
    // The smallest step in the date is enough to have the file read anew.
    fs::last_write_time(save, written + std::chrono::nanoseconds(1));
    CHECK(read("save") == "1 reached");
    write_text(save, "\2" + std::string(1023, '\0'));
    CHECK(read("save") == "Unsupported Sonic Mania achievement value.");
    // A file has one record, however often it has changed.
    CHECK(reads.size() == 1);
}
