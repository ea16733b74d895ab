/*
 * Plays games from the launch command to the recorded session, with real processes under a stub
 * runner. Player imports two programs, and its play() answers with a process id or with an error
 * that begins with "!". No background watcher is relied on here: a test calls watch() itself to
 * count time and notice ends, and ClocksAhead moves the clock so that seconds need not pass. The
 * cases then read the list of running games, the saved activity and the refusals for files that
 * are busy, changed or missing.
 */
#include "play/play.h"
#include "account/account.h"
#include "catalogue/recipes.h"
#include "downloads/queue.h"
#include "launch/left_running.h"
#include "launch/tracking.h"
#include "library/document.h"
#include "library/launch_target.h"
#include "play/cartridge.h"
#include "preferences/document.h"
#include "saves/cloud_requests.h"
#include "support/desktop.h"
#include "support/profile.h"
#include "support/program.h"
#include "support/runner.h"
#include "support/soon.h"
#include <csignal>
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace std::chrono_literals;

namespace {

// A player with a few programs, and a runner for them.
struct Player : Profile {
    // The members refer to one another and are built in this order: the overlay needs the desktop
    // and the account, the upscaler needs the overlay, and the player needs them all.
    net::Client client{std::make_shared<const net::Endpoints>()};
    account::Connection connection;
    account::Account account{store, connection, std::make_shared<const net::Endpoints>(),
                             {folder.path, platform::Vault(folder / "key")},
                             [](auto, auto) {}};
    saves::CloudSavesLock cloud_saves{Rank::feature, "Cloud saves are busy."};
    mods::ChangeLock mod_changes;
    engines::openmw::ModOperationsLock mod_operations{Rank::feature, "Mod profiles are busy."};
    Desktop desktop;
    overlay::Overlay overlay{*desktop.shell, store, account, folder.path};
    upscaler::Upscaler upscaler{desktop.shell->desktop(), overlay, client, folder.path, folder.path};
    play::Player player{store, client, account, cloud_saves, mod_changes, mod_operations, upscaler};
    StubRunner runner{folder.path};

    Player() {
        states.add(account, client, cloud_saves, player, overlay);
        // Held to the end of the constructor; program() takes no lock, so it can be called
        // meanwhile.
        auto core = store.lock();
        (*core)->launch->configuration_folder = folder.path;
        REQUIRE((*core)->preferences->change([](auto& next) { next.settings.offline = false; }));
        for (std::string game : {"openttd", "zelda64"})
            REQUIRE(import_executable(*(*core)->library, game, game, program("programs/" + game + "/Game.exe")));
    }
    files::Executable program(const std::string& path) const {
        // The path is also the content, so programs at different paths have different digests.
        return files::validate_windows_executable(write_program(folder / path, path)).value();
    }
    // As the launcher installs it, with these files beside its program.
    void install(const std::string& game, const std::string& path, std::vector<files::OwnedFile> files = {}) {
        const auto checked = program(path);
        library::Entry entry{.game_id = game, .now = {.executable = checked.path, .sha256 = checked.sha256}};
        // The paths of the files are relative to this root and not to the program's folder.
        entry.now.managed.emplace().current = {
            .root = folder / "games" / game / "release-1", .executable = checked.path, .files = std::move(files)};
        REQUIRE(put_library_entry(*store.lock().value()->library, entry));
    }
    std::string play(std::string_view game) {
        return (*this)("launch_game", fmt::format(R"({{"gameId":"{}"}})", game));
    }
    std::string stop(std::string_view game) { return (*this)("stop_game", fmt::format(R"({{"gameId":"{}"}})", game)); }
    // As the launcher does each second.
    void watch() { launch::watch_tracked_games(**store.lock()); }
    // Watches in each round, since a game leaves the list only when a watch finds its process
    // ended.
    void wait_for_end(const std::string& game) {
        REQUIRE(soon([&] { return watch(), !store.lock().value()->launch->games.contains(game); }));
    }
    preferences::Activity activity(const std::string& game) {
        // Throws for a game without any activity, so a test that expects none has to look with
        // contains.
        return store.lock().value()->preferences->document().activity.at(game);
    }
};

}

