/*
 * Checks that moving a game to another library either completes or leaves the game playable where
 * it was. Moving sets up a game with two recorded versions, a save that no record mentions, and a
 * second library. plan() settles under the lock what is to move; move_game() then copies, switches
 * the library entry to the copy and clears the original, except for what the player may still
 * need. Tests interfere at chosen file steps or kill the move at one step after another, and
 * is_whole() then judges whatever the library has recorded. The last test makes the same move
 * through the launcher's commands.
 */
#include "storage/move.h"
#include "storage/state.h"
#include "support/installation.h"
#include "support/killed.h"
#include "support/player.h"
#include "support/profile.h"
#include "support/soon.h"
#include <doctest/doctest.h>
#include <fmt/format.h>
#include <set>

using namespace storage;
using files::Step;

namespace {

constexpr std::string_view complete = "Move complete. Tolvu switched to the verified copy.";

// A game with two versions and a save in the main library, and another library to move to.
struct Moving : Profile {
    TemporaryFolder disk;
    const Path old = folder / "games/openttd", library = disk / "Tolvu Library";
    std::string location;
    WorkProgress move;

    Moving() {
        // Held until the constructor ends, because the locations and the library are changed under
        // one lock.
        auto core = *store.lock();
        REQUIRE(add_location(core->storage->locations, disk.path));
        location = text_in(library / ".tolvu-library");
        REQUIRE(put_game(*core->library, "openttd",
                         {{install(old / "release-2-a", "2", 2), {install(old / "release-1-a", "1", 1)}}}));
        // Neither the save nor the empty folder is in the version's list of files, so both stand
        // for what the player added.
        write_file(old / "release-2-a/save/1.sav", "mine");
        std::filesystem::create_directory(old / "release-2-a/empty");
    }
    Result<MovePlan> plan(std::string game = "openttd", std::optional<std::string> to = {}) {
        // The lock ends with this statement. The move gets the store afterwards and must be able
        // to take it.
        return plan_move(**store.lock(), game, to.value_or(location));
    }
    // Puts an exclamation mark before errors, so they differ from the message of a completed move.
    // It needs a plan that succeeds; tests of refusals call plan() themselves.
    std::string run() {
        const auto outcome = move_game(store, plan().value(), move);
        return outcome ? *outcome : "! " + outcome.error().text;
    }
    // As a player does it: what earlier moves left goes too.
    void go(const std::string& location) {
        WorkProgress move;
        const auto plan = this->plan("openttd", location).value();
        REQUIRE(move_game(store, plan, move));
        REQUIRE(list_earlier_copies(store, plan, {}));
    }
    const library::Entry& entry() { return *(*store.lock())->library->find("openttd"); }
};

// Whether the game can be played as the library has it, with its save.
bool is_whole(const library::Entry& entry) {
    // Each recorded version, older ones included, must have all its files unchanged. The save is
    // in no such list, so its content is compared separately.
    for (auto* version : library::recorded_versions(entry)) {
        const auto verified = files::verify_owned_files(version->root, version->files);
        if (!verified || verified->healthy != version->files.size()) return false;
    }
    return text_in(entry.now.managed->current.root / "save/1.sav") == "mine" &&
           std::filesystem::exists(entry.now.executable);
}

std::string names_in(const Path& folder) {
    std::set<std::string> names;
    // Folders are read in no fixed order; the set sorts the names so that the result can be
    // compared with one text.
    for (auto& entry : std::filesystem::directory_iterator(folder)) names.insert(entry.path().filename());
    return fmt::format("{}", fmt::join(names, " "));
}

}

