/*
 * Takes a sample game through backup, restore, update, repair, uninstall and rollback, and follows
 * its save files from copy to copy. These operations put the game into a new folder and keep
 * earlier ones, so the tests ask which save the current folder holds and what the older folders
 * still offer. The last two cases spoil a finished archive and a manifest and expect a fixed
 * reason for each refusal.
 */
#include "archive/zip_writer.h"
#include "backups/backup_archive.h"
#include "base/digest.h"
#include "json/read.h"
#include "support/installation.h"
#include "support/keeper.h"
#include "support/soon.h"
#include "support/zip.h"
#include <doctest/doctest.h>

using namespace backups;

namespace {

// Installs the first asset that the release check offers. The command only queues the work, so the
// function waits until the library shows v1.1.0.
void update(Keeper& player) {
    const auto release = json::read<json::Value>(player("check_release", R"({"gameId":"paper-boats"})")).value();
    const auto asset = *std::get<json::Array>(*release.find("assets"))[0].find("id")->whole();
    player("queue_install", fmt::format(R"({{"gameId":"paper-boats","assetId":{}}})", asset));
    player.wait_for([](const json::Value& now) {
        const auto* games = now.find<json::Array>("entries");
        // The list can be empty, as it is after an uninstall, and at(0) would throw then.
        return !games->empty() && *games->at(0).find<std::string>("versionLabel") == "v1.1.0";
    });
}

void repair(Keeper& player) {
    // A repair puts the game into a new folder. The old path must be read first, because its
    // change is the sign that the queued work is done.
    const fs::path before = player.current();
    REQUIRE_FALSE(player("repair_game", R"({"gameId":"paper-boats"})").starts_with("!"));
    REQUIRE(soon([&] { return player.current() != before; }));
}

}

