/*
 * Starts real programs, mostly small shell scripts, and checks what they inherit, how they end,
 * how they are found again and how Windows programs reach their runner. Scripts report through
 * files in a temporary folder, and the tests poll with soon() for whatever happens in another
 * process. Changes to the test program's own environment or signals last for the rest of the run
 * unless they are undone, so the cases that make them put them back.
 */
#include "platform/runner.h"
#include "support/program.h"
#include "support/soon.h"
#include <csignal>
#include <doctest/doctest.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

using namespace platform;

namespace {

// What the script says on its way, once it has ended with `code`.
std::string run(const TemporaryFolder& folder, std::string script, int code = 0, std::vector<std::string> more = {}) {
    // The script's output goes to the file "said" in its working folder. TOLVU_NEW is added to the
    // environment, and the empty optional takes TOLVU_OLD out of it.
    Command command{"/bin/sh", {"-c", "exec > said\n" + script}, folder.path,
                    {{"TOLVU_NEW", "a b"}, {"TOLVU_OLD", std::nullopt}}};
    // After the text of -c, sh takes the first word as $0 and only those behind it as "$@".
    command.arguments.insert(command.arguments.end(), more.begin(), more.end());
    auto process = Process::start(command).value();
    REQUIRE(soon([&] { return process.exit_code(); }));
    CHECK(process.exit_code() == code);
    return text_in(folder / "said");
}

// Signal 0 sends nothing and only asks whether the process number is taken. A zombie still counts.
bool exists(std::uint32_t pid) { return ::kill(int(pid), 0) == 0; }
bool runs(std::uint32_t pid) {                                // a zombie does not
    const std::string state = text_in("/proc/" + std::to_string(pid) + "/stat");
    // The state follows the program's name, which stands in parentheses.
    return !state.empty() && state.find(") Z ") == state.npos;
}

}

TEST_CASE("a program gets its arguments, folder and environment as they are") {
    TemporaryFolder folder;
    setenv("TOLVU_OLD", "x", 1);
    // "0" becomes $0 and is not printed, so the list begins with the empty argument.
    // ${TOLVU_OLD-none} gives "none" only for a variable that is not set at all; an empty one
    // would print nothing.
    CHECK(run(folder, R"(printf '<%s>' "$@" "$PWD" "$TOLVU_NEW" "${TOLVU_OLD-none}"; exit 3)", 3,
              {"0", "", "a b", "'$HOME\"", "é\\"}) ==
          "<><a b><'$HOME\"><é\\><" + folder.path.string() + "><a b><none>");
    unsetenv("TOLVU_OLD");
    CHECK_FALSE(Process::start({"/no/such/program"}));
    // A folder that cannot be entered fails the start itself, not the program later on.
    CHECK_FALSE(Process::start({"/bin/sh", {"-c", ":"}, "/no/such/folder"}));
}