TEST_CASE("a game moves with all its versions, and what the player added is in both places") {
    Moving game;
    // Does not count as the player's file: its bytes are missing from the total below, and
    // release-1-a goes completely in spite of it.
    write_text(game.old / "release-1-a/.quellspire-setup.log", "the launcher's own");
    const auto changed = std::filesystem::last_write_time(game.old / "release-2-a/save/1.sav");
    CHECK(game.run() ==
          fmt::format("{} Saves, mods, and other remaining files were kept in the original folder too.", complete));
    const auto& entry = game.entry();
    CHECK(is_whole(entry));
    const Path root = entry.now.managed->current.root;
    CHECK(root.parent_path() == game.library / "openttd");
    CHECK(root.filename().native().starts_with("release-2-"));
    // The copy gets a folder name of its own and does not take over the old one.
    CHECK(root.filename() != "release-2-a");
    CHECK(std::filesystem::last_write_time(root / "save/1.sav") == changed);
    CHECK(std::filesystem::exists(root / "empty"));
    CHECK(game.move.done == game.move.total);
    // Two versions with 22 installed bytes each and the four bytes of the save make 48.
    CHECK(game.move.total == 2 * 22 + 4);
    CHECK(std::distance(std::filesystem::directory_iterator(game.library), {}) == 2);      // the marker and the game

    CHECK(text_in(game.old / "release-2-a/save/1.sav") == "mine");
    CHECK_FALSE(std::filesystem::exists(game.old / "release-2-a/game.exe"));
    // The empty folder is copied, but it is no reason to keep anything in the original.
    CHECK_FALSE(std::filesystem::exists(game.old / "release-2-a/empty"));
    CHECK_FALSE(std::filesystem::exists(game.old / "release-1-a"));

    // With the save gone from the copy, the way back has nothing of the player's to leave behind.
    // The message then lacks its second sentence, and the game's folder in that library goes.
    std::filesystem::remove(root / "save/1.sav");
    std::filesystem::remove(root / "save");
    std::filesystem::remove_all(game.old);
    game.location = "app";
    CHECK(game.run() == complete);                            // and back
    CHECK(game.entry().now.managed->current.root.parent_path() == game.old);
    CHECK_FALSE(std::filesystem::exists(game.library / "openttd"));
}

TEST_CASE("a game that moves away and back again and again leaves one copy of the player's files") {
    Moving game;
    const Path save = game.old / "release-2-a/save";
    // 1.sav stays the same through all moves, while 2.sav is changed after the first one, so the
    // two show how equal and differing files are treated.
    write_file(save / "2.sav", "older");
    game.go(game.location);
    write_text(game.entry().now.managed->current.root / "save/2.sav", "newer");
    const std::string home(main_library);
    // With the moves before and after the loop these are six, and the game ends in the main
    // library.
    for (int i = 0; i < 2; ++i) game.go(home), game.go(game.location);
    game.go(home);
    CHECK(is_whole(game.entry()));
    CHECK(names_in(save) == "2.sav");                         // which differs from today's
    const auto copies = [](const Path& folder) {
        return std::ranges::count(std::filesystem::recursive_directory_iterator(folder), Path("1.sav"),
                                  [](auto& entry) { return entry.path().filename(); });
    };
    // Here the copy is the one in the current version. The one in the other library was left there
    // by the last move; those of earlier moves are gone.
    CHECK(copies(game.old) == 1);
    CHECK(copies(game.library) == 1);
}

TEST_CASE("a game that comes back leaves no copies of its older versions, also where their packages' folders differ") {
    Moving game;
    const auto version = [&](int number) {
        // The package's folder bears the version number, so an equal mod lies in boats-3/mods in
        // one version and in boats-4/mods in the next.
        const std::string folder = fmt::format("boats-{}", number);
        const Path root = game.old / fmt::format("release-{}-b", number);
        auto installed = install(root, folder, number, {folder + "/game.exe"});
        installed.executable = root / folder / "game.exe";
        write_file(root / folder / "mods/large", "mine");
        return installed;
    };
    REQUIRE(put_game(*(*game.store.lock())->library, "openttd", {{version(4), {version(3)}}}));
    game.go(game.location);
    // The way out leaves the mod in the original. The way back brings an equal one under a new
    // folder name, so both old folders can go.
    CHECK(std::filesystem::exists(game.old / "release-3-b/boats-3/mods/large"));
    game.go(std::string(main_library));
    for (auto name : {"release-3-b", "release-4-b"}) CHECK_FALSE(std::filesystem::exists(game.old / name));
}

