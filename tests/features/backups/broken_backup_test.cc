/*
 * Checks that a backup or restore which is killed, refused by the disk, stopped or disturbed
 * leaves the game as it was or fully changed. An Owner sets up an installed game and takes both
 * kinds of backup while its save reads "old", then changes the save to "new", so the text of the
 * save later tells which state the game is in. Calling the Owner runs one operation on freshly
 * loaded data, and save() loads that data again, lets leftovers be finished and judges what is on
 * the disks. The tests pair the two, with a disturbance in between.
 */
#include "backups/portable.h"
#include "catalogue/recipes.h"
#include "preferences/document.h"
#include "shell_headless/headless.h"
#include "storage/unfinished.h"
#include "support/installation.h"
#include "support/killed.h"
#include "support/profile.h"
#include "support/program.h"
#include "support/project.h"
#include "support/zip.h"
#include <doctest/doctest.h>
#include <fcntl.h>
#include <set>

using namespace backups;
using namespace storage;
using files::Step;

namespace {

const std::string game{Project::game};

struct Nobody : shell::Listener { void called(shell::Call) override {} };

// A player with a small game that can be carried to other computers, and a disk for his backups.
struct Owner {
    Project project;
    // The same two files that the constructor writes below the game's root. The archive's hash is
    // both pinned in the recipe and recorded in the version, so the members that use it must come
    // after it.
    const std::string package = make_zip({{"ares.exe", windows_program("one")}, {"data/shaders", "shaders"}});
    const catalogue::SupportFor support{
        game, {.mode = "engine",
               .notes = "A game.",
               .recipe = catalogue::Recipe{.executable = "ares.exe",
                                           .format = "zip",
                                           .includes = {"ares-windows-x64"},
                                           .pins = {{.name = "ares-windows-x64.zip", .sha256 = sha256_hex(package)}}}}};
    // Declared before the paths built from them, because members are initialised in the order of
    // their declaration.
    TemporaryFolder data, disk;
    const Path games = data / "games" / game, root = games / "release-1";
    std::stop_source quits;
    const Path backup = disk / "a.tolvu-backup", portable = disk / "a.tolvu-portable", next = disk / "b";

    // The order matters: both backups are taken while the save reads "old", and only then does it
    // become "new". A restore that took effect therefore shows "old", and one that did not shows
    // "new".
    Owner() {
        project.publish("v1", package);
        library::InstalledVersion version{
            .root = root, .executable = root / "ares.exe", .version = "v1", .release_id = 1, .asset_id = 1,
            .asset_name = "ares-windows-x64.zip",
            .asset_url = "https://github.com/ares-emulator/ares/releases/download/v1/ares-windows-x64.zip",
            .digest = sha256_hex(package), .archive_bytes = package.size()};
        // Hash and size are recorded for just these two files, which is why save() expects a
        // healthy count of 2.
        for (auto& [name, content] : {std::pair{"ares.exe", windows_program("one")}, {"data/shaders", "shaders"}}) {
            write_file(root / name, content);
            version.files.push_back({name, sha256_hex(content), content.size()});
        }
        Store store{Rank::core, "Library busy.", app::load(data.path).value()};
        {
            // The lock lasts only for this block, so it is given back before the backups below
            // open a store of their own on the same data folder.
            auto core = *store.lock();
            REQUIRE(put_game(*core->library, game, {{std::move(version)}}));
            // A portable backup fetches the package from the publisher, which it refuses to do
            // while the player is offline.
            REQUIRE(core->preferences->change([](auto& next) { next.settings.offline = false; }));
        }
        // The save is not in version.files, so changing it does not make the installed version
        // count as damaged.
        write_text(root / "1.sav", "old");
        REQUIRE((*this)("back up", backup) == "");
        REQUIRE((*this)("take along", portable) == "");
        write_text(root / "1.sav", "new");
    }

    // A start of the launcher that does nothing else; what the player is told when it fails.
    std::string operator()(std::string_view action, const Path& file) const {
        Nobody nobody;
        const auto shell = shell::headless(::open("/dev/null", O_RDONLY), ::open("/dev/null", O_WRONLY));
        shell->listen(nobody);
        // Loaded anew for every call, so an operation sees only what earlier ones left on the
        // disk, as after a real start.
        Store store{Rank::core, "Library busy.", app::load(data.path).value()};
        net::Client client(project.service.endpoints());
        const platform::Vault vault(disk / "sealing.key");
        const BackupWork work{store, *shell, vault, quits.get_token()};
        // Any action not named here ends up as a portable restore, so a misspelt one would run
        // that instead of failing.
        const auto told = action == "back up"      ? create_game_file_backup(work, game, file)
                          : action == "take along" ? create_portable_backup(work, client, game, file)
                          : action == "restore"    ? restore_game_file_backup(work, file)
                                                   : restore_portable_backup(work, file);
        return told ? "" : told.error().text;
    }

