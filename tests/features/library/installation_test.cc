/*
 * Takes one game through installs, repairs, backups, rollbacks, moves and uninstalls, and checks
 * which version is started, which are retained and where saved paths lead afterwards. Installed
 * holds the library's state in a temporary folder: version writes a release's program and
 * describes it, install records that description, and versions prints the outcome as "current:
 * retained ones". The steps of a test share this state and the files, so their order matters.
 * Calling version just for a path writes the program again, with the same content unless other
 * content is passed.
 */
#include "library/installation.h"
#include "catalogue/recipes.h"
#include "library/launch_target.h"
#include "library/relocation.h"
#include "support/program.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace library;

namespace {

// Any game that the launcher installs, and one without reviewed launch arguments.
const std::string game = "freedoom-1";

struct Installed : TemporaryFolder {
    // The base class is built first, so path is there when the library is loaded from it. The
    // folder is still empty then, which gives a library without games.
    Owned<State> state = load_local_library(path).value();

    // What a download leaves behind: a folder with the program, and what is known of it.
    InstalledVersion version(std::uint64_t release, std::string_view content = {}) const {
        // Release 2 gets games/freedoom-1/release-2/Game-2/bin/Game.exe. The number is in the
        // inner folder too, so a path into one release needs two changes to fit another.
        const Path root = path / "games" / game / fmt::format("release-{}", release);
        InstalledVersion version{.root = root,
                                 .executable = root / fmt::format("Game-{}/bin/Game.exe", release),
                                 .version = fmt::format("v{}", release),
                                 .release_id = release};
        // The number is part of the content, so the programs of two releases have different
        // hashes, while writing a release again keeps the recorded hash true.
        write_program(version.executable, fmt::format("{}{}", release, content));
        // The list spells the path in another case than the disk does, so looking the program up
        // in it cannot depend on equal case. The hash is read back from the disk, hence after the
        // write.
        version.files = {{fmt::format("game-{}/BIN/game.exe", release),
                          files::sha256_file(version.executable).value(), 1}};
        return version;
    }
    // Zero stands for a download or a repair; the tests pass another value for a version that
    // comes from a backup.
    std::string install(std::uint64_t release, std::uint64_t restored_at = 0) {
        InstalledVersion next = version(release);
        next.restored_at = restored_at;
        return told(record_managed_installation(*state, game, "Doom", std::move(next)));
    }
    std::string roll_back() { return told(rollback_game(*state, game)); }

    // The game has to be in the library, since the result of find is used unchecked. Take a copy
    // before changing anything.
    const Entry& entry() const { return *state->find(game); }
    // The version that is started, and those that are retained.
    std::string versions() const {
        // Finds the managed part also while the player's own program is the one started and the
        // installation waits as the other target.
        const auto* managed = installation(entry());
        std::string text = managed->current.version + ":";
        for (auto& version : managed->previous) text += " " + version.version;
        return text;
    }
    // Success becomes the empty string, so that a failed check shows the library's message.
    static std::string told(const Result<>& result) { return result ? "" : result.error().text; }
};

}

TEST_CASE("three earlier versions are retained, copies of the new one last") {
    Installed library;
    for (int release : {1, 2, 3, 4}) CHECK(library.install(release) == "");
    CHECK(library.versions() == "v4: v3 v2 v1");
    // The fourth retained version, v1, falls off the end.
    CHECK(library.install(5) == "");
    CHECK(library.versions() == "v5: v4 v3 v2");
    // v4 and v2 stay, v5 joins them in front, and the old copy of v3 goes behind them, where the
    // limit of three cuts it off. Installing v3 once more cuts its copy off in the same way.
    CHECK(library.install(3) == "");
    CHECK(library.versions() == "v3: v5 v4 v2");
    CHECK(library.install(3) == "");
    CHECK(library.versions() == "v3: v5 v4 v2");
    CHECK(library.entry().now.version_label == "v3");
}

