/*
 * Checks the Testing channel of OpenTTD beside the Stable one: choosing it, starting it,
 * installing it and removing it. The fixture records both builds in the library and on the disk
 * without a download. Commands then change the library entry, and `start` shows what Play would
 * open from it. Other cases stop an install or a removal at many points, or make writes fail, and
 * check that the library and the folders still agree. The cases that download need the sample
 * releases and end early without them.
 */
#include "engines/openttd/channels.h"
#include "engines/openttd/testing_install.h"
#include "launch/start.h"
#include "launch/state.h"
#include "net/endpoints.h"
#include "preferences/document.h"
#include "storage/unfinished.h"
#include "support/desktop.h"
#include "support/killed.h"
#include "support/openttd.h"
#include "support/player.h"
#include "support/profile.h"
#include <doctest/doctest.h>

using namespace engines::openttd;

namespace {

// OpenTTD is installed, with the build for testing beside it.
struct Game : Profile {
    // `root` is derived from the asset number, so an entry with another number no longer fits its
    // folder.
    const files::Path games = folder / "games/openttd", root = testing_root(games, 463454057);
    net::Client client{std::make_shared<net::Endpoints>()};
    Desktop desktop;

    Game() {
        states.add(client);
        states.add(*desktop.shell);
        // The lock is held to the end of the constructor, since both changes to the library belong
        // together.
        auto core = *store.lock();
        library::InstalledVersion stable = install_openttd(games / "release-1", {{"readme.txt", "1"}});
        REQUIRE(put_game(*core->library, "openttd", {{stable, {}}}));
        library::Entry entry = *core->library->find("openttd");
        // An argument that only Stable has. It shows later that going back to Stable restores the
        // launch options that were there before.
        entry.now.arguments = {"-h"};
        entry.testing = {{install_openttd(root, {{"data/readme.txt", "2"}}, true)}};
        REQUIRE(library::put_library_entry(*core->library, entry));
    }
    std::string change(std::string action) {
        // A success comes back as a JSON string, in quotes, and a refusal as plain text after "!
        // ".
        return (*this)("change_openttd_channel", R"({"action":")" + action + "\"}");
    }
    // Works out the entry to launch but runs nothing. The temporary lock lasts until the call has
    // returned.
    Result<library::Entry> start() { return launch::entry_to_start(**store.lock(), "openttd"); }
    // Changes the stored record directly, past the checks that the commands make, so that a bad
    // record can be put before them.
    void edit(const std::function<void(library::InstalledVersion&)>& edit) {
        auto core = *store.lock();
        library::Entry entry = *core->library->find("openttd");
        edit(entry.testing->version);
        REQUIRE(library::put_library_entry(*core->library, entry));
    }
};

}

TEST_CASE("Play opens the channel of OpenTTD that the player chose") {
    Game game;
    CHECK(game.start()->now.executable == game.games / "release-1/openttd.exe");
    CHECK(game.change("use-testing") == R"("Testing will open from Play and Windows shortcuts.")");
    const auto started = game.start().value();
    CHECK(started.now.executable == game.root / "openttd.exe");
    // The settings live outside the folder of the build, so they outlast its removal.
    const auto settings = game.folder / "application-profiles/openttd-testing";
    CHECK(started.now.working_directory == settings);
    CHECK(started.now.arguments[0] == "-X");
    CHECK(started.now.arguments[2].ends_with("openttd.cfg"));
    CHECK(started.now.managed->current.root == game.root);

    // A folder in the place of the settings file blocks the start. The file itself may be missing,
    // as it was at the start above.
    std::filesystem::create_directories(settings / "openttd.cfg");
    CHECK(game.start().error().text ==
          "The Testing settings file is unavailable. Use Stable or check the Testing folder.");
    std::filesystem::remove(settings / "openttd.cfg");
    // A text to recognize after the removal, which must leave the file as it is.
    write_text(settings / "openttd.cfg", "mine");

    // The program differs from the recorded one now. The start has to notice, but the way back to
    // Stable must stay open.
    write_text(game.root / "openttd.exe", windows_program("other"));
    CHECK(game.start().error().text == "The Testing executable changed. Use Stable or reinstall Testing.");
    CHECK(game.change("use-stable") == R"("Stable will open from Play and Windows shortcuts.")");
    CHECK(game.start()->now.arguments == std::vector<std::string>{"-h"});

    // The save is not among the recorded files of the build, so the removal leaves it and the
    // folder around it. The data folder held only recorded files and goes.
    write_text(game.root / "save.sav", "");
    CHECK(game.change("remove-testing") == R"("Testing was removed. Its saves and settings are kept on this PC.")");
    CHECK(std::filesystem::exists(game.root / "save.sav"));
    CHECK_FALSE(std::filesystem::exists(game.root / "data"));
    CHECK(text_in(settings / "openttd.cfg") == "mine");
    for (auto action : {"use-testing", "use-stable", "remove-testing"})
        CHECK(game.change(action) == "! Install Testing first.");
}

