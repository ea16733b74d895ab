/*
 * Checks that what an upgrade or a pack replaces in a game can be put back, whatever happens to
 * the game in between: moves, removal from the library, updates, damage and kills. Many tests run
 * once for each pair of a command and its way back. They compare the game's folder with its
 * earlier content and often expect the folder of backups to end up empty. Kill tests repeat with a
 * later step each time until the command gets through, so they cover its interruptions one by one.
 */
#include "json/read.h"
#include "support/enhanced_game.h"
#include "support/installation.h"
#include "support/killed.h"
#include <doctest/doctest.h>
#include <fmt/format.h>
#include <set>

namespace {

constexpr const char *upgrade = "exe_rtx_apply_dlss_upgrade", *restore = "exe_rtx_restore_original_dlls",
                     *apply = "exe_rtx_apply_experimental_pack", *roll_back = "exe_rtx_remove_experimental_pack";

// What is put into a game, and the way back.
struct Change { const char *command, *way_back; };
// The order matters to the table of damaged files further down, which picks the upgrade as 0 and
// the pack as 1.
const Change changes[] = {{upgrade, restore}, {apply, roll_back}};

// A second folder or program beside the game's own.
struct Shelf : EnhancedGame {
    Shelf() { bring_pack(); }

    // Choosing again under the same id points that game to another folder. The program is written
    // first because it has to pass validation, so an existing one is overwritten.
    void choose(const std::string& game, const files::Path& program) {
        write_text(program, windows_program());
        REQUIRE(library::import_executable(*(*store.lock())->library, game, game,
                                           files::validate_windows_executable(program).value()));
    }
    // Hides the operators of the base classes, which is why the tuning below names the one of
    // Profile explicitly.
    std::string operator()(std::string_view command, std::string_view game = "boats") const {
        return Profile::operator()(command, fmt::format(R"({{"gameId":"{}"}})", game));
    }
    // Success is an answer that is a JSON object; refusals start with "! ". A failure shows the
    // answer and lets the test go on.
    void does(std::string_view command, std::string_view game = "boats") const {
        CAPTURE(command);
        CAPTURE(game);
        const auto answer = (*this)(command, game);
        CHECK_MESSAGE(answer.starts_with("{"), answer);
    }
    void tune() const {
        const auto tuned = Profile::operator()("exe_rtx_save_experimental_tuning", R"({"gameId":"boats","tuning":{}})");
        CHECK_MESSAGE(tuned.starts_with("{"), tuned);
    }
    // Run after a first change, this makes the same command bring other bytes, so files that were
    // put in get replaced themselves.
    void bring_newer() {                                      // than what was put in
        for (const char* name : {"nvngx_dlss.dll", "sl.common.dll"}) newer[name] = x64_library("still newer");
        lay_sdk();
        bring_pack("newer hook");
    }
    void refuses(std::string_view command, std::string_view game = "boats") const {
        CAPTURE(command);
        CAPTURE(game);
        CHECK((*this)(command, game).starts_with("! "));
    }
    // What the pages offer a way back for.
    bool has_originals(std::string_view game = "boats") const {
        const auto report = json::read<json::Value>((*this)("exe_rtx_inspect", game)).value();
        // The first flag speaks for the libraries, the second for the pack; either one is enough.
        return report.has("backupPresent", true) || report.has("experimentalActive", true);
    }
};

// Has a dxgi.dll and a dlss5.ini of its own, so a pack that overwrote them without keeping them
// would be noticed.
const FolderContent next_version = {{"Boats.exe", windows_program()}, {"nvngx_dlss.dll", x64_library("next resolution")},
                                    {"dxgi.dll", "its own"}, {"dlss5.ini", "; its own"}};

}

TEST_CASE("originals go back to the folder that they came from, not to the one that the game has now") {
    for (auto& [command, way_back] : changes) {
        Shelf shelf;
        const auto next = shelf.folder / "Boats 2";
        lay(next, next_version);
        shelf.does(command);
        const auto changed = shelf.now();

        shelf.choose("boats", next / "Boats.exe");
        // Backups exist under the same id, but they belong to the other folder. Offering them here
        // would put the old version's files into the new one.
        CHECK_FALSE(shelf.has_originals());
        shelf.refuses(way_back);
        CHECK(content_of(next) == next_version);
        shelf.does(command);                                  // each folder has its own
        shelf.does(way_back);
        CHECK(content_of(next) == next_version);
        CHECK(shelf.now() == changed);

        // Back in the first folder, its originals are found again although the second folder had
        // its own in the meantime.
        shelf.choose("boats", shelf.root / "Boats.exe");
        shelf.does(way_back);
        CHECK(shelf.now() == shelf.original);
        CHECK(content_of(shelf.backups) == FolderContent());
    }
}