TEST_CASE("a new version takes over what the player set") {
    Installed library;
    CHECK(library.install(1) == "");
    CHECK(library.entry().now.arguments == std::vector<std::string>{"-iwad", "freedoom1.wad"});
    const auto added = library.entry().added_at;

    // Made in release 1 alone. That the folder exists in release 2 afterwards is the work of the
    // install, as version writes no more than the program.
    std::filesystem::create_directories(library.version(1).root / "my" / "mods");
    CHECK(save_launch_options(*library.state, game, "-fast", "mine"));
    CHECK(set_working_directory(*library.state, game, library.version(1).root / "my" / "mods"));
    Entry entry = library.entry();
    entry.updates.mode = UpdateMode::automatic;
    CHECK(put_library_entry(*library.state, entry));

    CHECK(library.install(2) == "");
    CHECK(library.entry().now.arguments == std::vector<std::string>{"-fast"});
    CHECK(library.entry().now.working_directory == library.version(2).root / "my" / "mods");
    CHECK(std::filesystem::is_directory(*library.entry().now.working_directory));
    CHECK(library.entry().updates.mode == UpdateMode::automatic);
    CHECK(library.entry().added_at == added);

    // A folder outside the version's root is kept as it is by the next update.
    CHECK(set_working_directory(*library.state, game, library.path));
    CHECK(library.install(3) == "");
    CHECK(library.entry().now.working_directory == library.path);
}

TEST_CASE("what names the played version's folder follows updates and the way back, as its files do") {
    Installed library;
    CHECK(library.install(1) == "");
    // A format string that takes the release number: for release 2, "Game-{}/bin/saves" gives
    // release-2/Game-2/bin/saves. The case runs once for each subcase, and "saves" ignores the
    // number. It is chosen at run time, hence fmt::runtime below.
    std::string place;                                        // also in a folder that bears the version
    SUBCASE("beside the game") { place = "saves"; }
    SUBCASE("in the game") { place = "Game-{}/saves"; }
    SUBCASE("beside its program") { place = "Game-{}/bin/saves"; }
    const auto saves_of = [&](std::uint64_t release) {
        return library.version(release).root / fmt::format(fmt::runtime(place), release);
    };
    const Path saves = saves_of(1);
    std::filesystem::create_directories(saves);
    CHECK(save_launch_options(*library.state, game, "-savedir=" + saves.native(), ""));
    CHECK(set_working_directory(*library.state, game, saves));
    // The saved argument and the working directory must point into the given release, the folder
    // must exist there, and the path once saved for release 1 must lead to it. Of the three
    // releases, the library may name the folder of this one alone, although others are retained.
    const auto follows = [&](std::uint64_t release) {
        const Path now = saves_of(release);
        CHECK(library.entry().now.arguments[0] == "-savedir=" + now.native());
        CHECK(library.entry().now.working_directory == now);
        CHECK(std::filesystem::is_directory(now));
        CHECK(files::rebase_relocated_path(library.entry().relocated_roots, saves) == now);    // for launch profiles
        for (std::uint64_t other : {1, 2, 3})
            CHECK(is_named(*library.state, saves_of(other)) == (other == release));
    };
    CHECK(library.install(2) == "");
    follows(2);
    CHECK(library.install(3) == "");
    follows(3);
    // "v3: v2 v1" becomes "v2: v3 v1", so the second rollback returns to v3 and does not go on to
    // v1.
    CHECK(library.roll_back() == "");
    follows(2);
    CHECK(library.roll_back() == "");
    follows(3);
}

TEST_CASE("what names a folder from before a move is found in the next version, also if an earlier launcher moved it") {
    Installed library;
    CHECK(library.install(1) == "");
    Entry entry = library.entry();
    // Stands for a move that was recorded before; /old need not exist. After the update, the
    // lookup has to join both steps: the old root leads to release 1, that one to release 2, and
    // Game-1 has to become Game-2 on the way.
    entry.relocated_roots = {{"/old/release-0-1", library.version(1).root}};
    CHECK(put_library_entry(*library.state, entry));
    CHECK(library.install(2) == "");
    CHECK(files::rebase_relocated_path(library.entry().relocated_roots, "/old/release-0-1/Game-1/saves") ==
          library.version(2).root / "Game-2/saves");
}

