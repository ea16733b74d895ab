/*
 * Runs the built launcher as a process in a temporary home and talks to it as its pages would.
 * ask() calls a command for a window, look() asks about its state, say() expects no answer, and
 * event() waits for what the launcher sends. Several launchers on one home test the hand-over,
 * with Earlier playing an older one.
 */
#include "app/commands.h"
#include "base/digest.h"
#include "base/version.h"
#include "files/files.h"
#include "support/player.h"
#include "support/soon.h"
#include <doctest/doctest.h>
#include <fmt/format.h>
#include <list>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/un.h>

TEST_CASE("the launcher opens its window, refuses strangers and ends quietly") {
    TemporaryFolder home;
    Launcher launcher(home);
    CHECK(launcher.look(R"("windows":true)") ==
          R"([{"label":"main","visible":true,"focused":true,"x":0,"y":0,"width":1280,"height":840,"page":"/index.html"}])");
    // Signing in comes before all else: an unknown command and calls from other windows get the
    // same sentence as a real one. Signed in, the unknown command is told apart.
    for (auto [window, command] : {std::pair("main", "snapshot"), std::pair("main", "no_such_command"), std::pair("game-overlay", "quit_launcher"),
                                   std::pair("tolvu-tray-menu", "open_privacy")})
        CHECK(launcher.ask(command, "{}", window) == "! Sign in to Tolvu before using your library.");

    CHECK(launcher.ask("plugin:window|title") == R"("Tolvu Rarozuv · Games, creators & good company.")");
    CHECK(launcher.ask("plugin:app|version", "{}", "friends-chat") == launcher.ask("plugin:app|version"));
    CHECK(launcher.ask("plugin:window|close", "{}", "game-pin") == "! Command plugin:window|close not allowed by ACL");
    CHECK(launcher.ask("plugin:dialog|open") == "! Command plugin:dialog|open not allowed by ACL");
    CHECK(launcher.ask("plugin:opener|open_url", R"({"url":"https://example.org/x"})") == "null");
    CHECK(launcher.ask("plugin:opener|open_url", R"({"url":"mailto:a@example.org"})") == "! Not allowed to open url mailto:a@example.org");
    // The space becomes %20 and the line break goes, so that the link stays one piece. The list
    // below shows it as it was opened.
    CHECK(launcher.ask("plugin:opener|open_url", R"({"url":"https://a.example/ /etc/passwd\n-x"})") == "null");
    CHECK(launcher.ask("plugin:opener|open_url", R"({"url":"https://"})") == "! Could not open the link.");
    CHECK(launcher.look(R"("opened":true)") == R"(["https://example.org/x","https://a.example/%20/etc/passwd-x"])");

    launcher.say(R"({"close":"main"})");
    CHECK(launcher.look(R"("windows":true)") != "[]");
    // Without a tray, a closed window could not be brought back, so closing is refused while
    // quitting still works.
    launcher.say(R"({"panel":false})");
    CHECK(launcher.ask("close_launcher_window") == "! The system tray is unavailable. Keep Tolvu open or choose Quit in Settings.");
    CHECK(launcher.ask("quit_launcher") == "null");
    CHECK(launcher.wait() == 0);
    CHECK(launcher.errors() == "");
}

TEST_CASE("whoever numbers a line gets an answer to it") {
    TemporaryFolder home;
    Launcher launcher(home);
    CHECK(launcher.look(R"("focus":"main")") == "null");
    CHECK(launcher.look(R"("command":7)") == "! invalid type: integer `7`, expected a string");
    CHECK(launcher.look(R"("comand":"snapshot")") == "! The line asks for nothing.");
    const std::string deep = std::string(200, '[') + std::string(200, ']');
    CHECK(launcher.ask("snapshot", "{\"a\":" + deep + "}").starts_with("! "));

    // Asked but not yet read when the launcher is told to end, the question must still have its
    // answer.
    const int last = launcher.begin("plugin:window|is_visible");
    CHECK(launcher.finish() == 0);
    CHECK(launcher.answer(last) == "true");
}

TEST_CASE("a second start hands its link to the first") {
    TemporaryFolder home;
    Launcher first(home);
    first.look(R"("windows":true)");                          // now it has the folder
    Launcher second(home, {"tolvu-rarozuv://library/play-next"});
    CHECK(second.wait() == 0);
    // The event carries no page. Whoever hears it fetches the target with
    // take_social_library_target, as a later test does.
    CHECK(first.event("tolvu-library-navigation") == "null");

    Launcher third(home, {"--play-library-shortcut", "0b7c1f4e-8a51-4d0e-9c3b-2f6a7d8e9a10"});
    CHECK(first.event("tolvu-library-shortcut") == "null");
    CHECK(third.wait() == 0);
    // After the end no more events can come, and the one from the link was used up above, so
    // another would be the shortcut's.
    CHECK(first.finish() == 0);
    CHECK_THROWS(first.event("tolvu-library-navigation"));     // a shortcut asks for no page
}

TEST_CASE("a second start brings the first one's window forward") {
    TemporaryFolder home;
    Launcher first(home);
    // Takes the focus away, as a window that starts with it would prove nothing.
    first.say(R"({"focus":""})");
    CHECK(first.look(R"("windows":true)").find(R"("focused":false)") != std::string::npos);
    Launcher second(home);
    CHECK(second.wait() == 0);
    REQUIRE(soon([&] { return first.look(R"("windows":true)").find(R"("focused":true)") != std::string::npos; }));

    CHECK(first.finish() == 0);
    Launcher third(home);                                     // the folder is free again
    CHECK(third.finish() == 0);
}

namespace {

// An earlier version of the launcher that holds the folder.
struct Earlier {
    // Optional so that a test can let go of the lock while the socket still listens.
    std::optional<files::File> lock;
    const files::File listening{::socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0)};

    explicit Earlier(const files::Path& folder) {
        std::filesystem::create_directories(folder);
        lock = files::create(folder / "launcher.lock", false, 0600).value();
        REQUIRE(::flock(lock->fd(), LOCK_EX) == 0);
        const std::string name = "tolvu-launcher-" + sha256_hex(folder.native());
        sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
        // An abstract address: the first byte of sun_path stays zero and no file is made. The
        // name's 15 + 64 = 79 characters fit the 108 bytes. Its length is passed exactly, because
        // trailing zeros would count as part of it.
        name.copy(address.sun_path + 1, name.size());
        const socklen_t size = offsetof(sockaddr_un, sun_path) + 1 + name.size();
        REQUIRE(::bind(listening.fd(), reinterpret_cast<const sockaddr*>(&address), size) == 0);
        // Also limits accept(), so that a start that never comes fails the test instead of hanging
        // it.
        const timeval limit{30, 0};
        ::setsockopt(listening.fd(), SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
        REQUIRE(::listen(listening.fd(), 1) == 0);
    }
    files::File later_start() const { return files::File(::accept4(listening.fd(), nullptr, nullptr, SOCK_CLOEXEC)); }
};

}

TEST_CASE("a start beside an earlier version that still runs brings that one forward") {
    TemporaryFolder home;
    const Earlier earlier(Launcher::data(home));
    Launcher later(home, {"--one"});
    const files::File other = earlier.later_start();
    REQUIRE(other);
    char told[16];
    // The argument ends in a zero byte, hence the six characters given by length. The socket keeps
    // messages apart, so one recv() takes the whole of it.
    CHECK(std::string(told, ::recv(other.fd(), told, sizeof told, 0)) == std::string("--one\0", 6));
    ::send(other.fd(), "!", 1, MSG_NOSIGNAL);
    CHECK(later.wait() == 0);
}

TEST_CASE("a start that waits while an update takes the program's place goes on as the new one") {
    TemporaryFolder home;
    const auto program = home / "tolvu", newer = home / "newer", said = home / "said";
    std::filesystem::copy_file(Launcher::built(), program);
    Earlier earlier(Launcher::data(home));
    Launcher later(home, {"tolvu-rarozuv://library"}, program);
    // The accepted socket is closed at the end of this statement, and the start is left to wait
    // for the lock.
    REQUIRE(earlier.later_start());                           // it gets no answer
    write_text(newer, "#!/bin/sh\necho \"$0 $*\" > " + said.string() + "\n");
    std::filesystem::permissions(newer, std::filesystem::perms::owner_all);
    // Renaming gives the new file the old name while the running process keeps the old file. The
    // lock is let go afterwards, or the start could go on as the old program.
    std::filesystem::rename(newer, program);
    earlier.lock.reset();
    CHECK(later.wait() == 0);
    CHECK(text_in(said) == program.string() + " tolvu-rarozuv://library\n");
}

TEST_CASE("a fault ends the launcher, also while others start") {
    TemporaryFolder home;
    Launcher first(home);
    first.look(R"("windows":true)");
    // A list leaves its launchers where they are when it grows, as a vector might not.
    std::list<Launcher> later;
    for (int i = 0; i < 4; ++i) later.emplace_back(home, std::vector<std::string>{"tolvu-rarozuv://library/play-next"});
    first.event("tolvu-library-navigation");                  // now the others are on their way
    first.say(R"({"fault":true})");
    CHECK(first.wait() == 101);
    // The message must be all there is, so trouble from the starts under way would show.
    CHECK(first.errors() == "Tolvu ended early: a fault on the window thread\n");
}

TEST_CASE("a launcher tells its version beside one that runs, without a home or a screen") {
    TemporaryFolder home;
    Launcher first(home);
    first.look(R"("windows":true)");
    // env -i leaves out the display and everything else, and /dev/null cannot hold a home's
    // folders. The first launcher keeps running, so a start that handed over instead would print
    // no version.
    const std::string ask = fmt::format("env -i HOME=/dev/null '{}' --version > '{}'", Launcher::built().native(),
                                        (home / "said").native());
    CHECK(std::system(ask.c_str()) == 0);
    CHECK(text_in(home / "said") == std::string(program_version) + "\n");
}

TEST_CASE("a player who is signed in is told what is wrong with a call") {
    Player player;
    Launcher& launcher = *player.launcher;
    CHECK(launcher.look(R"("opened":true)") == "[]");          // the page opens the sign-in link, and it does so once
    CHECK(launcher.ask("native_auth_status").starts_with(R"({"phase":"signed-in",)"));
    // Names are compared with their case. An argument may be missing, of the wrong type or out of
    // range: -1 is an integer, but assetId wants an unsigned one.
    for (auto [command, arguments, answer] : {
             std::tuple("no_such_command", "{}", "! Command no_such_command not found"),
             std::tuple("Snapshot", "{}", "! Command Snapshot not found"),
             std::tuple("remove_game", "{}",
                        "! invalid args `gameId` for command `remove_game`: command remove_game missing required key gameId"),
             std::tuple("remove_game", R"({"gameId":5})",
                        "! invalid args `gameId` for command `remove_game`: invalid type: integer `5`, expected a string"),
             std::tuple("queue_install", R"({"gameId":"x","assetId":-1})",
                        "! invalid args `assetId` for command `queue_install`: invalid value: integer `-1`, expected u64"),
             std::tuple("open_messages_portal", "{}", "null"),
         }) CHECK(launcher.ask(command, arguments) == answer);
    // Signing in does not open this command to the overlay, which hears the same sentence as
    // before.
    CHECK(launcher.ask("snapshot", "{}", "game-overlay") == "! Sign in to Tolvu before using your library.");
    CHECK(launcher.ask("library_storage", "{}", "friends-chat") == "! Open the main Tolvu library to manage storage.");
    CHECK(launcher.ask("snapshot").starts_with(R"({"discoveryOwner":")"));

    Launcher second(player.home, {"tolvu-rarozuv://library/play-next"});
    CHECK(second.wait() == 0);
    launcher.event("tolvu-library-navigation");
    // A refusal leaves the target in place for the main window. Taking it there empties it, so the
    // second call gets null.
    CHECK(launcher.ask("take_social_library_target", "{}", "friends-chat") == "! Open these pages in your library.");
    CHECK(launcher.ask("take_social_library_target") == R"({"screen":"section","value":"play-next"})");
    CHECK(launcher.ask("take_social_library_target") == "null");

    launcher.begin("import_executable", R"({"title":"Left open"})");          // its dialog holds up nothing
    CHECK(launcher.finish() == 0);
    CHECK(launcher.errors() == "");
}

TEST_CASE("no call ends the launcher, however odd its arguments are") {
    Player player;
    Launcher& launcher = *player.launcher;
    const std::string deep = std::string(100, '[') + std::string(100, ']');
    for (auto table : app::all_commands())
        for (auto& command : table) {
            if (command.keys[0].empty()) continue;
            // An object with a fraction and a null, the number one below the smallest signed
            // 64-bit integer, and a hundred nested arrays.
            for (const std::string& odd : {std::string(R"({"x":[1.5,null]})"), std::string("-9223372036854775809"), deep}) {
                std::string arguments;
                for (auto key : command.keys) if (!key.empty()) arguments += fmt::format(R"({}"{}":{})", arguments.empty() ? "" : ",", key, odd);
                CAPTURE(command.name);
                // What the answer says does not matter, but it must come. REQUIRE stops at the
                // first silence, and CAPTURE names the command.
                REQUIRE_FALSE(launcher.ask(command.name, "{" + arguments + "}").empty());
            }
        }
    CHECK(launcher.finish() == 0);
}

TEST_CASE("a place that is none of this computer is refused, whatever the player chooses there") {
    Player player;
    const std::string game = R"({"gameId":"openttd"})", adopted = R"({"gameId":"openttd","assetId":1})";
    for (const auto& [command, arguments, sentence] : std::initializer_list<std::array<std::string, 3>>{
             {"library_layout_backup", R"({"action":"export"})", "Choose a local file."},
             {"library_layout_backup", R"({"action":"preview"})", "Choose a local file."},
             {"export_backup", "{}", "Choose a local file."},
             {"queue_adopt_game", adopted, "Choose a local game folder."},
             {"choose_library_storage", "{}", "Choose a local folder."},
             {"import_executable", game, "Choose a local executable."},
             {"choose_cover", game, "Choose a local image."},
             {"back_up_game_files", game, "Choose a local backup file."}}) {
        CAPTURE(command);
        // Set before each command, since it is the choice that the next dialog gives back.
        player.launcher->say(R"({"dialog":"smb://x/y"})");
        CHECK(player(command, arguments) == "! " + sentence);
    }
    // Taken for a relative path, the address would start with a folder called `smb:`.
    CHECK_FALSE(std::filesystem::exists("smb:"));
}
