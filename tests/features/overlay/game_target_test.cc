/*
 * Checks how a window is matched to a game: through a session that is being tracked, a shared Wine
 * prefix, the folder of a library entry, or the player's own choice. Real processes are started
 * and a scripted desktop claims that their ids own its windows, so no real window is needed. What
 * is found is a GameTarget, which is later refreshed and is gone once its program has ended. The
 * last case covers the choice of the folder that stands for a game.
 */
#include "base/digest.h"
#include "base/text.h"
#include "launch/tracking.h"
#include "library/document.h"
#include "library/game_folder.h"
#include "overlay/game_target.h"
#include "shell_headless/scripted_desktop.h"
#include "support/profile.h"
#include "support/program.h"
#include "support/running.h"
#include "support/soon.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace overlay;
using platform::ForeignWindow, platform::Process;

namespace {

// A program that waits, with what it starts beside it.
Process wait_in(const std::filesystem::path& program, std::vector<std::string> arguments = {"60"}) {
    return run_program({.program = program, .arguments = std::move(arguments), .folder = "/"});
}

// A profile with a desktop and the two things that identify hands over on each call: the attached
// target, which the call may change, and the programs recognised so far. Both last for a whole
// case.
struct Screen : Profile {
    shell::ScriptedDesktop desktop{[] {}};
    std::optional<GameTarget> attached;
    RecognisedPrograms recognised;

    // The only window, and in front.
    ForeignWindow show(std::uint32_t pid, std::uint64_t id = 1, std::string kind = "ordinary",
                       std::string title = "Boats") {
        desktop.show({.front = id, .windows = {{.id = id, .pid = pid, .title = title, .kind = kind}}});
        return *desktop.front();
    }
    std::optional<GameTarget> identify(const ForeignWindow& window) {
        return identify_window_game(**store.lock(), window, attached, recognised);
    }
    std::optional<GameTarget> refresh(const GameTarget& target) {
        return refresh_game_target(target, **store.lock(), desktop);
    }
};

std::string why_not(const Result<GameTarget>& confirmed) { return confirmed ? "" : confirmed.error().text; }

}

TEST_CASE("a window that any program of a game's session shows is the game's, as long as that is tracked") {
    Screen screen;
    const auto child = screen.folder / "child";
    // The shell starts a second process, writes its id to the file and waits, so the session has
    // two programs. After -c and the script, the next argument is $0, here the path of that file.
    auto process = wait_in("/bin/sh", {"-c", "sleep 60 & echo $! > \"$0\"; wait", child.native()});
    // The id is written by another process, so it has to be waited for before it is read as a
    // number.
    REQUIRE(soon([&] { return !text_in(child).empty(); }));
    const auto pid = *launch::track(**screen.store.lock(), "openttd", std::move(process));

    const auto game = screen.identify(screen.show(std::uint32_t(std::stoul(text_in(child)))));
    REQUIRE(game);
    CHECK(game->game_id == "openttd");
    CHECK(game->title == "OpenTTD");
    // The window is the child's, but the target names the shell, the program that is being
    // tracked.
    CHECK(game->program.pid == pid);
    // Another window of another process in the same session is still the same target.
    CHECK(same_game_target(*game, *screen.identify(screen.show(pid, 2))));
    CHECK(live_target_game_id(*game, **screen.store.lock(), screen.desktop) == "openttd");
    {
        ClocksAhead later(std::chrono::seconds(59));
        CHECK(screen.refresh(*game)->seconds >= 59);
    }
    // The test's own process belongs to no session.
    CHECK_FALSE(screen.identify(screen.show(std::uint32_t(::getpid()))));

    auto core = screen.store.lock();
    launch::stop_game(**core, "openttd");
    // The end of a game is noticed only when the tracked games are looked at, so this is repeated
    // until none is left.
    REQUIRE(soon([&] { launch::watch_tracked_games(**core); return (*core)->launch->games.empty(); }));
    // Refreshing takes the lock of the store itself, so it has to be free by then.
    core->release();
    CHECK_FALSE(screen.refresh(*game));
}