TEST_CASE("a rollback starts the newest other version, if its program is as it was installed") {
    Installed library;
    CHECK(library.roll_back() == "This game is not installed.");
    CHECK(library.install(1) == "");
    // Leaves "v1: v1", and a copy of the version being played is nothing to go back to.
    CHECK(library.install(1) == "");
    CHECK(library.roll_back() == "There is no different retained version to roll back to.");
    CHECK(library.install(2) == "");
    CHECK(library.roll_back() == "");
    // v2 was just left and goes to the front; the second copy of v1 stays behind it.
    CHECK(library.versions() == "v1: v2 v1");
    CHECK(library.entry().now.executable == library.version(1).executable);
    CHECK(library.entry().now.version_label == "v1");
    CHECK(library.roll_back() == "");
    CHECK(library.versions() == "v2: v1 v1");

    // Overwrites the retained program on the disk, while the library still has the hash from its
    // installation. The refusal must leave the versions as they were.
    library.version(1, "changed");
    CHECK(library.roll_back() == "The retained executable changed. Reinstall a clean version before rolling back.");
    CHECK(library.versions() == "v2: v1 v1");

    // The program of v1 is still the changed one, so the answer below also shows that the hold is
    // looked at before the file.
    Entry held = library.entry();
    held.updates.hold = true;
    CHECK(put_library_entry(*library.state, held));
    CHECK(library.roll_back() ==
          "This installed version is held. Turn off the hold in Update policy to switch versions.");
}

TEST_CASE("nobody goes back to a version that an uninstall has broken, but to one on a disk that is away") {
    Installed library;
    for (int release : {1, 2}) CHECK(library.install(release) == "");
    // Kept as a path, since calling version(1) later would write the missing program again.
    const Path broken = library.version(1).executable;
    std::filesystem::remove(broken);                          // the launcher was killed then
    CHECK(versions_to_forget(library.entry(), library.version(2)).size() == 1);
    CHECK(library.install(2) == "");
    CHECK(library.versions() == "v2: v2");
    CHECK(library.roll_back() == "There is no different retained version to roll back to.");

    const Path games = library.path / "games", away = library.path / "away";
    std::filesystem::rename(games, away);
    // Writing release 3 creates the games folder anew. The release is therefore moved to a place
    // of its own and the folder removed, so that for the retained versions the whole folder is
    // missing and not just a program, as with v1 above.
    InstalledVersion next = library.version(3);
    const Path here = library.path / "here";
    std::filesystem::rename(next.root, here);
    std::filesystem::remove_all(games);
    // exchange hands over the old root and sets the new one in the same step. The relative part,
    // Game-3/bin/Game.exe, is then put below the new root.
    next.executable = here / next.executable.lexically_relative(std::exchange(next.root, here));
    CHECK(record_managed_installation(*library.state, game, "Doom", std::move(next)));
    CHECK(library.versions() == "v3: v2 v2");
}

TEST_CASE("what was played before a backup was restored stays within reach after the next update") {
    Installed library;
    for (int release : {1, 2}) CHECK(library.install(release) == "");
    CHECK(library.install(1, 1) == "");
    CHECK(library.versions() == "v1: v2 v1");
    // The v2 from before the backup stays in front, although copies of the new version otherwise
    // go last.
    CHECK(library.install(2) == "");
    for (int i = 0; i < 2; ++i) {                             // there and back
        // Both rounds print the same text, because the two copies of v2 change places. The
        // rollback takes the first retained one, though its version equals the current one.
        CHECK(library.versions() == "v2: v2 v1 v1");
        CHECK(library.roll_back() == "");
    }
}