TEST_CASE("a game that is played counts its time every ten seconds, and its session once it ends") {
    Player player;
    CHECK(player("launch_game", R"({"gameId":"freedoom-1"})") == "! Add an executable for this game first.");
    const auto pid = player.play("openttd");
    const std::string folder = player.folder / "programs/openttd";
    // The runner reports the working folder, then the program and its arguments, one to a line and
    // closed by an empty line; here there are no arguments.
    CHECK(player.runner.started().starts_with(folder + "\n" + folder + "/Game.exe\n\n"));
    CHECK(player.play("openttd") == "! Close the tracked game before changing its files.");
    const std::string running = R"("running":[{"canShareGame":true,"gameId":"openttd","pid":)" + pid;
    CHECK(player("snapshot").find(running) != std::string::npos);
    // The refused second start was not counted.
    CHECK(player.activity("openttd").launches == 1);

    {
        ClocksAhead later(1s);                                // and what the machine takes for all this
        player.watch();
        // Less than ten seconds have passed, so nothing is written yet.
        CHECK(player.activity("openttd").total_seconds == 0);
    }
    ClocksAhead later(25s);
    player.watch();
    // At least, because the real time that the test takes comes on top.
    CHECK(player.activity("openttd").total_seconds >= 25);
    // Adds to the 25 seconds still in force, which makes 30 at the end. They are saved with the
    // session, without waiting for the next ten.
    ClocksAhead end(5s);
    player.runner.end("3");
    player.wait_for_end("openttd");
    const auto activity = player.activity("openttd");
    CHECK(activity.total_seconds >= 30);
    REQUIRE(activity.sessions.size() == 1);
    CHECK(activity.sessions[0].seconds == activity.total_seconds);
    CHECK(activity.sessions[0].exit_code == 3);
    CHECK(activity.sessions[0].play_session_id);
    CHECK(activity.sessions[0].ended_at - activity.sessions[0].started_at >= 30'000);
}

TEST_CASE("a game that was just stopped goes on saving when the launcher ends") {
    Player player;
    // Takes the place of the stub runner and behaves like a game that saves for 2.2 seconds when
    // asked to stop. In the handler it ignores further signals of that kind, as does the sleep it
    // starts, so only a harder kill could keep the last file from appearing.
    write_text(player.folder / "runner", R"(
        trap 'trap "" TERM; sleep 2.2; touch "$0.saved"; exit' TERM
        touch "$0.started"
        while [ -e "$0" ]; do sleep 0.01; done
    )");
    player.play("openttd");
    // The script sets its trap before it reports the start, so waiting for the report makes sure
    // that the stop finds the trap in place.
    player.runner.started();
    CHECK(player.stop("openttd") == "null");
    // Ends the launcher's part while the game is still saving; the check below fails if that cuts
    // the game short.
    launch::end_sessions(**player.store.lock());
    CHECK(soon([&] { return std::filesystem::exists(player.folder / "runner.saved"); }));
}

TEST_CASE("a game can be stopped, and goes on when the launcher ends") {
    Player player;
    CHECK(player.stop("openttd") == "! The tracked process has already ended.");
    player.play("openttd");
    CHECK(player.stop("openttd") == "null");
    // Calls the launcher's function instead of the command, to see the error's code and not just
    // its text.
    const auto stopped_again = [&] { return launch::stop_game(**player.store.lock(), "openttd"); };
    // Nothing has watched since the stop, so the game is still listed while its process is already
    // gone.
    REQUIRE(soon([&] { return !stopped_again(); }));          // as by a double click, before the game has left the list
    CHECK(stopped_again().error().code == "already_ended");
    player.wait_for_end("openttd");
    CHECK(player.activity("openttd").sessions[0].exit_code == 1);

    const int pid = std::stoi(player.play("zelda64"));
    player.runner.started();
    launch::end_sessions(**player.store.lock());
    CHECK(player("snapshot").find(R"("running":[])") != std::string::npos);
    REQUIRE(player.activity("zelda64").sessions.size() == 1);
    // The game is still running, so its session closes without an exit code.
    CHECK_FALSE(player.activity("zelda64").sessions[0].exit_code);
    // Signal 0 reaches nobody and only tells whether the process exists.
    CHECK(::kill(pid, 0) == 0);

    // The next launcher knows it, leaves its files alone and counts what is played from now on.
    launch::take_up_running_games(**player.store.lock());
    CHECK(player.play("zelda64") == "! Close the tracked game before changing its files.");
    ClocksAhead later(20s);
    CHECK(player.stop("zelda64") == "null");
    player.wait_for_end("zelda64");
    REQUIRE(player.activity("zelda64").sessions.size() == 2);
    // The newest session comes first. It counts from the moment the game was taken up again, and
    // taking it up is no new launch.
    CHECK(player.activity("zelda64").sessions[0].seconds >= 20);
    CHECK(player.activity("zelda64").launches == 1);
    // The game has ended, so the next launcher finds nothing to take up.
    launch::take_up_running_games(**player.store.lock());
    CHECK(player("snapshot").find(R"("running":[])") != std::string::npos);
}

TEST_CASE("OpenMW does not start while somebody works on its mods") {
    Player player;
    player.install("openmw", "games/openmw/release-1/openmw.exe");
    // Stands for somebody at work on the mods. It holds back OpenMW alone, and the start is
    // refused at once instead of waiting for the lock.
    auto others = player.mod_operations.try_lock();
    CHECK(player.play("openmw") == "! Wait for the mod operation to finish.");
    CHECK(std::stoi(player.play("openttd")) > 0);
    others.reset();
    CHECK(std::stoi(player.play("openmw")) > 0);
    player.stop("openmw");
    player.stop("openttd");
}

TEST_CASE("many games cost one save at a time, and one odd game none of the others their time") {
    Player player;
    // Kept for the whole test, which therefore calls the launch functions directly instead of
    // sending commands.
    auto core = player.store.lock().value();
    for (int i = 0; i < 50; ++i)
        REQUIRE(launch::track(*core, fmt::format("game-{}", i),
                              platform::Process::start({"/bin/sleep", {"60"}}).value()));
    int saves = 0;
    files::interfere([&](files::Step step, const files::Path&) {
        // A save ends by renaming its temporary file, so the renames tell how many saves there
        // were.
        saves += step == files::Step::rename;
        return files::Failure();
    });
    launch::watch_tracked_games(*core);
    CHECK(saves == 0);
    ClocksAhead later(10s);
    launch::watch_tracked_games(*core);
    // The time of fifty games is due in the same round and goes into one save, not fifty.
    CHECK(saves == 1);
    files::interfere({});
    const auto activity = [&](const std::string& game) { return core->preferences->document().activity.at(game); };
    CHECK(activity("game-0").total_seconds >= 10);                           // starting fifty takes its time too
    CHECK(activity("game-49").total_seconds >= 10);

    // That is 3650 days in seconds. Such a total must not keep the sessions of the other games
    // from being saved.
    REQUIRE(core->preferences->change([](auto& next) { next.activity["game-7"].total_seconds = 315'360'000; }));
    for (auto& [game, tracked] : core->launch->games) tracked.process.stop();
    REQUIRE(soon([&] { launch::watch_tracked_games(*core); return core->launch->games.empty(); }));
    CHECK(activity("game-49").sessions.size() == 1);
}

TEST_CASE("a session that ends while nothing can be saved is written as soon as that works again") {
    Player player;
    player.play("openttd");
    // A folder under the name of the temporary file makes each save of the preferences fail.
    const auto blocked = player.folder / "preferences-v1.json.tmp";
    std::filesystem::create_directory(blocked);
    ClocksAhead later(14s);
    player.runner.end();
    player.wait_for_end("openttd");
    // The game has left the list, but its session waits in memory. Another round that fails must
    // not lose it.
    player.watch();
    CHECK(player("snapshot").find(R"("warning":"Could not save local data.")") != std::string::npos);
    CHECK(player.activity("openttd").sessions.empty());

    std::filesystem::remove(blocked);
    player.watch();
    CHECK(player("snapshot").find(R"("warning":null)") != std::string::npos);
    REQUIRE(player.activity("openttd").sessions.size() == 1);
    CHECK(player.activity("openttd").total_seconds >= 14);
    // Once written, the session is no longer waiting and must not be added again.
    player.watch();
    CHECK(player.activity("openttd").sessions.size() == 1);
}

TEST_CASE("RetroArch gets its own profile before its first start, for which a second Play waits") {
    Player player;
    const std::string root = "games/retroarch/release-1/RetroArch-Win64";
    std::filesystem::create_directories(player.folder / root / "assets");
    write_text(player.folder / root / "assets/menu.png", "picture");
    player.install("retroarch", root + "/retroarch.exe",
                   {{.path = "RetroArch-Win64/assets/menu.png",
                     .sha256 = files::sha256_file(player.folder / root / "assets/menu.png").value(), .bytes = 7}});
    std::string second;
    // Presses Play again in the middle of the first start, just as the profile gets its copy of
    // the picture. The second answer has to be a refusal, as two starts would write the same
    // profile.
    files::interfere([&](files::Step step, const files::Path& path) {
        if (step == files::Step::create && path.filename() == "menu.png") second = player.play("retroarch");
        return files::Failure();
    });
    player.play("retroarch");
    // The hook refers to variables of this test and has to be gone before they are.
    files::interfere({});
    CHECK(second == "! Wait for the library storage operation to finish.");
    const std::string configuration = player.folder / "application-profiles/retroarch/retroarch.cfg";
    CHECK(player.runner.started().find("/retroarch.exe\n--menu\n--config\n" + configuration + "\n\n") !=
          std::string::npos);
    CHECK(std::filesystem::exists(configuration));
    player.runner.end();
}

TEST_CASE("a cartridge's image that the player chose is played from then on") {
    Player player;
    const std::string game = "pc-tesmarik-automobililamborghini-raradu", folder = "games/" + game + "/release-1";
    const auto rom = player.folder / "race.Z64";
    const auto choose = [&] {
        const auto played = play::play_cartridge(player.store, game, rom);
        return played ? "plays" : played.error().text;
    };
    // Ends the game and waits until it has left the list, as the next start would be refused while
    // it runs.
    const auto played = [&] {
        const std::string started = player.runner.started();
        player.runner.end();
        player.wait_for_end(game);
        return started.find("/Game.exe\n--rom\n" + rom.string() + "\n\n") != started.npos;
    };
    CHECK(choose() == "Install this port in Tolvu first.");
    player.install(game, folder + "/Game.exe");
    CHECK(choose() == "Choose your USA Automobili Lamborghini ROM. Choose a local cartridge image.");
    write_text(rom, "cartridge");
    for (int i = 0; i < 2; ++i) {                             // what it wrote is no obstacle the next time
        CHECK(choose() == "plays");
        CHECK(played());
    }
    // An ordinary Play, without the file named again, has to find the choice made before.
    player.play(game);
    CHECK(played());
}

TEST_CASE("a game can be played while its download waits, but not while files are put in place") {
    using enum downloads::Status;
    Player player;
    player.install("warzone2100", "games/warzone2100/release-1/Game.exe");
    const auto play = [&](const std::string& game, downloads::Status status, bool offline = false) {
        auto core = player.store.lock().value();
        REQUIRE(core->preferences->change([&](auto& next) { next.settings.offline = offline; }));
        REQUIRE(core->downloads->stored.change(
            [&](auto& next) { next.jobs = {{.id = "download-1", .game_id = game, .status = status}}; }));
        // The launch command works on the same store, so the lock has to be given back before it.
        core.release();
        std::string answer = player.play(game);
        // A game that did start is ended here, so that each combination begins with none running.
        if (!answer.starts_with("!")) player.runner.started(), player.runner.end(), player.wait_for_end(game);
        return answer.starts_with("!") ? answer : "plays";
    };
    const std::string refusal = "! Finish or cancel this game's download first.";
    for (auto waiting : {queued, scheduled, paused, downloading}) CHECK(play("warzone2100", waiting) == "plays");
    // Files are being put in place in both states, so being offline makes no difference.
    for (auto installing : {extracting, activating})
        for (bool offline : {false, true}) CHECK(play("warzone2100", installing, offline) == refusal);
    // This program was imported and not installed by the launcher, so even a paused download holds
    // it back.
    CHECK(play("openttd", paused) == refusal);                // the player's own copy is about to be replaced
    CHECK(play("openttd", paused, true) == "plays");          // and offline nobody can cancel that
}

TEST_CASE("what changed or is busy is not started") {
    Player player;
    const auto program = player.folder / "programs/zelda64/Game.exe";
    // Other content at the same path gives another digest than the one noted at the import.
    write_program(program, "another");
    CHECK(player.play("zelda64") ==
          "! This executable changed since import. Use Review executable to inspect and accept this version.");
    std::filesystem::remove(program);
    CHECK(player.play("zelda64") == "! The executable cannot be found.");

    write_text(player.folder / "runner.json", R"({"command":["/no/such/runner"]})");
    CHECK(player.play("openttd") == "! Could not start the game.");
    // A start that failed leaves no activity behind, not even a count of launches.
    CHECK_FALSE(player.store.lock().value()->preferences->document().activity.contains("openttd"));
    // Nobody has signed in with this profile, so there is no account to remember.
    CHECK(player("launch_offline_game", R"({"gameId":"openttd"})") ==
          "! Offline play needs a previously verified remembered account.");
}