TEST_CASE("a backup brings a lost save back, with its date, and going back finds what was there before") {
    Keeper player;
    // Without the sample game there is nothing to back up, and the case ends without a check.
    if (!player.has_sample) return;
    const fs::path first = player.current();
    write_text(first / "boats.sav", "9");
    // Five years back, so that the date of the save cannot be mistaken for the time of the copy.
    const auto date = fs::file_time_type::clock::now() - std::chrono::hours(24 * 365 * 5);
    fs::last_write_time(first / "boats.sav", date);

    CHECK(player.back_up(first / "x.tolvu-backup") == "! Choose a backup folder outside the game installation.");
    CHECK(player.back_up(player.backup).starts_with("\"Backed up and verified "));
    const auto told = player("game_work");                    // also to a page that was not there
    CHECK(told.contains(R"("gameId":"paper-boats","kind":"backup","state":"complete")"));
    CHECK(told.contains(R"("message":"Backed up and verified )"));
    // An existing backup is never overwritten, even by the same game.
    CHECK(player.back_up(player.backup) == "! A file already uses that name. Choose a new backup file.");

    write_text(first / "boats.sav", "12");                    // newer than the backup
    CHECK(player.restore(player.backup).starts_with("\"Restored Paper Boats and verified "));
    const fs::path restored = player.current();
    CHECK(restored != first);
    CHECK(save_in(restored) == "9");
    // Dates in a classic zip archive go in steps of two seconds, so an exact match cannot be
    // expected.
    CHECK(std::chrono::abs(fs::last_write_time(restored / "boats.sav") - date) < std::chrono::seconds(2));
    // Going back swaps the current and the previous copy, so doing it twice leads from 9 to 12 and
    // back to 9.
    CHECK(player("rollback_game", R"({"gameId":"paper-boats"})") == "null");
    CHECK(save_in(player.current()) == "12");
    CHECK(player("rollback_game", R"({"gameId":"paper-boats"})") == "null");
    CHECK(save_in(player.current()) == "9");
    // The first copy and the restored one. Going back and forth makes no further folders.
    CHECK(std::distance(fs::directory_iterator(player.games), {}) == 2);

    // No working files may stay behind in the home folder.
    for (auto& entry : fs::directory_iterator(player.home.path))
        CHECK(!entry.path().filename().native().starts_with("tolvu-"));
}

TEST_CASE("the player's documents and libraries may lie on another disk, behind a link") {
    Keeper player;
    if (!player.has_sample) return;
    const fs::path disk = player.home / "disk", documents = player.home / "Documents";
    fs::create_directory(disk);
    fs::create_directory_symlink(disk, documents);
    CHECK(player.back_up(documents / "boats.tolvu-backup").starts_with("\"Backed up and verified "));
    // Written through the link, the file lies on the real disk.
    CHECK(fs::exists(disk / "boats.tolvu-backup"));
    CHECK(player.restore(documents / "boats.tolvu-backup").starts_with("\"Restored Paper Boats"));
    CHECK(player.with_dialog(documents, "choose_library_storage") == "null");
    // The library is remembered by its real path and not by the link that was chosen.
    CHECK(player("library_storage").contains((disk / "Tolvu Library").native()));
}

TEST_CASE("a backup tells of an earlier version in which the game still saves") {
    Keeper player;
    if (!player.has_sample) return;
    const fs::path first = player.current();
    write_text(first / "boats.cfg", "saves = " + first.native());
    // The settings name the folder that is being backed up, which is no reason to warn.
    CHECK_FALSE(player.back_up(player.backup).contains("Its settings name"));
    update(player);
    // The update takes the settings along unchanged, so they still name the first folder while the
    // game now lives in another. The closing quote is there because the answer is a JSON string.
    const auto told = fmt::format(" game files. Its settings name {}, too: what it saves there is not in the backup.\"",
                                  first.native());
    CHECK(player.back_up(player.home / "again.tolvu-backup").ends_with(told));
}

TEST_CASE("an update after a restore keeps the save that was brought back, and old copies free their room") {
    Keeper player;
    if (!player.has_sample) return;
    write_text(player.current() / "boats.sav", "good");
    REQUIRE(player.back_up(player.backup).starts_with("\"Backed up"));
    update(player);
    // From here the updated copy holds "broken" and the backup "good". The next update must start
    // from the restored save and not from the earlier copy of the same version.
    write_text(player.current() / "boats.sav", "broken");
    CHECK(player.restore(player.backup).starts_with("\"Restored"));
    // The case runs from its beginning for each of the two subcases, with a new player, and this
    // one adds no step in between.
    SUBCASE("at once") {}
    SUBCASE("after a repair") { repair(player); }
    update(player);
    CHECK(save_in(player.current()) == "good");
    CHECK(player("rollback_game", R"({"gameId":"paper-boats"})") == "null");
    CHECK(save_in(player.current()) == "broken");
    // More restores than there are copies to retain, so that the oldest must make room.
    for (int i = 0; i < 5; ++i) CHECK(player.restore(player.backup).starts_with("\"Restored"));
    CHECK(save_in(player.current()) == "good");
    int copies = 0;
    // A folder counts as a copy only while its program is in it.
    for (auto& entry : fs::directory_iterator(player.games)) copies += fs::exists(entry.path() / "PaperBoats.exe");
    CHECK(copies == 4);                                       // the current one and the three retained
    update(player);
    // The save must still be carried over after older copies were cleared.
    CHECK(save_in(player.current()) == "good");
}

TEST_CASE("a backup that is restored after an uninstall counts, and the newer saves from before stay within reach") {
    Keeper player;
    if (!player.has_sample) return;
    const fs::path first = player.current();
    write_text(first / "boats.sav", "9");
    fs::create_directory(first / "world");
    // The backup takes the world as it is on day 1, and the file of day 9 comes later. This tells
    // apart a world restored whole from one mixed out of two times.
    write_text(first / "world/index.dat", "day 1");
    REQUIRE(player.back_up(player.backup).starts_with("\"Backed up"));
    write_text(first / "boats.sav", "12");
    write_text(first / "evening.sav", "20");
    write_text(first / "world/region9.dat", "day 9");
    // The storage answer must name the first folder, where the saves from before the uninstall
    // still lie.
    const std::string game = R"({"gameId":"paper-boats"})", told = R"("earlierFiles":")" + first.native();
    CHECK(player("uninstall_game", game).starts_with("\"Removed"));
    CHECK(player.restore(player.backup).starts_with("\"Restored"));
    CHECK(player("game_library_storage", game).contains(told));
    SUBCASE("updated") { update(player); }
    SUBCASE("installed anew, then repaired") {
        // The second way removes the game once more, so the save has to outlast an uninstall, a
        // new installation and a repair.
        CHECK(player("uninstall_game", game).starts_with("\"Removed"));
        update(player);
        repair(player);
    }
    CHECK(save_in(player.current()) == "9");
    // This file is newer than the backup and stands alone, so it is taken along from the earlier
    // folder, while the restored files keep their older contents.
    CHECK(text_in(player.current() / "evening.sav") == "20");
    CHECK(text_in(player.current() / "world/index.dat") == "day 1");
    CHECK_FALSE(fs::exists(player.current() / "world/region9.dat"));         // two worlds in one would be none
    // The earlier folder is read from but not changed, so the newer save can still be fetched
    // there.
    CHECK(save_in(first) == "12");
    CHECK(player("game_library_storage", game).contains(told));

    fs::remove(player.current() / "evening.sav");             // what he gave up does not come back again and again
    repair(player);
    CHECK_FALSE(fs::exists(player.current() / "evening.sav"));
    // The deleted file stays away from the game, but the folder that holds it is still offered.
    CHECK(player("game_library_storage", game).contains(told));
}