TEST_CASE("who tries one backup after another goes back to what he had before them") {
    Installed library;
    constexpr std::uint64_t minute = 60'000;
    CHECK(library.install(1) == "");
    // The backups come one minute apart, so none of them counts as played: v1 stays in front, the
    // others follow from the newest, and v2 is cut off.
    for (std::uint64_t backup : {2, 3, 4, 5}) CHECK(library.install(backup, (1000 + backup) * minute) == "");
    CHECK(library.versions() == "v5: v1 v4 v3");
    // 95 minutes after v5 was restored, v5 counts as what was played and goes before v1. One
    // minute after v6 that does not happen again: v6 comes second and v5 keeps its place.
    CHECK(library.install(6, 1100 * minute) == "");           // after an evening with the last one
    CHECK(library.versions() == "v6: v5 v1 v4");
    CHECK(library.install(7, 1101 * minute) == "");
    CHECK(library.versions() == "v7: v5 v6 v1");              // what was just left is never the one that goes
}

TEST_CASE("a repair of what a backup brought back leaves no copy to go back to") {
    Installed library;
    CHECK(library.install(1, 1) == "");
    // The same release without a restore time is a repair, which takes the place of the restored
    // copy. A backup after a plain install, by contrast, keeps the earlier copy within reach.
    CHECK(library.install(1) == "");
    CHECK(library.roll_back() == "There is no different retained version to roll back to.");
}

TEST_CASE("what names a copy of a release holds for the copy that is played") {
    Installed library;
    // Moving release-1 away frees its path for the next call. The three copies have the same
    // release and program and differ in their roots, so paths are all that tells them apart.
    const auto copy = [&](std::string name) {
        InstalledVersion next = library.version(1);
        const Path root = library.path / "games" / game / name;
        std::filesystem::rename(next.root, root);
        next.executable = root / next.executable.lexically_relative(std::exchange(next.root, root));
        return next;
    };
    std::vector<InstalledVersion> copies = {copy("a"), copy("b"), copy("c")};
    // Follows the recorded moves from the program of a copy to where that path leads now.
    const auto played = [&](const InstalledVersion& named) {
        return files::rebase_relocated_path(library.entry().relocated_roots, named.executable);
    };
    const auto record = [&](InstalledVersion next) {
        CHECK(record_managed_installation(*library.state, game, "Doom", std::move(next)));
    };
    record(copies[0]);
    CHECK(save_launch_options(*library.state, game, "-file " + (copies[0].root / "my.wad").native(), ""));
    record(copies[1]);                                        // repaired
    copies[2].restored_at = 1;
    record(copies[2]);                                        // from a backup
    for (auto& named : copies) CHECK(played(named) == copies[2].executable);
    CHECK(library.entry().now.arguments[1] == copies[2].root / "my.wad");
    // Goes from c back to b, which was played before the backup. Names of c have to lead to b now,
    // against the direction in which the update had recorded them.
    CHECK(library.roll_back() == "");
    for (auto& named : copies) CHECK(played(named) == copies[1].executable);

    // Only the records of a local copy are changed here; no folder is renamed and the entry is not
    // put back. Each recorded root gets its new name, and the names of all three copies still have
    // to lead to the program.
    std::map<Path, Path> moved;
    for (auto& version : recorded_versions(library.entry())) moved[version->root] = version->root.native() + "-moved";
    Entry entry = library.entry();
    REQUIRE(relocate(entry, moved));
    for (auto& named : copies)
        CHECK(files::rebase_relocated_path(entry.relocated_roots, named.executable) == entry.now.executable);

    // Remembered before the release, while the entry still has its moves. Installing a again can
    // then lead the older names to it.
    CHECK(remember_uninstalled_game(*library.state, library.entry()));
    CHECK(release_managed_installation(*library.state, game));
    record(copies[0]);                                        // installed again
    for (auto& named : copies) CHECK(played(named) == copies[0].executable);
    remember_uninstalled_game(*library.state, library.entry());
    CHECK(release_managed_installation(*library.state, game));
    const Path own = write_program(library.path / "own.exe", "own");
    REQUIRE(import_executable(*library.state, game, "Doom", files::validate_windows_executable(own).value()));
    record(copies[1]);                                        // in place of the player's own program
    for (auto& named : copies) CHECK(played(named) == copies[1].executable);
    CHECK(library.install(2) == "");
    for (auto& named : copies) CHECK(played(named) == library.version(2).executable);
}