TEST_CASE("a game that was moved gets its files back, be its old path known to the library or not") {
    for (auto& [command, way_back] : changes) {
        for (bool is_linked : {false, true}) {
            Shelf shelf;
            shelf.does(command);
            const auto moved = shelf.folder / "elsewhere/Boats";
            std::filesystem::create_directory(moved.parent_path());
            std::filesystem::rename(shelf.root, moved);
            // With the link, the old path still leads to the same files; without it, the path is
            // gone. Both must count as the same game.
            if (is_linked) std::filesystem::create_directory_symlink(moved, shelf.root);
            shelf.choose("boats", moved / "Boats.exe");
            CHECK(shelf.has_originals());
            // The files that were put in are still there. Taking them for originals now would lose
            // the real ones.
            shelf.does(command);                              // once more
            shelf.does(way_back);
            CHECK(content_of(moved) == shelf.original);
            CHECK(content_of(shelf.backups) == FolderContent());
        }
    }
}

TEST_CASE("who adds a folder again finds the originals that a removed game left") {
    for (auto& [command, way_back] : changes) {
        Shelf shelf;
        shelf.does(command);
        // Removing the game from the library leaves its backups. The new id differs, so the folder
        // has to lead to them.
        REQUIRE(library::remove_game(*(*shelf.store.lock())->library, "boats"));
        shelf.choose("custom-1", shelf.root / "Boats.exe");
        CHECK(shelf.has_originals("custom-1"));
        shelf.does(way_back, "custom-1");
        CHECK(shelf.now() == shelf.original);
        CHECK(content_of(shelf.backups) == FolderContent());
    }
}

TEST_CASE("a game that was removed, moved and added again gets its files back") {
    for (auto& [command, way_back] : changes) {
        Shelf shelf;
        shelf.does(command);
        REQUIRE(library::remove_game(*(*shelf.store.lock())->library, "boats"));
        const auto moved = shelf.folder / "elsewhere/Boats";
        std::filesystem::create_directory(moved.parent_path());
        std::filesystem::rename(shelf.root, moved);
        shelf.choose("custom-1", moved / "Boats.exe");
        // Neither the old id nor the old path leads to the originals here, and a second run must
        // still not keep the changed files in their place.
        shelf.does(command, "custom-1");                      // once more
        shelf.does(way_back, "custom-1");
        CHECK(content_of(moved) == shelf.original);
        CHECK(content_of(shelf.backups) == FolderContent());
    }
}

TEST_CASE("of two versions that got the same, each finds its own files when the other one is deleted") {
    for (auto& [command, way_back] : changes) {
        for (bool stays_with_next : {true, false}) {
            CAPTURE(stays_with_next);
            Shelf shelf;
            const auto next = shelf.folder / "Boats 2";
            lay(next, next_version);
            shelf.does(command);
            shelf.choose("boats", next / "Boats.exe");
            shelf.does(command);
            // Both folders received the same files, so their content alone does not tell which
            // originals belong to which.
            std::filesystem::remove_all(stays_with_next ? shelf.root : next);
            // The library still points to the second folder, so only the survival of the first one
            // needs a new choice.
            if (!stays_with_next) shelf.choose("boats", shelf.root / "Boats.exe");
            shelf.does(way_back);
            CHECK(content_of(stays_with_next ? next : shelf.root) == (stays_with_next ? next_version : shelf.original));
            CHECK_FALSE(shelf.has_originals());
        }
    }
}