TEST_CASE("whoever chose Testing goes back to Stable also when the launcher has reviewed another one since") {
    Game game;
    CHECK(game.change("use-testing") == R"("Testing will open from Play and Windows shortcuts.")");
    {
        // The braces release the lock before the calls below take it themselves.
        const auto core = *game.store.lock();
        library::Entry entry = *core->library->find("openttd");
        entry.now.managed->current.asset_id = 287875341;
        REQUIRE(library::put_library_entry(*core->library, entry));
    }
    // The entry in use no longer matches the expected asset. Neither a start nor a new choice of
    // Testing is accepted, but use-stable has to work, or the player could not start the game at
    // all.
    CHECK_FALSE(game.start());
    CHECK(game.change("use-stable") == R"("Stable will open from Play and Windows shortcuts.")");
    CHECK(game.start()->now.executable == game.games / "release-1/openttd.exe");
    CHECK(game.change("use-testing").starts_with("! "));
}

TEST_CASE("only the reviewed Testing build is chosen, and only from its place") {
    const char* outside = "! Testing is outside the managed OpenTTD folder.";
    struct { std::function<void(library::InstalledVersion&)> edit; const char* refusal; } cases[] = {
        {[](auto& version) { version.version = "16.0-RC1"; },
         "! This Testing package needs a new review. Use Stable or reinstall Testing."},
        {[](auto& version) { version.asset_id = 1; }, outside},
        {[](auto& version) { version.root = version.root.parent_path() / "testing-463454057-x"; }, outside},
        {[](auto& version) { version.root = version.root / "data"; }, outside},
        {[](auto& version) { version.executable = "/elsewhere/openttd.exe"; }, outside},
        {[](auto& version) { std::filesystem::remove(version.executable); },
         "! The Testing executable is unavailable. Use Stable or reinstall Testing."},
        {[](auto& version) { std::filesystem::remove(version.root / "data/readme.txt"); },
         "! Testing has missing or changed package files. Use Stable or reinstall Testing."}};
    for (auto& [edit, refusal] : cases) {
        // A new fixture for each case, because an edit or a deleted file would otherwise carry
        // over to the next one.
        Game game;
        game.edit(edit);
        CHECK(game.change("use-testing") == refusal);
        CHECK_FALSE((*game.store.lock())->library->find("openttd")->testing->selected);
    }
}