TEST_CASE("a program has no part in the launcher's files, signals and session") {
    TemporaryFolder folder;
    const int open_file = open("/", O_RDONLY);                // not closed by itself
    // An ignored signal and a blocked one both pass through fork and exec, unless they are reset
    // on the way.
    const auto usual = std::signal(SIGPIPE, SIG_IGN);
    sigset_t one, before;
    sigemptyset(&one), sigaddset(&one, SIGTERM);
    pthread_sigmask(SIG_BLOCK, &one, &before);
    // Seven hex digits are 28 signals, and two such lines give the 14 zeros expected below. Then
    // come the targets of the shell's open descriptors, where "/" would show up if it had leaked.
    // The sixth field of stat is the session, which equals the process number for a program that
    // leads its own.
    const std::string said = run(folder, R"sh(
        grep -E 'SigBlk|SigIgn' /proc/self/status | grep -o '.......$' | tr -d '\n'      # signals 1 to 28
        for file in /proc/$$/fd/*; do [ -e "$file" ] && printf ' %s' "$(readlink "$file")"; done
        [ "$(cut -d' ' -f6 /proc/$$/stat)" = $$ ] && printf ' own session')sh");
    // The test's own signals are put back before the check.
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    std::signal(SIGPIPE, usual);
    close(open_file);
    CHECK(said == "00000000000000 /dev/null " + (folder / "said").string() + " /dev/null own session");
}

TEST_CASE("a program can have descriptors of ours, and a group in our session") {
    TemporaryFolder folder;
    const auto first = files::create(folder / "first", true), second = files::create(folder / "second", true);
    Command command{"/bin/sh", {"-c", "echo 3 >&3; cut -d' ' -f5,6 /proc/$$/stat >&4"}};
    // The first in the list becomes descriptor 3 in the program, the next one 4. If the files were
    // opened as 3 and 4, they have to change places, and copying one straight over the other would
    // lose it.
    command.descriptors = {second->fd(), first->fd()};        // neither has the number that it will get, or both do
    command.shares_session = true;
    auto process = Process::start(command).value();
    REQUIRE(soon([&] { return process.exit_code(); }));
    CHECK(text_in(folder / "second") == "3\n");
    // Fields 5 and 6 are group and session: the program leads its own group, but the session is
    // still that of the test.
    CHECK(text_in(folder / "first") == std::to_string(process.id().pid) + " " + std::to_string(getsid(0)) + "\n");
}

TEST_CASE("ending a program ends what it started, and nothing stays behind") {
    TemporaryFolder folder;
    // The number is written under another name and then moved, so "child" is complete as soon as
    // it exists.
    const std::string script = "sleep 60 & echo $! > child.new; mv child.new child; wait";
    auto process = Process::start({"/bin/sh", {"-c", script}, folder.path}).value();
    REQUIRE(soon([&] { return std::filesystem::exists(folder / "child"); }));
    const auto child = std::uint32_t(std::stoi(text_in(folder / "child")));
    CHECK_FALSE(process.exit_code());
    CHECK(process.stop());
    REQUIRE(soon([&] { return process.exit_code(); }));
    // A program that was stopped counts as ended with 1, unlike one that dies of a signal of its
    // own, as below.
    CHECK(process.exit_code() == 1);
    // Stopping what has already ended is a success too.
    CHECK(process.stop());
    // Even a zombie would be found here, so this shows that the program has been collected.
    CHECK_FALSE(exists(process.id().pid));
    // The orphan may remain as a zombie until its new parent collects it, so runs() is asked and
    // not exists().
    REQUIRE(soon([&] { return !runs(child); }));

    auto killed = Process::start({"/bin/sh", {"-c", "kill -SEGV $$"}}).value();
    REQUIRE(soon([&] { return killed.exit_code(); }));
    // As in a shell: SIGSEGV is 11, which makes 139.
    CHECK(killed.exit_code() == 128 + SIGSEGV);

    std::uint32_t left;
    {
        const std::string script = "until [ -e end ]; do sleep 0.01; done";
        auto forgotten = Process::start({"/bin/sh", {"-c", script}, folder.path}).value();
        // The Process goes out of scope at the end of this block without a stop().
        left = forgotten.id().pid;
    }
    CHECK(exists(left));                                      // goes on
    write_text(folder / "end", "");
    REQUIRE(soon([&] { return !exists(left); }));           // and is no zombie afterwards
}

TEST_CASE("a program that is asked to end saves first, also behind a script, and ends unsaved only when it is told to") {
    TemporaryFolder folder;
    // The shell runs the game as its child, through $0, and waits for it. "ready" appears only
    // after the trap is set, so no signal can come too early.
    const auto start = [&](std::string_view answer) {         // to SIGTERM; the script itself ends at once
        // The file of an earlier round would end the wait below at once.
        std::filesystem::remove(folder / "ready");
        const std::string game = fmt::format("trap '{}' TERM; : > ready; while :; do sleep 0.01; done", answer);
        auto process = Process::start({"/bin/sh", {"-c", "sh -c \"$0\" & wait", game}, folder.path}).value();
        REQUIRE(soon([&] { return std::filesystem::exists(folder / "ready"); }));
        return process;
    };
    for (const bool is_found : {false, true}) {               // by a later launcher
        CAPTURE(is_found);
        std::filesystem::remove(folder / "save");
        // The trap puts the default answer back before it saves, so a second SIGTERM within the
        // 0.3 seconds would kill the game with nothing saved.
        auto started = start("trap - TERM; sleep 0.3; echo level 9 > save; exit");
        // When the program is looked up by its id, `started` keeps its own handle to the same
        // program.
        auto saving = is_found ? Process::find(started.id()).value() : std::move(started);
        CHECK(saving.ask_to_end());
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        // This has to succeed without disturbing the save that is under way.
        CHECK(saving.ask_to_end());                           // once more, while it saves
        // The shell in front dies at the first signal, so the save is complete only if has_ended()
        // waits for the game behind it as well.
        REQUIRE(soon([&] { return saving.has_ended(); }));
        CHECK(text_in(folder / "save") == "level 9\n");
        // Only the handle that started the program learns its exit code.
        if (!is_found) CHECK(saving.exit_code() == 1);
    }
    // An empty trap ignores SIGTERM. Asking still succeeds, which says nothing about whether the
    // program ends.
    auto deaf = start("");
    CHECK(deaf.ask_to_end());
    CHECK_FALSE(deaf.has_ended());
    CHECK(deaf.stop());
    CHECK(soon([&] { return deaf.exit_code() == 1; }));
    CHECK(deaf.ask_to_end());
    CHECK(soon([&] { return !find_program_in({folder.path}); }));

    // This is a plain sleep, which SIGTERM would end. That it still runs a second later shows that
    // under the name wine64 it is asked without that signal.
    std::filesystem::copy_file("/bin/sleep", folder / "wine64");
    auto windows_game = Process::start({folder / "wine64", {"60"}}).value();
    CHECK(windows_game.ask_to_end());
    CHECK_FALSE(soon([&] { return windows_game.has_ended(); }, std::chrono::seconds(1)));
    CHECK(windows_game.stop());
}

TEST_CASE("a program is found again by whoever knows it, and no other is taken for it") {
    auto game = Process::start({"/bin/sleep", {"60"}}).value();
    const ProgramId id = game.id();
    // Process numbers are used again, so the start time has to agree as well: one off, and it is
    // another program.
    CHECK_FALSE(Process::find({id.pid, id.started + 1}));
    CHECK_FALSE(Process::find({1, id.started}));
    CHECK_FALSE(Process::find({}));
    auto found = Process::find(id);
    REQUIRE(found);
    CHECK_FALSE(found->has_ended());
    CHECK(found->stop());
    REQUIRE(soon([&] { return found->has_ended(); }));
    // The code goes to the parent's handle; this one can only tell that the program is gone.
    CHECK_FALSE(found->exit_code());
    // `game` has not been asked since, so the process may still stand there as a zombie, and that
    // must not count as found.
    CHECK_FALSE(Process::find(id));                           // it ended, though its parent has not taken note yet
    CHECK(game.has_ended());
}

TEST_CASE("a Windows program starts through the player's runner") {
    TemporaryFolder folder;
    // The runner is looked up anew at each start, so each change to the folder or to PATH below
    // takes effect.
    const auto start = [&] {
        return Runner::find(folder.path).start({"/games/Boats.exe", {"-w", "a b"}, folder.path});
    };
    const auto play = [&] {
        auto process = start().value();
        REQUIRE(soon([&] { return process.exit_code(); }));
        return text_in(folder / "said");
    };
    // "runner" becomes $0, and the program with its arguments follows as "$@".
    write_text(folder / "runner.json", R"({"command":["/bin/sh","-c","printf '<%s>' \"$@\" > said","runner"]})");
    CHECK(play() == "</games/Boats.exe><-w><a b>");
    // Broken JSON, an empty command and a command that does not exist all give the same error.
    for (auto wrong : {"{", R"({"command":[]})", R"({"command":["/no/such/runner"]})"}) {
        write_text(folder / "runner.json", wrong);
        CHECK(start().error() == Error("Could not start the game.", "no_runner"));
    }

    const std::string path = std::getenv("PATH");
    std::filesystem::remove(folder / "runner.json");
    // With nothing but this folder in PATH, a Wine that is installed on the computer cannot be
    // found.
    setenv("PATH", folder.path.c_str(), 1);
    CHECK(start().error() == Error("Could not start the game.", "no_runner"));
    // The script manages with this PATH because echo is built into the shell.
    write_text(folder / "wine", "#!/bin/sh\necho \"wine $1\" > said\n");
    std::filesystem::permissions(folder / "wine", std::filesystem::perms(0755));
    CHECK(play() == "wine /games/Boats.exe\n");
    setenv("PATH", path.c_str(), 1);
}

TEST_CASE("Wine that lacks its 32-bit part is not asked for 32-bit programs") {
    TemporaryFolder folder;
    // These scripts do nothing and end well, so a start fails only if the runner refuses it
    // beforehand. At first lib/wine has wine64 but no wine.
    for (auto file : {"bin/wine", "lib/wine/wine64"}) {
        std::filesystem::create_directories((folder / file).parent_path());
        write_text(folder / file, "#!/bin/sh\n");
        std::filesystem::permissions(folder / file, std::filesystem::perms::owner_all);
    }
    const Runner runner{{folder / "bin/wine"}};
    const auto start = [&](std::uint16_t machine, char net_part = 0) {
        std::string header = windows_program(std::string(300, '\0'));
        // The machine is written low byte first: 0x14c becomes 0x4c at 68 and 0x01 at 69.
        header[68] = char(machine), header[69] = char(machine >> 8), header[64 + 232] = net_part;
        write_text(folder / "Game.exe", header);
        const auto started = runner.start({folder / "Game.exe"});
        return started ? "" : started.error().code;
    };
    constexpr std::uint16_t i386 = 0x14c, x86_64 = 0x8664;
    CHECK(start(i386) == "no_wine32");
    CHECK(start(i386, 1) == "");                              // for .NET, on either kind of system
    CHECK(start(x86_64) == "");
    // An empty file is enough, for only its presence is looked at.
    write_text(folder / "lib/wine/wine", "");
    CHECK(start(i386) == "");
}

TEST_CASE("Wine's drives are those of its prefix") {
    TemporaryFolder folder;
    std::filesystem::create_directories(folder / "drive_c/Games");
    std::filesystem::create_directory(folder / "dosdevices");
    std::filesystem::create_directory_symlink("../drive_c", folder / "dosdevices/c:");
    CHECK(native_path(R"(C:\Games\Boats.exe)", folder.path) == folder / "drive_c/Games/Boats.exe");
    // There is no link for d:, so the drive stays in the path and only the slashes turn.
    CHECK(native_path(R"(D:\Boats.exe)", folder.path) == "D:/Boats.exe");
    // Without a prefix z: still stands for the root, and the letter's case does not matter.
    CHECK(native_path(R"(z:\home\x)", folder / "none") == "/home/x");
    ::setenv("WINEPREFIX", folder.path.c_str(), 1);
    CHECK(Runner().spell(folder / "drive_c/Games") == R"(C:\Games)");
    std::filesystem::create_directory_symlink("/", folder / "dosdevices/z:");
    // /home/x lies outside drive_c, so the link for the root serves it.
    CHECK(Runner().spell("/home/x") == R"(Z:\home\x)");
    ::unsetenv("WINEPREFIX");
}

TEST_CASE("a path is spelled as the runner's programs read it") {
    CHECK(Runner().spell("/home/a b/x") == R"(Z:\home\a b\x)");
    CHECK(Runner{{"env", "WINEPREFIX=/x", "/opt/bin/wine64"}}.spell("/x") == R"(Z:\x)");
    // The prefix has "wine" in its path too, but it is a setting for env and not the program.
    CHECK(Runner{{"env", "WINEPREFIX=/games/wine-x", "/opt/bin/wine64"}}.wine() == "/opt/bin/wine64");
    TemporaryFolder folder;
    // A runner that is not known as Wine gets paths as they are, unless its file asks for Wine's
    // spelling.
    for (auto& [more, spelled] : {std::pair("", "/home/x"), {R"(,"paths":"wine")", R"(Z:\home\x)"}}) {
        write_text(folder / "runner.json", fmt::format(R"({{"command":["/bin/sh","/home/me/runner"]{}}})", more));
        CHECK(Runner::find(folder.path).spell("/home/x") == spelled);
    }
}

TEST_CASE("the games' own folders lie in the prefix that the runner names") {
    Runner{{"env", "WINEPREFIX=/games/prefix", "wine"}}.adopt_prefix();
    // The folder follows WINEPREFIX, so it is asked for before the variable is removed.
    const files::Path folder = windows_folder();
    unsetenv("WINEPREFIX");
    CHECK(folder == "/games/prefix/drive_c/windows");
}

TEST_CASE("a folder is in use while any program works below it") {
    TemporaryFolder folder;
    std::filesystem::create_directories(folder / "game) 1/bin");
    // This one is found by its working folder.
    auto game = Process::start({"sleep", {"60"}, folder / "game) 1/bin"}).value();
    CHECK(find_program_in({folder / "game) 1"}) == game.id());
    // The beginning of a folder's name is not the folder.
    CHECK_FALSE(find_program_in({folder / "game"}));
    CHECK(game.stop());
    REQUIRE(soon([&] { return game.exit_code(); }));
    CHECK_FALSE(find_program_in({folder / "game) 1"}));
    // The command after sleep keeps the shell itself running, with the file's path among its
    // arguments. It works in "/", so only that argument can lead to it.
    write_text(folder / "game) 1/bin/Game.exe", "sleep 60; true");
    game = Process::start({"sh", {(folder / "game) 1/bin/Game.exe").native()}, "/"}).value();
    CHECK(soon([&] { return find_program_in({folder / "game) 1"}) == game.id(); }));
    CHECK(game.stop());
}

TEST_CASE("a program runs when the player runs it, not when somebody else on the computer does") {
    // The process number keeps the name apart from those of other test runs.
    const std::string name = fmt::format("boats-{}.exe", ::getpid());
    // The last word is only $0 for the shell, but it stands in the command line as a Windows path
    // with a capital B, so the search has to ignore case and folder.
    const std::vector<std::string> waits = {"-c", "sleep 60; :", "Z:\\games\\B" + name.substr(1)};
    auto own = Process::start({"/bin/sh", waits}).value();
    CHECK(soon([&] { return is_program_running(name) == true; }));               // its words are there a moment later
    CHECK(own.stop());
    CHECK(soon([&] { return is_program_running(name) == false; }));
    if (::geteuid() != 0) return;                             // nobody else can start programs for others

    std::vector<std::string> for_nobody = {"--reuid=65534", "--clear-groups", "/bin/sh"};
    for_nobody.insert(for_nobody.end(), waits.begin(), waits.end());
    auto other = Process::start({"setpriv", for_nobody}).value();
    // setpriv starts as root with the same words, so the answer may be true until it has changed
    // the user.
    CHECK(soon([&] { return is_program_running(name) == false; }));
    // The program still runs, so the answer above was not due to its end.
    CHECK_FALSE(other.exit_code());
    CHECK(other.stop());
}