TEST_CASE("a save that is deleted after a backup brought it back does not come back from an earlier copy") {
    Keeper player;
    if (!player.has_sample) return;
    // Unlike in the case before, this save is in the backup as well as in the folder from before
    // the uninstall. Deleting it has to outweigh both.
    write_text(player.current() / "evening.sav", "20");
    REQUIRE(player.back_up(player.backup).starts_with("\"Backed up"));
    CHECK(player("uninstall_game", R"({"gameId":"paper-boats"})").starts_with("\"Removed"));
    CHECK(player.restore(player.backup).starts_with("\"Restored"));
    CHECK(fs::remove(player.current() / "evening.sav"));
    repair(player);
    CHECK_FALSE(fs::exists(player.current() / "evening.sav"));
}

TEST_CASE("what somebody changed in a backup reaches no game") {
    Keeper player;
    if (!player.has_sample) return;
    write_text(player.current() / "boats.sav", "9");
    REQUIRE(player.back_up(player.backup).starts_with("\"Backed up"));
    const std::string good = text_in(player.backup);
    // Writes a copy of the good backup with the first match replaced and tries to restore it. The
    // match is required, since an unchanged copy would test nothing.
    const auto changed = [&](std::string_view from, std::string_view to) {
        std::string bad = good;
        REQUIRE(bad.find(from) != std::string::npos);
        write_text(player.home / "bad.tolvu-backup", bad.replace(bad.find(from), from.size(), to));
        return player.restore(player.home / "bad.tolvu-backup");
    };
    CHECK(changed(good, "no archive") == "! This file is not a supported Tolvu game backup.");
    // The new name has the same length, so positions and sizes within the archive still fit and
    // the refusal comes from the record. The change to the program's first bytes keeps the length
    // for the same reason.
    CHECK(changed(R"("game":"paper-boats")", R"("game":"paper-goats")") ==
          "! The game backup record could not be read.");
    CHECK(changed("MZ='", "MZ=\"") == "! A game file could not be read.");
    // The backup itself is untouched here. With another key in place the launcher takes it for one
    // from a different user or PC.
    write_text(Launcher::configuration(player.home) / "sealing.key", std::string(32, 'k'));
    CHECK(player.restore(player.backup) == "! Use the Windows user and PC that created this Tolvu backup.");
    // Just the original installation: no refused restore has left a folder behind.
    CHECK(std::distance(fs::directory_iterator(player.games), {}) == 1);
}

TEST_CASE("a manifest names safe files, each once, and the whole package with its program") {
    // The program is spelled in three ways, with different case and slashes, and must still be
    // recognised as one file. The changed config.ini passes because a player may edit settings,
    // and data/1.sav is a file that the package does not know.
    const auto good = [] {
        Backup backup{.game = "openttd", .folders = {"data"}};
        backup.package.executable = "bin\\Game.EXE";
        backup.package.files = {{"bin/game.exe", "a", 1}, {"config.ini", "b", 2}};
        backup.files = {{"bin/Game.exe", "a", 1}, {"config.ini", "changed", 3}, {"data/1.sav", "c", 4}};
        return backup;
    };
    CHECK(validate_backup_manifest(good()));
    const std::string unsupported = "This game backup format is unsupported.",
                      folders = "The game backup contains conflicting folder names.",
                      files = "The game backup contains conflicting file names.",
                      unsafe = "Archive contains an unsafe Windows path.",
                      program = "The game backup is missing its verified Windows executable.";
    // Each change spoils one rule. Names are compared as Windows does, so "DATA" collides with the
    // folder "data", as a second folder and as a file alike. Paths that climb out or name a drive
    // are refused. A digest that differs is fatal for the program, though it was accepted for
    // config.ini.
    const std::pair<std::function<void(Backup&)>, std::string> cases[] = {
        {[](Backup& b) { b.version = 2; }, unsupported},
        {[](Backup& b) { b.package.root = "/games"; }, unsupported},
        {[](Backup& b) { b.folders = {"data", "DATA"}; }, folders},
        {[](Backup& b) { b.folders = {"data\\maps"}; }, folders},
        {[](Backup& b) { b.files.push_back({"DATA", "", 0}); }, files},
        {[](Backup& b) { b.files.push_back({"../evil.dll", "", 0}); }, unsafe},
        {[](Backup& b) { b.files.push_back({"C:/evil.dll", "", 0}); }, unsafe},
        {[](Backup& b) { b.package.executable = "start.bat"; }, program},
        {[](Backup& b) { b.files[0].sha256 = "x"; },
         "The installed package has missing or changed program files. Repair it in Tolvu before backing it up."},
    };
    for (auto& [change, refusal] : cases) {
        // A new manifest for each case keeps the changes from adding up, so the reason belongs to
        // the one change made.
        Backup backup = good();
        change(backup);
        const auto checked = validate_backup_manifest(backup);
        REQUIRE(!checked);
        CHECK(checked.error().text == refusal);
    }
}