TEST_CASE("what has lost its folder keeps no other file from going back") {
    for (auto& [command, way_back] : changes) {
        Shelf shelf;
        // Gives the subfolder a file of the game's own that a change can replace, so that
        // something is missing once the folder is gone.
        write_text(shelf.root / "plugins/nvngx_dlssnr.dll", "the game has one");
        auto before = shelf.now();
        shelf.does(command);
        std::filesystem::rename(shelf.root / "plugins", shelf.folder / "aside");
        // The answer is a refusal, yet the files in the main folder are back already. What could
        // not go back stays listed, so the second attempt below completes the rest.
        shelf.refuses(way_back);
        CHECK(shelf.now()["NVNGX_DLSS.dll"] == before["NVNGX_DLSS.dll"]);
        CHECK(shelf.now()["DXGI.dll"] == before["DXGI.dll"]);
        std::filesystem::rename(shelf.folder / "aside", shelf.root / "plugins");
        shelf.does(way_back);
        CHECK(shelf.now() == before);
    }
}

TEST_CASE("what the launcher installs gets nothing from the player's own copy, which keeps its originals") {
    for (auto& [command, way_back] : changes) {
        Shelf shelf;
        shelf.does(command);
        auto& library = *(*shelf.store.lock())->library;
        REQUIRE(library::remove_game(library, "boats"));
        // The managed copy takes over the id "boats" and also has an nvngx_dlss.dll, so both id
        // and file name match the player's backups.
        const auto installed = install(shelf.folder / "games/boats/1", "1", 1, {"game.exe", "nvngx_dlss.dll"});
        REQUIRE(put_game(library, "boats", library::ManagedInstallation{.current = installed}));
        const auto before = content_of(installed.root);
        CHECK_FALSE(shelf.has_originals());
        shelf.refuses(way_back);
        CHECK(content_of(installed.root) == before);
        // The player's own folder is still reachable under a new id, and its originals with it.
        shelf.choose("custom-1", shelf.root / "Boats.exe");
        shelf.does(way_back, "custom-1");
        CHECK(shelf.now() == shelf.original);
    }
}

TEST_CASE("what one game had replaced is not touched for another one") {
    for (auto& [command, way_back] : changes) {
        for (const char* program : {"Boats12.exe", "plugins/Inner.exe"}) {           // beside it, and below it
            CAPTURE(program);
            Shelf shelf;
            shelf.choose("other", shelf.root / program);
            // Taken after the second program was written, since that file is part of the folder
            // too.
            const auto before = shelf.now();
            // Both orders are tried, so it does not matter which of the two games was changed
            // first.
            for (auto [first, second] : {std::pair("boats", "other"), std::pair("other", "boats")}) {
                shelf.does(command, first);
                const auto changed = shelf.now();
                CHECK_FALSE(shelf.has_originals(second));
                shelf.refuses(command, second);
                shelf.refuses(way_back, second);
                CHECK(shelf.now() == changed);
                // A refused command must not even leave an empty folder of backups under the
                // second id.
                CHECK_FALSE(std::filesystem::exists(shelf.backups / second));
                shelf.does(way_back, first);
                CHECK(shelf.now() == before);
            }
        }
    }
}

TEST_CASE("two libraries whose names differ in case only both come back") {
    // The name "neither" matches no file, so removing it does nothing. In the other two rounds one
    // library is missing at the time of the restore and has to come back as well.
    for (const char* gone_meanwhile : {"neither", "NVNGX_DLSS.dll", "nvngx_dlss.dll"}) {
        CAPTURE(gone_meanwhile);
        Shelf shelf;
        write_text(shelf.root / "nvngx_dlss.dll", x64_library("another"));
        const auto before = shelf.now();
        shelf.does(upgrade);
        // Both names now hold the same new content, so the originals can be told apart only by
        // their exact spelling.
        CHECK(shelf.now()["nvngx_dlss.dll"] == shelf.now()["NVNGX_DLSS.dll"]);
        std::filesystem::remove(shelf.root / gone_meanwhile);
        shelf.does(restore);
        CHECK(shelf.now() == before);
    }
}