TEST_CASE("an original stays whole while another game uses a file of it") {
    Moving game;
    {
        // The block gives the lock back before the move below needs it.
        auto core = *game.store.lock();
        const auto port = install(game.folder / "port", "1");
        library::Entry entry{.game_id = "custom-port",
                             .now = {.executable = port.executable, .sha256 = std::string(64, 'a')}};
        // The other game's own program lies elsewhere; one of its arguments names the file. That
        // is enough to hold release-2-a, while release-1-a, which it does not use, goes.
        entry.now.arguments = {"-iwad", (game.old / "release-2-a/data/level.dat").native()};
        REQUIRE(library::put_library_entry(*core->library, std::move(entry)));
    }
    CHECK(game.run().ends_with("kept in the original folder too."));
    CHECK(is_whole(game.entry()));
    CHECK(std::filesystem::exists(game.old / "release-2-a/data/level.dat"));
    CHECK_FALSE(std::filesystem::exists(game.old / "release-1-a"));
}

TEST_CASE("an engine file that the player changed is kept in the original too, whenever that was") {
    Moving game;
    const Path first = game.old / "release-2-a/data/level.dat", second = game.old / "release-1-a/data/level.dat";
    // With an equal length, the size does not give the change away; the content has to be
    // compared.
    write_text(first, "DATA/LEVEL.DAT");                      // as long as before
    // Changes the older version's file in the middle of the move, at the first rename in the
    // destination. No failure is returned, so the move goes on and has to notice the change before
    // it clears the original.
    const At at(Step::rename, 1, game.library, [&] { write_text(second, "DATA/LEVEL.DAT"); return files::Failure(); });
    CHECK(game.run().ends_with("kept in the original folder too."));
    CHECK(text_in(first) == "DATA/LEVEL.DAT");
    CHECK(text_in(second) == "DATA/LEVEL.DAT");
    // The earlier change has been copied as well, so the moved game plays with it, and the
    // unchanged game.exe leaves the original.
    CHECK(text_in(game.entry().now.managed->current.root / "data/level.dat") == "DATA/LEVEL.DAT");
    CHECK_FALSE(std::filesystem::exists(game.old / "release-2-a/game.exe"));
}

TEST_CASE("what cannot move is refused before anything happens") {
    Moving game;
    const auto refusal = [&](std::string id = "openttd", std::optional<std::string> to = {}) {
        auto plan = game.plan(id, to);
        return plan ? "" : plan.error().text;
    };
    CHECK(refusal("openttd", "app") == "Choose another library folder.");
    CHECK(refusal("openttd", "other") == "Unknown library location.");
    CHECK(refusal("freedoom-1") == "Install this game first.");
    auto core = *game.store.lock();
    library::State& library = *core->library;
    // Given back here because plan() takes the lock in each check that follows.
    core.release();
    // release-2-a2 begins with the name of a version's folder but is another folder, so this
    // shortcut does not hinder the move. The later one into release-1-a does, although that is the
    // older version.
    REQUIRE(put_game(library, "custom-a", {}, game.old / "release-2-a2/game.exe"));
    CHECK(refusal("custom-a") == "Tolvu can move managed installs.");
    CHECK(refusal() == "");
    REQUIRE(put_game(library, "custom-a", {}, game.old / "release-1-a/game.exe"));
    CHECK(refusal() == "Another library shortcut uses this game's files. Update that shortcut before moving the game.");
    const auto version = install(game.old / "release-2-a", "2");
    // Records the current version as its own predecessor, so two records point to one folder.
    REQUIRE(put_game(library, "openttd", {{version, {version}}}));
    CHECK(refusal() == "Two recorded versions share a folder. Verify this game before moving it.");
    (*game.store.lock())->storage->operations["openttd"];
    // The bare index above creates an entry for the game, and its presence alone counts as a
    // running operation.
    CHECK(refusal() == "Wait for the library storage operation to finish.");
}

