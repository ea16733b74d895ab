/*
 * Exercises the library commands as a page calls them: importing, verifying, going back a version,
 * uninstalling, removing and merging backups. Some cases talk to a launcher process through
 * `Collector`; others use `Profile`, which lets the test reach the library state directly.
 * `install` lays out a game and records a hash for each engine file, and by these hashes verifying
 * and uninstalling tell unchanged files from edited ones. Several cases break off a change midway,
 * by a kill or a full disk, and check that what is stored still fits the files.
 */
#include "json/read.h"
#include "library/installation.h"
#include "library/launch_target.h"
#include "support/killed.h"
#include "support/player.h"
#include "support/profile.h"
#include "support/program.h"
#include <doctest/doctest.h>
#include <fmt/format.h>
#include <thread>

using namespace library;

namespace {

const std::string game = "freedoom-1", named = R"({"gameId":"freedoom-1"})";

// Writes the files first, hashes them as they lie on disk, and only then records the version. The
// program's content is its own root path, so two releases never share a hash and a mix-up between
// them would show. Calling it again for another release turns the one before into the previous
// version.
void install(State& library, const Path& root, std::uint64_t release) {
    InstalledVersion version{.root = root,
                             .executable = write_program(root / "Doom.exe", root.native()),
                             .version = fmt::format("v{}", release),
                             .release_id = release};
    for (auto name : {"game.ini", "readme.txt", "levels.wad"}) write_text(root / name, "as installed");
    for (auto name : {"Doom.exe", "game.ini", "readme.txt", "levels.wad"})
        version.files.push_back(
            {name, files::sha256_file(root / name).value(), std::filesystem::file_size(root / name)});
    CHECK(record_managed_installation(library, game, "Freedoom", std::move(version)));
}

// The counts cover recorded engine files alone. A save is not among them, so it adds to neither
// number.
std::string uninstalled(int removed, int kept) {
    return fmt::format("\"Removed {} unchanged engine files. Preserved saves, unknown files and {} changed engine "
                       "files in the game folders.\"", removed, kept);
}

// A game that was installed before this start, with the player's save and settings in it.
struct Collector : Player {
    Path first = data() / "games" / game / "release-1", second = data() / "games" / game / "release-2";

    Collector() {
        // The launcher is stopped while this process writes the library, and started again to read
        // what was written.
        launcher.reset();
        auto library = load_local_library(data()).value();
        install(*library, first, 1);
        install(*library, second, 2);
        // `save.dat` is in no list of files, while `game.ini` is recorded and now differs. The
        // first must therefore go unmentioned, and the second be reported as changed and kept.
        write_text(second / "save.dat", "level 9");
        write_text(second / "game.ini", "mine");
        start();
    }
    // Queues the answer for the next file dialog, so call it before the command that opens one.
    void picks(const Path& path) { launcher->say(fmt::format(R"({{"dialog":{}}})", json::compact(path.native()))); }
    void cancels() { launcher->say(R"({"dialog":null})"); }
    std::string entries() {
        auto snapshot = json::read<json::Value>((*this)("snapshot", R"({"includeReleases":false})"));
        return json::compact(*snapshot->find("entries"));
    }
};

}