TEST_CASE("two lists with the same file, as earlier launchers made them, end with the first one's original") {
    Shelf shelf;
    shelf.choose("other", shelf.root / "Boats12.exe");
    const auto before = shelf.now();
    shelf.does(upgrade);
    const auto first = shelf.backups / "boats", aside = shelf.folder / "aside";
    // With the first list out of sight, the second upgrade starts as if nothing had been replaced,
    // and both lists end up naming the same files.
    std::filesystem::rename(first, aside);
    shelf.does(upgrade, "other");
    std::filesystem::rename(aside, first);
    // The second list was made on top of the first, so it has to be undone first. The first one
    // then brings the real originals.
    shelf.refuses(restore);
    shelf.does(restore, "other");
    shelf.does(restore);
    CHECK(shelf.now() == before);
    CHECK(content_of(shelf.backups) == FolderContent());
}

TEST_CASE("a library that is the newest already keeps nothing from working after a kill") {
    bool killed = true;
    for (int kills = 1; killed; ++kills) {
        CAPTURE(kills);
        Shelf shelf;
        // This library equals the new one before the upgrade, so the upgrade has nothing to change
        // in it.
        write_text(shelf.root / "sl.interposer.dll", shelf.newer.at("sl.interposer.dll"));
        const auto before = shelf.now();
        killed = killed_at(kills, [&] { (void)shelf(upgrade); });
        // Odd rounds repeat the upgrade before going back, even rounds go back directly.
        if (kills % 2) shelf.does(upgrade);
        // An early kill may leave nothing to restore, and the command would then be refused.
        if (shelf.has_originals()) shelf.does(restore);
        CHECK(shelf.now() == before);
    }
}

TEST_CASE("after a kill and an update of the game both buttons work, and the game has what the update brought") {
    for (auto& [command, way_back] : changes) {
        for (int kills = 1;; ++kills) {
            CAPTURE(command);
            CAPTURE(kills);
            Shelf shelf;
            const bool was_killed = killed_at(kills, [&] { (void)shelf(command); });
            // Only kills before the first replaced file matter here: backups may have been
            // written, but the game is still as it was.
            if (!was_killed || shelf.now() != shelf.original) break;           // from here on, files are replaced
            const FolderContent updated = {{"Boats.exe", windows_program()},
                                           {"NVNGX_DLSS.dll", x64_library("next resolution")},
                                           {"plugins/sl.common.dll", x64_library("next runtime")},
                                           {"DXGI.dll", "the next one"},
                                           {"nvngx_dlssnr.dll", "the game has one now"}};
            // The update replaces the whole folder, so whatever the killed command noted down
            // describes files that are gone.
            std::filesystem::remove_all(shelf.root);
            lay(shelf.root, updated);
            // Rounds 3, 6 and so on go back first, rounds 1, 4 and so on save a tuning, the others
            // do neither. Going back may be refused if nothing was noted, so its answer is
            // ignored.
            if (kills % 3 == 0) (void)shelf(way_back);
            if (kills % 3 == 1) shelf.tune();
            shelf.does(command);
            shelf.does(way_back);
            CHECK(shelf.now() == updated);
            CHECK(content_of(shelf.backups) == FolderContent());
        }
    }
}

TEST_CASE("a library that the game's own update brought is the game's from then on, and its original stays") {
    const auto updated = x64_library("next resolution"), original = x64_library("old resolution");
    for (bool puts_in_again : {false, true}) {
        Shelf shelf;
        shelf.does(upgrade);
        write_text(shelf.root / "NVNGX_DLSS.dll", updated);
        // The second upgrade keeps the updated library as the original to return. The older one is
        // no longer what the game needs, but it is not deleted.
        if (puts_in_again) shelf.does(upgrade);
        shelf.does(restore);
        auto expected = shelf.original;
        expected["NVNGX_DLSS.dll"] = updated;
        CHECK(shelf.now() == expected);
        // The old original stays on disk, yet the check below shows that the pages no longer offer
        // it.
        CHECK(content_of(shelf.backups) == FolderContent{{"boats/orig_000_nvngx_dlss.dll", original}});
        CHECK_FALSE(shelf.has_originals());
    }

    // One that was the newest already has its update, too.
    Shelf shelf;
    write_text(shelf.root / "NVNGX_DLSS.dll", shelf.newer.at("nvngx_dlss.dll"));
    shelf.does(upgrade);
    write_text(shelf.root / "NVNGX_DLSS.dll", updated);
    shelf.does(restore);
    CHECK(shelf.now()["NVNGX_DLSS.dll"] == updated);
}