TEST_CASE("Wine's virtual desktop is the game's that was started with the same prefix") {
    Screen screen;
    const auto start = [&](const std::string& prefix, std::vector<std::string> words) {
        // The colon after sleep keeps the shell from replacing itself with it, which would lose
        // the words behind the script. Those words do nothing but make the command line look like
        // Wine's.
        words.insert(words.begin(), {"-c", "sleep 60; :"});
        return run_program({.program = "/bin/sh", .arguments = std::move(words), .folder = "/",
                            .environment = {{"WINEPREFIX", (screen.folder / prefix).native()}}});
    };
    (void)*launch::track(**screen.store.lock(), "openttd", start("games", {R"(Z:\games\old.exe)"}));
    const std::vector<std::string> desktop = {R"(C:\windows\system32\explorer.exe)", "/desktop=shell,800x600"};
    // Only the first has both the prefix of the game and the argument for a desktop. The second
    // has another prefix, and the third is the same explorer without a desktop.
    auto its = start("games", desktop), another = start("others", desktop), files = start("games", {desktop[0]});
    const auto game = screen.identify(screen.show(its.id().pid));
    REQUIRE(game);
    CHECK(game->game_id == "openttd");
    CHECK_FALSE(screen.identify(screen.show(another.id().pid)));
    CHECK_FALSE(screen.identify(screen.show(files.id().pid)));
    // These were never tracked, so stopping the game would not end them.
    for (auto* process : {&its, &another, &files}) process->stop();
    launch::stop_game(**screen.store.lock(), "openttd");
}

TEST_CASE("a game that was started elsewhere is known by its folder: the deepest one, and no crash reporter in it") {
    Screen screen;
    auto add = [&](const std::string& id, const std::filesystem::path& program) {
        write_program(program);
        library::Entry entry{.game_id = id, .title = id,
                             .now = {.executable = program, .sha256 = std::string(64, '0')}};
        REQUIRE(put_library_entry(*(*screen.store.lock())->library, entry));
    };
    add("outer", screen.folder / "Games/start.exe");
    add("inner", screen.folder / "Games/Boats/boats.exe");
    // The runner's name tells nothing: the program is among its arguments.
    auto run = [&](std::string program) { return wait_in("/bin/sh", {"-c", "sleep 60; :", std::move(program)}); };
    auto identified = [&](const Process& process) {
        const auto game = screen.identify(screen.show(process.id().pid));
        return game ? game->game_id : "none";
    };

    // A path as Wine tells it: drive Z stands for the root, and the letters are in lower case, so
    // it has to be matched without regard to case. It lies in the folders of both entries, and the
    // deeper one wins.
    auto boats = run("Z:" + ascii_lower((screen.folder / "Games/Boats/Bin/boats.exe").native()));
    const auto game = screen.identify(screen.show(boats.id().pid));
    REQUIRE(game);
    CHECK(game->game_id == "inner");
    CHECK(game->seconds < 60);
    auto reporter = run((screen.folder / "Games/Boats/CrashReportClient.exe").native());
    CHECK(identified(reporter) == "none");
    // Gamesome begins with the same letters as Games but is another folder, so whole names have to
    // be compared.
    auto elsewhere = run((screen.folder / "Gamesome/boats.exe").native());
    CHECK(identified(elsewhere) == "none");
    // The same process is recognised once its folder has an entry, so an earlier "none" must not
    // be remembered for good.
    add("later", screen.folder / "Gamesome/start.exe");
    CHECK(identified(elsewhere) == "later");

    for (auto* process : {&boats, &reporter, &elsewhere}) process->stop();
    REQUIRE(soon([&] { return boats.has_ended(); }));
    CHECK_FALSE(screen.refresh(*game));
}