TEST_CASE("a move that fails leaves the game as it was, and nothing behind") {
    // Two ways to interfere: broken makes the step fail, whereas during does something at that
    // moment and lets the step pass, so the move has to find out by itself.
    const auto broken = [] { return std::make_error_code(std::errc::io_error); };
    const auto during = [](auto act) { return [=] { act(); return files::Failure(); }; };
    constexpr const char* inactive =
        "! Could not activate the copied game folder. Check the destination and try again.";
    Moving game;
    const auto save = game.old / "release-2-a/save/1.sav";
    // Called while the move creates a file. It takes the lock itself, so the move must not hold it
    // while copying.
    const auto edit = [&](std::string label) {
        auto core = *game.store.lock();
        library::Entry changed = *core->library->find("openttd");
        changed.now.version_label = std::move(label);
        REQUIRE(library::put_library_entry(*core->library, std::move(changed)));
    };
    // The act happens at the n-th step of its kind inside the destination library. A rename with n
    // = 2 lets the first one through and fails the second, so the first has to be undone too.
    struct Case { Step step; int n; std::function<files::Failure()> act; const char* message; };
    for (auto& [step, n, act, message] : std::initializer_list<Case>{
             {Step::make_folder, 2, broken, "! Could not prepare the destination library."},
             {Step::make_folder, 4, broken, "! Could not create a copied game folder."},
             {Step::create, 2, broken, "! Could not create a file in the destination library."},
             {Step::write, 3, broken, "! Could not copy an installed file. Check free space."},
             {Step::flush, 1, broken, "! Could not flush the copied installation."},
             {Step::rename, 1, broken, inactive},
             {Step::rename, 2, broken, inactive},
             {Step::flush_folder, 2, broken, inactive},
             {Step::create, 1, during([&] { game.move.cancel.request_stop(); }),
              "! Move cancelled. Tolvu kept the original installation."},
             {Step::flush, 1, during([&] { write_text(game.old / "release-2-a/new", ""); }),
              "! Files in the original installation changed during the move. Try again after closing other tools."},
             {Step::create, 1, during([&] { edit("mine"); }),
              "! The library entry changed during the move. Start the move again."}}) {
        CAPTURE(message);
        {
            // Lives until the end of the block, so the interference is over before the results are
            // looked at.
            const At at(step, n, game.library, act);
            CHECK(game.run() == message);
        }
        // All rounds share one game, so what a round may have left is put back: a stop once
        // requested stays requested, and one case adds a file to the original.
        game.move.cancel = {};
        std::filesystem::remove(game.old / "release-2-a/new");
        CHECK(is_whole(game.entry()));
        CHECK(game.entry().now.managed->current.root == game.old / "release-2-a");
        // The one entry is the marker; not even an empty folder for the game may remain.
        CHECK(std::distance(std::filesystem::directory_iterator(game.library), {}) == 1);
    }
    // Now the copying succeeds and saving the library entry fails, so copies that are already
    // complete have to be removed from the destination.
    const At at(Step::write, 1, game.folder / "library-v1.json.tmp", broken);
    CHECK(game.run() == "! Could not flush local data.");
    CHECK(is_whole(game.entry()));
    CHECK(std::distance(std::filesystem::directory_iterator(game.library), {}) == 1);
}