TEST_CASE("a program joins the library, is checked, and leaves it without losing a file") {
    Collector player;
    const Path tool = write_program(player.home / "tools/Tool.exe");
    CHECK(player("import_executable", R"({"title":" "})") == "! Give your game a title.");
    CHECK(player("import_executable", R"({"gameId":"unheard-of"})") == "! Unknown game.");
    player.cancels();
    // A cancelled dialog answers null, which is no error and adds nothing.
    CHECK(player("import_executable", R"({"title":"Tool"})") == "null");
    player.picks(player.home / "tools");
    CHECK(player("import_executable", R"({"title":"Tool"})") == "! Choose a Windows .exe file.");
    player.picks(tool);
    const auto view = json::read<json::Value>(player("import_executable", R"({"title":" Tool "})")).value();
    // The launcher makes up the identifier for a game given by title alone, so it has to be read
    // from the reply.
    const std::string id = *view.find<std::string>("gameId"), tool_named = fmt::format(R"({{"gameId":"{}"}})", id);
    CHECK(*view.find<std::string>("title") == "Tool");
    CHECK(player.entries().contains(R"("executable":)" + json::compact(tool.native())));

    // An imported program is a single file to check. Once changed, it is listed by a label instead
    // of a path.
    CHECK(player("verify_game", tool_named) == R"({"checked":1,"healthy":1,"missing":[],"changed":[]})");
    write_program(tool, "changed");
    CHECK(player("verify_game", tool_named) ==
          R"({"checked":1,"healthy":0,"missing":[],"changed":["Selected executable"]})");
    CHECK(player("uninstall_game", tool_named) ==
          "! Imported files are managed outside Tolvu. Remove the library shortcut instead.");
    CHECK(player("save_launch_options", fmt::format(R"({{"gameId":"{}","arguments":"-a","version":"2"}})", id)) ==
          "null");
    CHECK(player("open_folder", tool_named) == "null");
    // `substr(1)` cuts the opening bracket, so the folder must be the last argument and whatever
    // program opens it may stand before it.
    CHECK(player.launcher->look(R"("opened":true)")
              .ends_with(json::compact(std::vector{(player.home / "tools").native()}).substr(1)));
    // Removing takes the entry away and leaves the file, unlike uninstalling, which was refused
    // above for files from outside.
    CHECK(player("remove_game", tool_named) == "null");
    CHECK_FALSE(player.entries().contains(id));
    CHECK(std::filesystem::exists(tool));
    CHECK(player("verify_game", tool_named) == "! Add this game first.");
}

TEST_CASE("a game goes back to the version before, and is uninstalled with every save kept") {
    Collector player;
    // Four recorded files, of which `game.ini` was edited in the second release; the save is not
    // counted.
    CHECK(player("verify_game", named) == R"({"checked":4,"healthy":3,"missing":[],"changed":["game.ini"]})");
    CHECK(player("rollback_game", named) == "null");
    CHECK(player.entries().contains(R"("versionLabel":"v1")"));
    CHECK(player("verify_game", named) == R"({"checked":4,"healthy":4,"missing":[],"changed":[]})");
    // Two releases of four files make eight. The edited `game.ini` of the second stays, so seven
    // go, although the first release is the one being played by now.
    CHECK(player("uninstall_game", named) == uninstalled(7, 1));
    CHECK(player.entries() == "[]");
    CHECK(player("uninstall_game", named) == "! Game not installed.");
    CHECK(text_in(player.second / "save.dat") == "level 9");
    CHECK(text_in(player.second / "game.ini") == "mine");
}

TEST_CASE("a game that its own setup has built does not go back, wherever the setup package lies") {
    Profile player;
    State& library = *(*player.store.lock())->library;
    install(library, player.folder / "away/release-1", 1);
    Entry built = *library.find(game);
    // Copied before the reset, so the setup side keeps the installation and the played side has
    // none. Going back needs one on the played side.
    built.other = built.now;
    built.now.managed.reset();
    REQUIRE(put_library_entry(library, std::move(built)));
    CHECK(player("rollback_game", named) == "! This copy is managed outside Tolvu.");
}

TEST_CASE("a game stays in the library while there is no room to note where its saves lie") {
    Profile player;
    State& library = *(*player.store.lock())->library;
    install(library, player.folder / "games" / game / "release-1", 1);
    for (auto command : {"remove_game", "uninstall_game"}) {
        CAPTURE(command);
        // Makes creating a file fail for lack of space. It lives for one pass of the loop, so the
        // uninstall after the loop can succeed.
        const At full(files::Step::create, 1, player.folder.path,
                      [] { return std::make_error_code(std::errc::no_space_on_device); });
        CHECK(player(command, named) == "! Could not save local data.");
        // Dropping the entry without the note would lose track of where the saves lie, so the
        // command fails and the entry stays.
        CHECK(library.find(game));
    }
    // Nothing is left to count: the uninstall refused above had already removed the four files
    // before its note failed. Repeating it finishes the job.
    CHECK(player("uninstall_game", named) == uninstalled(0, 0));
    CHECK_FALSE(library.find(game));
    CHECK(uninstalled_game(library, game));
}