TEST_CASE("a game that was uninstalled starts again as the player had set it") {
    Installed library;
    CHECK(library.install(1) == "");
    const auto in_game = [&](std::uint64_t release) { return library.version(release).root / "saves"; };
    const std::vector<std::string> usual = {"-iwad", "freedoom1.wad"};
    // folder is the working directory before the uninstall, found the one expected after release 2
    // is installed, empty for none. The subcases change these for their own run.
    Path folder = in_game(1), found = in_game(2);
    // Built before a subcase changes found, so the argument is expected to lead into release 2
    // even where the working directory is elsewhere or lost.
    std::vector<std::string> arguments = {"-savedir=" + found.native()};
    bool is_merged = false;
    std::optional<std::vector<std::string>> taken_over;
    SUBCASE("in its own folder") {}
    // With a file of that name in release 2, the folder cannot be made there, so the game starts
    // without a working directory of its own.
    SUBCASE("in its own folder, where the next version has a file") { write_text(found, "saves"), found = ""; }
    SUBCASE("elsewhere") { found = folder = library.path / "saves"; }
    SUBCASE("elsewhere, on a disk that is away") { folder = library.path / "away", found = ""; }
    // These marks say that arguments and folder were merged in, so neither is brought back: the
    // usual arguments return and no folder is set.
    SUBCASE("as the library backup of another program said") { is_merged = true, found = "", arguments = usual; }
    // The arguments passed in win over the remembered ones and stand before the usual ones: two
    // words of his, then "-iwad freedoom1.wad".
    SUBCASE("but not a copy of his own that is taken over") {
        taken_over = {"--config", "own.cfg"};
        found = "", arguments = {"--config", "own.cfg", "-iwad", "freedoom1.wad"};
    }
    std::filesystem::create_directories(folder);
    CHECK(save_launch_options(*library.state, game, "-savedir=" + in_game(1).native(), ""));
    CHECK(set_working_directory(*library.state, game, folder));
    Entry entry = library.entry();
    entry.now.merged_arguments = entry.now.merged_folders = is_merged;
    CHECK(remember_uninstalled_game(*library.state, entry));
    CHECK(release_managed_installation(*library.state, game));
    // True for the disk that is away alone. The folder had to exist while it was set and has to be
    // missing at the next install.
    if (folder != in_game(1) && found.empty()) std::filesystem::remove(folder);

    CHECK(record_managed_installation(*library.state, game, "Doom", library.version(2), {}, taken_over));
    CHECK(library.entry().now.arguments == arguments);
    CHECK(library.entry().now.working_directory.value_or("") == found);
    CHECK((found.empty() || std::filesystem::is_directory(found)));
}

TEST_CASE("what an older launcher brought back from backups has files of its own") {
    Installed library;
    for (int release : {1, 2, 3}) CHECK(library.install(release) == "");
    Document document = *library.state->stored;
    Entry entry = library.entry();
    // The older form is a plain mark without a time, here on v3 and v2 but not on v1.
    entry.now.managed->current.restored = entry.now.managed->previous[0].restored = true;
    document.entries[game] = std::make_shared<const Entry>(entry);
    // Written past the library's own functions, so that the old form is on the disk when the
    // library is loaded again.
    REQUIRE(store::write_state_file(library / "library-v1.json", document, 1'000'000));
    library.state = load_local_library(library.path).value();

    const auto& [current, previous] = *library.entry().now.managed;
    // Loading turns each mark into a restore time, a different one for each version, so that the
    // two are not taken for the same copy. The unmarked v1 keeps zero.
    CHECK(current.restored_at != 0);
    CHECK(previous[0].restored_at != 0);
    CHECK(previous[0].restored_at != current.restored_at);
    CHECK(previous[1].restored_at == 0);
    CHECK(library.install(4) == "");
    CHECK_FALSE(text_in(library / "library-v1.json").contains(R"("restored":)"));
}