TEST_CASE("killed at any moment of a move, the next start has the whole game, and only once") {
    Moving game;
    // One plan serves all rounds, because both folders are put back at the same paths with the
    // same content after each.
    const MovePlan plan = game.plan().value();
    TemporaryFolder data, disk;                               // as each attempt finds them
    copy_folder(game.folder.path, data.path);
    copy_folder(game.disk.path, disk.path);
    std::set<Path> seen;
    int step = 1;
    // The last round is the one in which no kill comes, so a move that ran to its end goes through
    // the same checks.
    for (bool killed = true; killed; ++step) {
        CAPTURE(step);
        killed = killed_at(step, [&] { (void)move_game(game.store, plan, game.move); });
        // Loads everything from disk as the next start would, and then finishes what the killed
        // move left open.
        Store next{Rank::core, "Library busy.", app::load(game.folder.path).value()};
        finish_leftovers(next);
        const auto entry = (*next.lock())->library->share("openttd");
        CHECK(is_whole(*entry));
        const Path home = entry->now.managed->current.root.parent_path();
        seen.insert(home);
        const bool has_moved = home != game.old;
        // The recorded folder tells on which side of the switch the kill fell. Before it the
        // destination must hold just its marker; after it the original may keep the save and
        // nothing else.
        CHECK(names_in(game.library) == (has_moved ? ".tolvu-library openttd" : ".tolvu-library"));
        if (has_moved) CHECK(names_in(game.old) == "release-2-a");
        if (has_moved) CHECK(names_in(game.old / "release-2-a") == "save");
        CHECK((*load_leftovers(game.folder.path)->lock())->earlier.empty());
        copy_folder(data.path, game.folder.path);
        copy_folder(disk.path, game.disk.path);
    }
    // Both places must have occurred; otherwise the kills all fell on one side of the switch. The
    // number of steps shows that the loop did not end early.
    CHECK(seen == std::set{game.old, game.library / "openttd"});
    CHECK(step > 40);
}

TEST_CASE("a player moves a game, watches it and finds it after a restart") {
    Player player;
    // The launcher is stopped while the test writes the library, and reads it when it starts again
    // below.
    player.launcher.reset();
    const Path old = player.data() / "games/openttd/release-1-a", disk = player.home / "disk";
    std::filesystem::create_directory(disk);
    {
        auto library = library::load_local_library(player.data()).value();
        REQUIRE(put_game(*library, "openttd", {{install(old, "1")}}));
    }
    player.start();
    // Prepares the answer for the folder dialog that the next command needs.
    player.launcher->say(fmt::format(R"({{"dialog":"{}"}})", disk.native()));
    CHECK(player("choose_library_storage") == "null");
    const auto id = text_in(disk / "Tolvu Library/.tolvu-library");
    const char* game = R"({"gameId":"openttd"})";
    CHECK(player("cancel_library_move", game) == "! This move has already finished.");
    const auto move = fmt::format(R"({{"gameId":"openttd","location":"{}"}})", id);
    CHECK(player("move_library_game", move) == "null");
    std::string storage;
    // The command returns before the move is over, so the state is asked for again until it is no
    // longer moving. The last answer stays in storage for the checks.
    REQUIRE(soon([&] {
        storage = player("game_library_storage", game);
        return !storage.contains(R"("state":"moving")");
    }));
    CHECK(storage.starts_with(fmt::format(R"({{"location":"{}",)", id)));
    // One version and no save, so 22 bytes and a message without the sentence about files that
    // were kept.
    CHECK(storage.find(fmt::format(
              R"("movement":{{"state":"complete","bytesCopied":22,"totalBytes":22,"message":"{}","canCancel":false}})",
              complete)) != storage.npos);
    CHECK(player("game_work").contains(R"("gameId":"openttd","kind":"move","state":"complete")"));
    CHECK(player("move_library_game", move) == "! Choose another library folder.");

    player.start();
    const auto later = player("game_library_storage", game);
    // The new location survives the restart, while the progress of the finished move does not and
    // is told as null.
    CHECK(later.starts_with(fmt::format(R"({{"location":"{}",)", id)));
    CHECK(later.find(R"("movement":null)") != later.npos);
    // The original held nothing of the player's, so even the folder around its versions is gone.
    CHECK_FALSE(std::filesystem::exists(old.parent_path()));
}