TEST_CASE("of all originals that a game's updates took the place of, the last one of each file stays") {
    // Two have the same name. The game is in its fifth year, and was last changed in the fourth.
    struct OldGame : Shelf {
        OldGame() {
            for (int year = 1; year < 5; ++year) {
                update(year);
                does(upgrade);
                // In the second year the libraries also go back and are replaced again, so the
                // history holds a completed restore.
                if (year == 2) does(restore), does(upgrade);
            }
            // The fifth update comes without an upgrade after it, so the game's files are newer
            // than the list of the fourth year.
            update(5);
        }
        void update(int year) { lay(root, brought(year)); }
        static FolderContent brought(int year) {
            return {{"NVNGX_DLSS.dll", x64_library(fmt::format("of year {}", year))},
                    {"plugins/nvngx_dlss.dll", x64_library(fmt::format("another of year {}", year))}};
        }
        // Whether the game has what it brought last, and only what it brought before is kept.
        bool is_settled() const {
            // Contents are compared rather than names. A set hides duplicates, which is why the
            // number of files is checked as well.
            std::set<std::string> kept, last;
            for (auto& [_, content] : content_of(backups)) kept.insert(content);
            for (auto& [_, content] : brought(4)) last.insert(content);
            auto expected = original;
            for (auto& [file, content] : brought(5)) expected[file] = content;
            return now() == expected && kept == last && content_of(backups).size() == 2;
        }
    };
    for (const char* command : {upgrade, restore}) {
        bool killed = true;
        for (int kills = 1; killed; ++kills) {
            CAPTURE(command);
            CAPTURE(kills);
            OldGame shelf;
            killed = killed_at(kills, [&] { (void)shelf(command); });
            // If nothing is offered after the kill, the game has to be settled already.
            if (shelf.has_originals()) shelf.does(restore);
            CHECK(shelf.is_settled());
        }
    }
    for (int kills = 1;; ++kills) {                           // what is still listed can still be needed
        CAPTURE(kills);
        OldGame shelf;
        const bool killed = killed_at(kills, [&] { (void)shelf(restore); });
        // Ends when the restore gets through or when a kill leaves nothing listed.
        if (!killed || !shelf.has_originals()) break;
        write_text(shelf.root / "NVNGX_DLSS.dll", "damaged");
        shelf.does(restore);
        // A damaged file is no update, so the newest original that was kept returns: that of the
        // fourth year, as the fifth was never kept.
        CHECK(shelf.now()["NVNGX_DLSS.dll"] == OldGame::brought(4)["NVNGX_DLSS.dll"]);
    }
}

TEST_CASE("a damaged library and a pack's file that changed give way to the original") {
    auto cut_off = x64_library("");
    cut_off[70] = 1;                                          // a section, which is not there
    struct Case { Change change; const char* file; std::string now; };
    // An empty library and one that is cut short are damage, not an update. For a pack's file even
    // an intact library with other content gives way, unlike one that an update brings in place of
    // an upgraded library.
    const Case cases[] = {{changes[0], "NVNGX_DLSS.dll", ""},
                          {changes[0], "NVNGX_DLSS.dll", cut_off},
                          {changes[1], "DXGI.dll", x64_library("brought by itself")}};
    for (auto& [change, file, now] : cases) {
        Shelf shelf;
        shelf.does(change.command);
        write_text(shelf.root / file, now);
        shelf.does(change.way_back);
        CHECK(shelf.now() == shelf.original);
        CHECK(content_of(shelf.backups) == FolderContent());
    }
}

TEST_CASE("a kill while newer files take the place of those that were put in before costs no original") {
    for (auto& [command, way_back] : changes) {
        bool killed = true;
        for (int kills = 1; killed; ++kills) {
            CAPTURE(command);
            CAPTURE(kills);
            Shelf shelf;
            shelf.does(command);
            // The command now finds its own earlier files in the game. They are neither originals
            // nor the newest.
            shelf.bring_newer();
            killed = killed_at(kills, [&] { (void)shelf(command); });
            // Odd rounds complete the newer change first, even rounds go back from the
            // half-finished state. Both must reach the first content, not the files put in before.
            if (kills % 2) shelf.does(command);
            shelf.does(way_back);
            CHECK(shelf.now() == shelf.original);
            CHECK(content_of(shelf.backups) == FolderContent());
        }
    }
}
