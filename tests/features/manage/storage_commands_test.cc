/*
 * Checks the byte counts and paths that the storage commands report against files written to disk.
 * The first case goes through a Player, who can be restarted; the others fill a Profile's store
 * directly under its lock and then ask. The expected sizes are sums over the lengths of the files,
 * so a change to a text here can change the answers.
 */
#include "downloads/queue.h"
#include "storage/state.h"
#include "support/installation.h"
#include "support/player.h"
#include "support/profile.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using files::Path;

namespace {

void put(Core& core, std::string game, library::ManagedInstallation managed) {
    REQUIRE(put_game(*core.library, std::move(game), std::move(managed)));
}
}

TEST_CASE("a player adds a library on another disk, makes it the default, and finds both after a restart") {
    Player player;
    // Only the two ends are compared, because the free and total bytes between them are the real
    // disk's.
    const auto overview = player("library_storage");
    CHECK(overview.starts_with(
        fmt::format(R"({{"defaultLocation":"app","locations":[{{"id":"app","path":"{}","available":true,"freeBytes":)",
                    (player.data() / "games").native())));
    CHECK(overview.ends_with(
        R"("recordedBytes":0}],"downloadCacheBytes":0,"clearableCacheBytes":0,"finishedDownloads":0})"));

    const auto disk = player.home / "disk";
    std::filesystem::create_directory(disk);
    // The dialog's answer has to be laid ready before the command that asks for it. null stands
    // for a cancelled dialog, after which no locations file may have been written.
    player.launcher->say(R"({"dialog":null})");
    CHECK(player("choose_library_storage") == "null");
    CHECK_FALSE(std::filesystem::exists(player.data() / "storage-locations-v1.json"));
    player.launcher->say(fmt::format(R"({{"dialog":"{}"}})", disk.native()));
    CHECK(player("choose_library_storage") == "null");
    // The marker file inside the new "Tolvu Library" folder holds the id that the commands use, so
    // it must be read before the disk is removed.
    const auto id = text_in(disk / "Tolvu Library/.tolvu-library");
    CHECK(player("set_default_library_storage", R"({"id":"other"})") == "! Unknown library location.");
    CHECK(player("set_default_library_storage", fmt::format(R"({{"id":"{}"}})", id)) == "null");

    std::filesystem::remove_all(disk);
    player.start();
    const auto later = player("library_storage");
    CHECK(later.starts_with(fmt::format(R"({{"defaultLocation":"{}",)", id)));
    CHECK(later.find(fmt::format(
              R"({{"id":"{}","path":"{}","available":false,"freeBytes":null,"totalBytes":null,"recordedBytes":0}})", id,
              (disk / "Tolvu Library").native())) != later.npos);
    for (auto command : {"library_storage", "choose_library_storage"})
        CHECK(player(command, "{}", "friends-chat") == "! Open the main Tolvu library to manage storage.");
}

TEST_CASE("what games and downloads take up is told by library") {
    Profile profile;
    const Path downloads = profile.folder / "downloads";
    {
        // core holds the lock for this whole block, which ends before library_storage needs the
        // store.
        auto core = *profile.store.lock();
        const Path games = core->storage->locations.main_root;
        put(*core, "openttd", {install(games / "openttd/release-2", "2"), {install(games / "openttd/release-1", "1")}});
        // This folder is not named after its game, so its bytes stay out: recordedBytes is 44, 22
        // for each openttd release.
        put(*core, "freedoom-1", {install(games / "misplaced/release-1", "1")});
        using enum downloads::Status;
        auto job = [](const char* id, downloads::Status status) {
            return downloads::Job{.id = id, .game_id = id, .asset = {.id = 7}, .status = status};
        };
        REQUIRE(core->downloads->stored.change([&](auto& next) {
            next.jobs = {job("done", complete), job("broken", failed)};
        }));
    }
    // Counted are 4 + 2 for the finished job, 8 for the failed one and 1 for the publisher's base,
    // 15 in all. other.part belongs to no job. Only 7 are clearable, as the failed job's 8 bytes
    // are left out.
    write_file(downloads / "done-7.part", "1234");
    write_file(downloads / "done.part", "12");
    write_file(downloads / "broken-7.part", "12345678");
    write_file(downloads / "openttd-publisher-base-15.2.zip", "1");
    write_file(downloads / "other.part", "12345678");
    const auto overview = profile("library_storage");
    CHECK(overview.find(R"("recordedBytes":44}])") != overview.npos);
    CHECK(overview.ends_with(R"("downloadCacheBytes":15,"clearableCacheBytes":7,"finishedDownloads":1})"));

    // Behind a link nothing is counted, not even the finished job, which is still in the store.
    std::filesystem::rename(downloads, profile.folder / "elsewhere");
    std::filesystem::create_directory_symlink(profile.folder / "elsewhere", downloads);
    CHECK(profile("library_storage")
              .ends_with(R"("downloadCacheBytes":0,"clearableCacheBytes":0,"finishedDownloads":0})"));
}

TEST_CASE("of a game's files, those that are as installed are told from the player's own") {
    Profile profile;
    const Path root = profile.folder / "games/openttd/release-2";
    const char* game = R"({"gameId":"openttd"})";
    CHECK(profile("measure_game_storage", game) == "! Install this game first.");
    CHECK(profile("game_library_storage", game) == "! Install this game first.");
    put(**profile.store.lock(), "openttd",
        {install(root, "2", 1, {"game.exe", "data/level.dat", "lost.txt"}),
         {install(profile.folder / "games/openttd/release-1", "1")}});
    // A missing file counts nowhere. game.exe gives the 8 package bytes; the changed level.dat,
    // 17, and the save, 4, make 21 other bytes. The untouched previous release keeps 8 + 14 = 22.
    std::filesystem::remove(root / "lost.txt");
    write_file(root / "data/level.dat", "changed, as it is");     // 17 bytes in place of 14
    write_file(root / "save/1.sav", "mine");
    CHECK(profile("measure_game_storage", game) ==
          R"([{"version":"2","role":"Installed","packageBytes":8,"otherBytes":21},)"
          R"({"version":"1","role":"Previous","packageBytes":22,"otherBytes":0}])");
    // Equal length does not pass for equal content: the 8 bytes move over, and 21 + 8 = 29.
    write_file(root / "game.exe", "GAME.EXE");                // as long as before
    CHECK(profile("measure_game_storage", game)
              .starts_with(R"([{"version":"2","role":"Installed","packageBytes":0,"otherBytes":29})"));

    const auto storage = profile("game_library_storage", game);
    CHECK(storage.starts_with(R"({"location":"app","locations":[{"id":"app",)"));
    CHECK(storage.ends_with(R"("movement":null,"portableBackup":false})"));

    put(**profile.store.lock(), "stella", {install(profile.folder / "games/stella/release-1", "1")});
    CHECK(profile("game_library_storage", R"({"gameId":"stella"})")
              .contains(fmt::format(R"("savesElsewhere":["{}"])",
                                    (profile.folder / "application-profiles/stella").native())));

    // A game on record without an installation gets another refusal than one that was never put on
    // record.
    REQUIRE(put_game(*(*profile.store.lock())->library, "openttd", {}));
    CHECK(profile("measure_game_storage", game) == "! This installation is managed outside Tolvu.");
    CHECK(profile("game_library_storage", game) == "! This game is managed outside Tolvu.");
}