TEST_CASE("killed while Testing comes or goes, the next start has all of it or nothing") {
    // Plays the part of the next start on the given folder: it loads the state, finishes what was
    // left, and compares the library with the disk. Stable has one folder and Testing adds a
    // second, so a folder without an entry shows up as well as an entry without its files. The
    // result says whether Testing is there.
    const auto look = [](const files::Path& data) {
        Store next{Rank::core, "Library busy.", app::load(data).value()};
        storage::finish_leftovers(next);
        const auto entry = (*next.lock())->library->share("openttd");
        const auto folders = std::distance(std::filesystem::directory_iterator(data / "games/openttd"), {});
        CHECK(folders == (entry->testing ? 2 : 1));
        if (!entry->testing) return false;
        const auto& [root, files] = std::tie(entry->testing->version.root, entry->testing->version.files);
        CHECK(files::verify_owned_files(root, files)->healthy == files.size());
        return true;
    };
    Game game;
    TemporaryFolder data;                                     // as each attempt finds it
    copy_folder(game.folder.path, data.path);
    int step = 1;
    // Each round restores the folder and stops the removal one step later, until a round runs to
    // its end.
    for (bool killed = true, was_there = true; killed; ++step) {
        copy_folder(data.path, game.folder.path);
        killed = killed_at(step, [&] { (void)remove_testing(game.store); });
        const bool is_there = look(game.folder.path);
        // For bool values `<=` reads as "only if". Testing may be there only after a kill, and
        // once a kill at some step left it gone, a later one must not bring it back.
        CHECK(is_there <= (killed && was_there));
        was_there = is_there;
    }
    // Guards against a loop that ends at once: at least 15 rounds have to run, 14 of them killed.
    CHECK(step > 15);

    if (!std::filesystem::exists(Player::sample_releases() / "cdn.openttd.org")) return;     // a build for players
    TemporaryFolder kept_by_service;
    support::LocalService service{{.folder = kept_by_service.path, .releases = Player::sample_releases()}};
    // The rounds below start from an installation without Testing, which is copied as their new
    // base.
    REQUIRE(remove_testing(game.store));
    game.set_offline(false);
    copy_folder(game.folder.path, data.path);
    step = 1;
    for (bool killed = true, was_there = false; killed; step += 90) {            // there are hundreds
        copy_folder(data.path, game.folder.path);
        killed = killed_at(step, [&] {
            net::Client client(service.endpoints());
            (void)install_testing(game.store, client, {}, files::always);
        });
        const bool is_there = look(game.folder.path);         // also without the last steps, which only clear up
        // The other direction: Testing must be there if the install ran to its end, or if an
        // earlier kill already left it complete.
        CHECK(is_there >= (was_there || !killed));
        was_there = is_there;
    }
    // The step goes 1, 91, 181, 271, so at least three rounds have run, two of them killed.
    CHECK(step > 200);

    copy_folder(data.path, game.folder.path);
    const auto end = steady_now() + std::chrono::milliseconds(1500);
    net::Client client(service.endpoints());
    CHECK(install_testing(game.store, client, {}, [&](std::uint64_t) -> Result<> {
        const auto core = *game.store.lock();                 // the player plays until after all has arrived
        // While the entry is in `games`, OpenTTD counts as running. Nothing else here ends the
        // game, so the install has to keep calling this function while it waits.
        steady_now() < end ? void(core->launch->games["openttd"]) : core->launch->games.clear();
        return {};
    }));
    CHECK(look(game.folder.path));
}

TEST_CASE("on a full disk Testing makes room by its own files") {
    Game game;
    std::atomic<bool> is_full = true;
    // The function sees file steps before they happen, and an error returned from it makes the
    // step fail. Writes fail until something inside the Testing folder is removed. The removal
    // therefore succeeds only if it does not insist on a write before it has deleted files.
    files::interfere([&](files::Step step, const files::Path& path) {
        if (step == files::Step::remove && files::path_inside(game.root, path)) is_full = false;
        return is_full && step == files::Step::write ? std::make_error_code(std::errc::no_space_on_device)
                                                     : files::Failure();
    });
    CHECK(game.change("remove-testing").starts_with("\"Testing was removed."));
    // The function refers to local variables, so it must be gone before they are.
    files::interfere({});
    // The removal also reached the library, although writing was impossible at first.
    CHECK(game.change("remove-testing") == "! Install Testing first.");
    CHECK_FALSE(std::filesystem::exists(game.root));
}

TEST_CASE("a player installs OpenTTD and tries its next version") {
    if (!std::filesystem::exists(Player::sample_releases() / "cdn.openttd.org")) return;     // a build for players
    Player player;
    // Testing is refused as long as there is no Stable to go back to.
    CHECK(player("change_openttd_channel", R"({"action":"install-testing"})") == "! Install OpenTTD Stable first.");
    player.install_game("openttd", 305326083);
    CHECK(player("openttd_testing_release").contains(R"("version":"16.0-RC2")"));
    CHECK(player("change_openttd_channel", R"({"action":"install-testing"})") ==
          R"("Testing is installed. Choose Use Testing when you’re ready.")");
    CHECK(player("change_openttd_channel", R"({"action":"use-testing"})").starts_with("\"Testing will open"));
    CHECK(player("set_openmsx", R"({"install":true})") == R"("installed")");
    CHECK(player("game_language", R"({"gameId":"openttd"})").contains(R"("localName":"Deutsch")"));
    CHECK(player("uninstall_game", R"({"gameId":"openttd"})").starts_with("\"Removed "));
    // Uninstalling has to take the files of both channels. Empty folders may stay.
    for (auto& left : std::filesystem::recursive_directory_iterator(player.data() / "games/openttd"))
        CHECK_MESSAGE(left.is_directory(), left.path());
}