TEST_CASE("an uninstalled game leaves what another game uses") {
    Profile player;
    const Path games = player.folder / "games" / game;
    {
        State& library = *(*player.store.lock())->library;
        for (int release : {1, 2}) install(library, games / std::to_string(release), release);
        const auto port = files::validate_windows_executable(write_program(player.folder / "port/Port.exe"));
        REQUIRE(import_executable(library, "custom-1", "Port", port.value()));
        // This argument makes a file of release 2 belong to another game's launch as well.
        REQUIRE(save_launch_options(library, "custom-1", "-iwad " + (games / "2/levels.wad").native(), ""));
    }
    CHECK(player("uninstall_game", named).ends_with(R"( Files that another game uses stay too.")"));
    // The file in use survives, while its namesake in release 1 is removed as usual.
    CHECK(std::filesystem::exists(games / "2/levels.wad"));
    CHECK_FALSE(std::filesystem::exists(games / "1/levels.wad"));
}

TEST_CASE("an uninstall that was killed is told by verifying, and can be done again") {
    Collector player;
    player.launcher.reset();
    {   // a file that takes long to look at comes last
        auto library = load_local_library(player.data()).value();
        Entry entry = *library->find(game);
        write_text(player.second / "movie.dat", "");
        // 64 GiB in length, but a sparse file takes up next to no disk space. Reading it through
        // takes long enough to catch the uninstall at work.
        std::filesystem::resize_file(player.second / "movie.dat", 1ull << 36);
        entry.now.managed->current.files.push_back({"movie.dat", "", 1ull << 36});
        CHECK(put_library_entry(*library, entry));
    }
    player.start();
    // Does not wait for the answer, so the loop below can watch the files go.
    player.launcher->begin("uninstall_game", named);
    for (auto unchanged : {"Doom.exe", "readme.txt", "levels.wad"})           // they go side by side
        while (std::filesystem::exists(player.second / unchanged))
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    // While files are being removed, a check would report a state that is about to change, so it
    // is refused.
    CHECK(player("verify_game", named) == "! Wait for the library storage operation to finish.");
    // Replaces the launcher in the middle of the uninstall, which is the kill this case is about.
    player.start();

    // With one byte left its size no longer fits the record, and the check is quick.
    std::filesystem::resize_file(player.second / "movie.dat", 1);
    CHECK(player("verify_game", named) ==
          R"({"checked":5,"healthy":0,"missing":["Doom.exe","readme.txt","levels.wad"],)"
          R"("changed":["game.ini","movie.dat"]})");
    // The four files of release 1 are removed now. The three already gone from release 2 are not
    // counted, and `game.ini` and `movie.dat` are kept as changed.
    CHECK(player("uninstall_game", named) == uninstalled(4, 2));
    CHECK(player.entries() == "[]");
    CHECK(text_in(player.second / "save.dat") == "level 9");
}

TEST_CASE("killed at any step, the next start has a version that plays, and every save") {
    for (std::string change : {"install", "rollback_game", "uninstall_game"}) {
        int step = 1;
        // Each pass kills the change one step later, until it runs to its end unharmed. That last
        // pass goes through the same checks.
        for (bool killed = true; killed; ++step) {
            INFO(change << " killed at step " << step);
            // A new folder for each step, so no pass starts from what a killed one left behind.
            Profile profile;
            const Path data = profile.folder.path, games = data / "games" / game;
            for (int release : {1, 2})
                install(*(*profile.store.lock())->library, games / std::to_string(release), release);
            write_text(games / "2/save.dat", "level 9");
            killed = killed_at(step, [&] {
                if (change == "install") install(*load_local_library(data).value(), games / "3", 3);
                else profile(change, named);
            });

            // Read from disk again, as the next start would do, because memory does not show what
            // the kill left.
            auto library = load_local_library(data);
            REQUIRE(library);
            const Entry* entry = (*library)->find(game);
            CHECK(text_in(games / "2/save.dat") == "level 9");
            if (change != "uninstall_game") {
                REQUIRE(entry);
                // The entry must name a program that exists and has the recorded hash. An entry
                // stored ahead of its files, or files removed ahead of the entry, would fail here.
                CHECK(files::sha256_file(entry->now.executable) == entry->now.sha256);
                CHECK(entry->now.executable == entry->now.managed->current.executable);
            } else if (entry) {                               // not listed as gone before it is, and again on its way
                // An entry that is still listed may already have lost files; a second uninstall
                // has to bring it to the end.
                CHECK(profile("uninstall_game", named).starts_with("\"Removed "));
                CHECK_FALSE(std::filesystem::exists(games / "2/Doom.exe"));
            }
        }
        // Guards against a loop that never killed anything. As `step` rises once more after the
        // last pass, a value over 5 means at least five passes, four of them killed.
        CHECK(step > 5);
    }
}

TEST_CASE("a backup from somebody else brings no program of the system or of Wine") {
    Collector player;
    const Path backup = player.home / "backup.json";
    // Puts a mark of 16 bytes right behind the DOS header of 64. The field at offset 60 says where
    // the PE header starts, so it grows by 16 to keep the program valid.
    std::string of_wine = windows_program().insert(64, "Wine builtin DLL");
    of_wine[60] += 16;
    // Stores the program and a backup with its true hash, so a refusal comes from where the
    // program lies or what it is, not from a mismatch.
    const auto merges = [&](const Path& program, const std::string& content) {
        std::filesystem::create_directories(program.parent_path());
        write_text(program, content);
        write_text(backup, fmt::format(
            R"({{"version":1,"entries":[{{"gameId":"ares","title":"ares","executable":{},"sha256":"{}",)"
            R"("arguments":["/c","start"]}}],"preferences":{{"version":1,"games":{{}},"collections":[],)"
            R"("activity":{{}},"settings":{{}}}}}})",
            json::compact(program.native()), files::sha256_file(program).value()));
        player.picks(backup);
        return player("import_backup").starts_with("\"Merged 1 ");
    };
    // Refused for its place: the last check merges the same content from an ordinary folder.
    CHECK_FALSE(merges(player.home / ".wine/drive_c/windows/system32/cmd.exe", windows_program()));
    // Refused for the mark inside the file, as this folder is not a Windows system folder.
    CHECK_FALSE(merges(player.home / "runners/wine/cmd.exe", of_wine));
    CHECK(merges(player.home / ".wine/drive_c/Games/ares.exe", windows_program()));
}

TEST_CASE("what a backup says of a program holds for no other one") {
    Profile player;
    library::State& library = *(*player.store.lock())->library;
    const auto program = [&](const char* name) {
        return files::validate_windows_executable(write_program(player.folder / name, name)).value();
    };
    const auto merged = program("merged.exe");
    library::Entry entry{.game_id = "ares", .title = "ares",
                         .now = {.executable = merged.path, .sha256 = merged.sha256, .arguments = {"--script", "x"},
                                 .working_directory = player.folder.path}};
    entry.relocated_roots = {{"/saves", "/elsewhere"}};
    // Marks the arguments and the folder as taken from a backup, and so as holding for the merged
    // program alone.
    entry.now.merged_arguments = entry.now.merged_folders = true;
    // Shows in one line what a start would use, such as `--script x in /folder, 1 moved`.
    const auto starts = [&] {
        const auto& stored = *library.find("ares");
        return fmt::format("{} in {}, {} moved", fmt::join(stored.now.arguments, " "),
                           stored.now.working_directory.value_or("").native(), stored.relocated_roots.size());
    };
    const std::string here = player.folder.path.native();
    const auto install = [&](const char* name) {
        const auto next = program(name);
        REQUIRE(record_managed_installation(library, "ares", "ares", {.root = player.folder / name, .executable = next.path}));
    };
    REQUIRE(put_library_entry(library, entry));
    // doctest runs the whole case anew for each subcase, so each begins with the entry as it was
    // just stored.
    SUBCASE("installed") {
        // `program` writes the name as content, so this has the same hash as the merged program
        // and keeps its arguments and folder.
        install("merged.exe");
        CHECK(starts() == "--script x in " + here + ", 1 moved");               // the same program
        install("ares.exe");
        CHECK(starts() == " in , 1 moved");                   // the version before, for launch profiles
    }
    SUBCASE("imported") {
        // Another program chosen by hand drops the relocated root too, which the install above
        // kept.
        REQUIRE(import_executable(library, "ares", "ares", program("ares.exe")));
        CHECK(starts() == " in , 0 moved");
    }
    SUBCASE("what the player has set since is his own") {
        // Saving replaces what the backup brought, so the install of another program below leaves
        // both settings alone. The merged root is gone by then.
        REQUIRE(save_launch_options(library, "ares", "--mine", ""));
        REQUIRE(set_working_directory(library, "ares", player.folder.path));
        install("ares.exe");
        CHECK(starts() == "--mine in " + here + ", 0 moved");
    }
}

TEST_CASE("a backup brings back what is gone and changes nothing that is there") {
    Collector player;
    const Path backup = player.home / "backup.json", tool = write_program(player.home / "Tool.exe");
    // A queued answer serves one dialog, so each merge has to pick the backup again.
    const auto merge = [&] { return player.picks(backup), player("import_backup"); };
    player.picks(tool);
    const auto view = json::read<json::Value>(player("import_executable", R"({"title":"Tool"})")).value();
    const std::string id = *view.find<std::string>("gameId"), tool_named = fmt::format(R"({{"gameId":"{}"}})", id);
    CHECK(player("set_local_game_title", fmt::format(R"({{"gameId":"{}","title":"My tool"}})", id)) == "null");
    player.cancels();
    // False tells the page that the player cancelled, and true that the backup was written.
    CHECK(player("export_backup") == "false");
    player.picks(backup);
    CHECK(player("export_backup") == "true");

    const auto merged = [](int count, int skipped) {
        return fmt::format("\"Merged {} verified executable shortcuts; skipped {} existing or unavailable copies. "
                           "Existing settings and notes were kept. Custom artwork is not included in backups.\"",
                           count, skipped);
    };
    // Both games are still in the library, so nothing is merged and two are skipped.
    CHECK(merge() == merged(0, 2));
    CHECK(player("remove_game", tool_named) == "null");
    CHECK(merge() == merged(1, 1));
    CHECK(player("remove_game", named) == "null");
    // `remove_game` left the files of the installed game in place, so its program can still be
    // verified and comes back.
    CHECK(merge() == merged(1, 1));
    CHECK(player.entries().contains(R"("executable":)" + json::compact((player.second / "Doom.exe").native())));
    CHECK(player.entries().contains(R"("managed":false)"));
    player.start();                                           // reads what was merged

    CHECK(player("remove_game", tool_named) == "null");
    write_program(tool, "rebuilt");
    // The rebuilt tool no longer has the hash in the backup, so its entry is not restored and
    // counts as skipped beside the existing game.
    CHECK(merge() == merged(0, 2));
    write_text(backup, R"({"version":2,"entries":[],"preferences":{"version":1,"games":{},"collections":[],)"
                       R"("activity":{},"settings":{}}})");
    CHECK(merge() == "! Unsupported library backup.");
    player.cancels();
    CHECK(player("import_backup") == R"("Backup import cancelled.")");
}