    // What the next start has: the save beside the game that is played, if the disks hold nothing that nobody knows.
    std::string save() const {
        Store store{Rank::core, "Library busy.", app::load(data.path).value()};
        // Must come before the library is read and the folders are counted, since an interrupted
        // operation may leave work that is only settled here.
        finish_leftovers(store);
        const auto entry = (*store.lock())->library->share(game);
        const auto versions = library::recorded_versions(*entry);
        // Covers every recorded version and not just the current one, because a restore can keep
        // the former version beside the new one.
        for (auto* version : versions) {
            const auto verified = files::verify_owned_files(version->root, version->files);
            if (!verified || verified->healthy != 2) return "the game is damaged";
        }
        // One folder for each recorded version. After a restore that kept the old version, two
        // versions must meet two folders; a third folder would be a remnant.
        if (std::distance(std::filesystem::directory_iterator(games), {}) != std::ptrdiff_t(versions.size()))
            return "there is a folder that nobody knows";
        for (auto& file : std::filesystem::directory_iterator(disk.path))
            if (file.path().filename().native().starts_with("tolvu-")) return "there is a part of a backup";
        return text_in(entry->now.managed->current.root / "1.sav");
    }
};

}

TEST_CASE("killed at any moment of a backup or a restore, the next start has the game with its saves and no remains") {
    const Owner player;
    TemporaryFolder before;
    copy_folder(player.data.path, before.path);
    struct Case { std::string_view action; Path file; std::set<std::string> saves; };
    // A backup leaves the save alone, so only "new" may be seen. A restore may be killed before or
    // after it takes effect, so both texts must turn up, and no error text from save() may.
    for (auto& [action, file, saves] : {Case{"back up", player.next, {"new"}}, Case{"take along", player.next, {"new"}},
                                        Case{"restore", player.backup, {"new", "old"}},
                                        Case{"restore portable", player.portable, {"new", "old"}}}) {
        std::set<std::string> seen;
        int step = 1;
        // Moves the kill one step further each time, until a run gets through unharmed. That last
        // run is judged too.
        for (bool killed = true; killed; ++step) {
            INFO(action << " killed at step " << step);
            killed = killed_at(step, [&] { player(action, file); });
            seen.insert(player.save());
            // The backup cases need a destination that does not exist yet, and a late kill or the
            // unharmed run may have left one.
            std::filesystem::remove(player.next);
            copy_folder(before.path, player.data.path);
        }
        CHECK(seen == saves);
        // Guards against a loop that ends early and proves little. The step is raised once more
        // after the unharmed run, so 16 means 14 kills and one whole run.
        CHECK(step > 15);
    }
}

TEST_CASE("a disk that refuses a backup or a restored game leaves everything as it was") {
    const Owner player;
    using enum std::errc;
    const std::string unwritten = "Could not write the game file. Check the destination and its free space.",
                      inactive = "Could not activate the restored game folder.";
    struct Case { std::string_view action; Path file; Step step; std::errc failure; std::string told; };
    const Case cases[] = {
        {"back up", player.next, Step::write, no_space_on_device, unwritten},
        {"back up", player.next, Step::write, file_too_large, unwritten},  // a stick that takes 4 GB a file
        {"back up", player.next, Step::flush, io_error, "Could not flush the game backup."},
        {"back up", player.next, Step::rename, io_error, "Could not save the verified backup. Choose a new file name."},
        {"take along", player.next, Step::write, no_space_on_device, unwritten},
        {"take along", player.next, Step::flush, io_error, "Could not flush the portable backup."},
        {"restore", player.backup, Step::write, no_space_on_device, unwritten},
        {"restore", player.backup, Step::rename, io_error, inactive},
        {"restore portable", player.portable, Step::write, no_space_on_device, unwritten},
        {"restore portable", player.portable, Step::rename, io_error, inactive},
    };
    for (auto& [action, file, step, failure, told] : cases) {
        INFO(action << ": " << told);
        {
            // Only the backup cases use player.next, so the file tells where the action writes:
            // backups to the player's disk, restores below the games folder.
            const At at(step, 1, file == player.next ? player.disk.path : player.games,
                        [&] { return std::make_error_code(failure); });
            CHECK(player(action, file) == told);
        }
        CHECK(player.save() == "new");
    }
}

TEST_CASE("a restore that is ended when all its files are there changes nothing") {
    for (const std::string_view action : {"restore", "restore portable"}) {
        // A new Owner for each action, because a stop once requested of a std::stop_source cannot
        // be withdrawn.
        Owner player;
        const At at(Step::rename, 2, player.data.path, [&] { // its new folder is being listed
            // Requested from within the work itself rather than from a second thread, so it comes
            // at the same moment in every run.
            player.quits.request_stop();
            return files::Failure();
        });
        CHECK(player(action, action == "restore" ? player.backup : player.portable) ==
              "The game restore was interrupted.");
        CHECK(player.save() == "new");
    }
}

TEST_CASE("a game that writes its save meanwhile is not backed up half") {
    const Owner player;
    for (const std::string_view action : {"back up", "take along"}) {
        // The round before left "newer" here, so the save is put back for the next action.
        write_text(player.root / "1.sav", "new");
        const At at(Step::write, 1, player.disk.path, [&] {
            // The text grows from 3 to 5 bytes, so both the size and the content differ from what
            // the backup began with.
            write_text(player.root / "1.sav", "newer");
            return files::Failure();
        });
        const std::string told = player(action, player.next); // depends on what it was in the middle of
        CHECK((told.ends_with("Close other tools and try again.") || told == "A game file was incomplete."));
        CHECK_FALSE(std::filesystem::exists(player.next));
    }
}