TEST_CASE("a game that its wizard builds keeps both, and Play starts what the player chose") {
    // Lets the catalogue treat the game as one with a setup wizard for as long as this object
    // lives.
    catalogue::SupportFor setup(
        game,
        {.mode = "setup", .recipe = catalogue::Recipe{.executable = "pythonw.exe", .arguments = {"-m", "wizard"}}});
    Installed library;
    const auto select = [&](bool wizard) { return Installed::told(select_setup_target(*library.state, game, wizard)); };
    const auto import = [&](const Path& program) {
        return Installed::told(import_executable(*library.state, game, "Doom",
                                                 files::validate_windows_executable(program).value()));
    };
    CHECK(select(true) == "Add this game first.");
    CHECK(library.install(1) == "");
    CHECK(select(false) == "Choose a built game first.");
    CHECK(import(library.version(1).executable) ==
          "Choose the game executable created by setup. This file runs the setup wizard.");

    // The built game lies inside release 1, in a folder that an update would otherwise translate
    // to release 2.
    const Path built = write_program(library.version(1).root / "built" / "doom.exe", "built");
    CHECK(import(built) == "");
    // The import puts the built game first, without arguments, and moves the wizard to other with
    // those of its recipe.
    CHECK(library.entry().now.executable == built);
    CHECK(library.entry().now.arguments.empty());
    CHECK(library.entry().other->arguments == std::vector<std::string>{"-m", "wizard"});

    CHECK(library.install(2) == "");                          // a new wizard, while the built game is played
    CHECK(library.entry().now.executable == built);
    // The path leads to itself although it is below the replaced root, because release 2 has no
    // built game.
    CHECK(files::rebase_relocated_path(library.entry().relocated_roots, built) == built);
    CHECK(library.versions() == "v2: v1");
    CHECK(select(true) == "");
    CHECK(library.entry().now.executable == library.version(2).executable);
    // Choosing the wizard while it is already chosen succeeds and leaves it in place.
    CHECK(select(true) == "");
    CHECK(library.entry().now.managed);

    // Only the wizard is taken away; the built game moves up from other, so the entry remains.
    CHECK(release_managed_installation(*library.state, game));
    CHECK(library.entry().now.executable == built);
    CHECK_FALSE(library.entry().other);

    CHECK(library.install(3) == ""); // the built game moves aside for a wizard that is new again
    CHECK(library.entry().now.executable == library.version(3).executable);
    CHECK(library.entry().other->executable == built);
}

TEST_CASE("a pair stays usable when the catalogue no longer knows of a wizard") {
    Installed library;
    const Path built = write_program(library.path / "built" / "doom.exe");
    {
        // Ends with this block. The pair is made while the catalogue knows of a wizard, and the
        // wizard is the chosen one when that knowledge goes.
        catalogue::SupportFor setup(game, {.mode = "setup"});
        CHECK(library.install(1) == "");
        CHECK(import_executable(*library.state, game, "Doom", files::validate_windows_executable(built).value()));
        CHECK(select_setup_target(*library.state, game, true));
    }
    CHECK(select_setup_target(*library.state, game, false).error() ==
          Error("This library entry does not have a paired setup wizard and game."));

    // Without a wizard the import replaces the pair by a single program. Loading again shows that
    // what was stored keeps the reader's rules.
    SUBCASE("after an import the next start reads the library") {
        CHECK(import_executable(*library.state, game, "Doom", files::validate_windows_executable(built).value()));
        CHECK_FALSE(library.entry().other);
        CHECK(load_local_library(library.path));
    }
    SUBCASE("after the wizard is uninstalled the game is there") {
        CHECK(release_managed_installation(*library.state, game));
        CHECK(library.entry().now.executable == built);
    }
}