TEST_CASE("the player can attach any program's window, but no panel, and it is followed to the program's next one") {
    Screen screen;
    auto process = wait_in("/bin/sleep");
    const auto pid = process.id().pid;
    // Without an argument the id of the real process is used; zero stands for that.
    auto confirm = [&](std::uint32_t pid = 0) {
        return confirm_game_window(screen.desktop, 1, pid ? pid : process.id().pid);
    };
    CHECK(why_not(confirm()) == "The game window closed before it was attached.");
    screen.show(pid, 1, "panel");
    CHECK(why_not(confirm()) == "Switch to a running game window and try again.");
    // The window is there, but it has to belong to the expected process as well.
    CHECK(why_not(confirm(pid + 1)) == "The game window closed before it was attached.");
    screen.desktop.show({.windows = {{.id = 1, .pid = pid, .minimised = true}}});
    CHECK(why_not(confirm()) == "Choose a visible game window to open the overlay.");
    // A title of nothing but white space gives way to a general one. A long one is trimmed and cut
    // to 80 characters.
    screen.show(pid, 1, "ordinary", " \n ");
    CHECK(confirm()->title == "Attached game");
    screen.show(pid, 1, "ordinary", "  " + std::string(200, 'x'));

    screen.attached = confirm().value();
    CHECK(screen.attached->title == std::string(80, 'x'));
    // The id is made from the path of the program and not from the process or window, so it stays
    // the same when the program is started again.
    CHECK(screen.attached->game_id == "external-window-" + sha256_hex(platform::file_of(pid).native()));
    CHECK_FALSE(live_target_game_id(*screen.attached, **screen.store.lock(), screen.desktop));
    CHECK(screen.identify(screen.show(pid, 2))->window == 2);
    // Identifying another window of the attached program also moves the attachment to it.
    CHECK(screen.attached->window == 2);

    // None of these will do: the first is only 300 wide, the second is owned by another window and
    // the third is a splash screen.
    screen.desktop.show({.windows = {{.id = 3, .pid = pid, .place = {0, 0, 300, 600}},
                                     {.id = 4, .pid = pid, .owned = true},
                                     {.id = 5, .pid = pid, .kind = "splash"}}});
    CHECK_FALSE(screen.refresh(*screen.attached));
    // The minimised window is passed over, and window 7, at 320 by 200, is the first that will do.
    screen.desktop.show({.windows = {{.id = 6, .pid = pid, .minimised = true},
                                     {.id = 7, .pid = pid, .place = {0, 0, 320, 200}},
                                     {.id = 8, .pid = pid, .place = {9, 9, 320, 200}}}});
    CHECK(screen.refresh(*screen.attached)->window == 7);
    process.stop();
    REQUIRE(soon([&] { return process.has_ended(); }));
    CHECK_FALSE(screen.refresh(*screen.attached));
}

TEST_CASE("a game's folder is that of its program, or the one with the engine around it") {
    TemporaryFolder folder;
    const auto program = write_program(folder / "Game/Project/Binaries/Win64/Game.exe");
    // With no Engine folder around it, the program's own folder is taken.
    CHECK(*library::executable_scan_root(program) == program.parent_path());
    std::filesystem::create_directories(folder / "Game/Project/Engine");
    CHECK(*library::executable_scan_root(program) == folder / "Game/Project");
    // Both Project and Game now have an Engine folder, and the outer one wins.
    std::filesystem::create_directories(folder / "Game/Engine");
    CHECK(*library::executable_scan_root(program) == folder / "Game");
    std::filesystem::create_symlink(program, folder / "linked.exe");
    // A link is refused although the program it leads to has just been accepted.
    CHECK_FALSE(library::executable_scan_root(folder / "linked.exe"));
    CHECK_FALSE(library::executable_scan_root("/usr/bin/env"));

    const auto drive = folder / "prefix/drive_c";
    // The top of the drive and the folders shared by many programs say nothing about a single
    // game. The empty name puts the program directly into drive_c.
    for (const char* own : {"", "windows/system32", "WindowsApps/Boats", "users", "ProgramData", "Program Files"})
        CHECK_FALSE(library::executable_scan_root(write_program(drive / own / "Game.exe")));
    // One level below Program Files or users is enough, as is a folder of its own on the drive.
    for (const char* games : {"Program Files/Boats", "users/ann", "Games"})
        CHECK(library::executable_scan_root(write_program(drive / games / "Game.exe")));
}
