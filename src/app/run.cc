#include "app/run.h"
#include "app/folders.h"
#include "app/instance.h"
#include "app/start.h"
#include "base/version.h"
#include "platform/processes.h"
#include "platform/runner.h"
#include "self_update/restart.h"
#include "web_gaming/player.h"
#include <csignal>
#include <fmt/format.h>
#include <malloc.h>
#include <unistd.h>

namespace app {
namespace {

std::string not_started(const Error& why) { return "Could not start Tolvu: " + why.text; }

// The same process goes on as the program that an update has put into this one's place. Whoever started it and reads
// its streams keeps them; all else is closed.
int start_anew(const Arguments& arguments = {}) {
    const char* program = platform::own_program().c_str();
    ::close_range(3, ~0U, CLOSE_RANGE_CLOEXEC);
    std::vector<char*> words = {const_cast<char*>(program)};
    for (auto& argument : arguments) words.push_back(const_cast<char*>(argument.c_str()));
    words.push_back(nullptr);
    ::execv(program, words.data());
    fmt::print(stderr, "{}\n", not_started(Error(files::describe({errno, std::system_category()}))));
    return 101;
}

// Whether an update has replaced the file of this very program.
bool was_replaced() {
    files::Failure failure;
    const files::Path& program = platform::own_program();
    return std::filesystem::read_symlink("/proc/self/exe", failure) != program &&
           files::kind_of(program) == files::Kind::file;
}

Result<int> launch(const Arguments& arguments, const std::function<std::unique_ptr<shell::Shell>()>& make_shell) {
    const Folders folders = TRY(Folders::find());
    std::optional<Instance> instance(std::in_place);
    if (TRY(instance->claim(folders.data, arguments)) == Instance::Role::handed_over) return 0;
    if (was_replaced()) return start_anew(arguments);          // an earlier start made room for it

    platform::Runner::find(folders.configuration).adopt_prefix();
    const auto shell = make_shell();
    if (!shell) return fail("there is no screen to open a window on.");
    const auto program = start(*shell, folders, arguments);
    if (!program) {
        instance.reset();                                     // the player may mend it and start anew
        shell->say_last(not_started(program.error()));
        return std::unexpected(program.error());
    }
    Worker listener;                                          // also after a fault it goes before the program
    instance->listen(listener, [&](const Arguments& arguments) { (*program)->started_again(arguments); });
    return shell->run();
}

// The program's other life, which has nothing of the launcher.
Result<> play_in_browser(const Arguments& arguments) {
    const Folders folders = TRY(Folders::find());
    const bool is_private = arguments.size() > 2 && arguments[2] == "--private-session";
    return web_gaming::run_browser_player(arguments.size() > 1 ? arguments[1] : "", is_private, folders.data,
                                          TRY(net::Endpoints::load(folders.configuration)));
}

}

int run(const Arguments& arguments, const std::function<std::unique_ptr<shell::Shell>()>& make_shell) try {
    if (!arguments.empty() && arguments[0] == "--version") {  // also where there is no screen and no home
        fmt::print("{}\n", program_version);
        return 0;
    }
    ::mallopt(M_MMAP_THRESHOLD, 524'288);                     // large buffers go back to the system at once
    std::signal(SIGPIPE, SIG_IGN);                            // a closed pipe is an error where it is written to
    std::signal(SIGCHLD, SIG_DFL);                            // whoever started the launcher may have it ignored: no exit codes then
    if (!arguments.empty() && arguments[0] == "--tolvu-browser-game") {
        const auto played = play_in_browser(arguments);
        if (played) return 0;
        fmt::print(stderr, "Tolvu player: {}\n", played.error().text);
        return played.error().code == web_gaming::no_window_code ? web_gaming::no_window : 1;
    }
    const auto status = launch(arguments, make_shell);
    if (status) return *status == self_update::restart_status ? start_anew() : *status;
    fmt::print(stderr, "{}\n", not_started(status.error()));
    return 101;
} catch (const std::exception& broken) {
    fmt::print(stderr, "Tolvu ended early: {}\n", broken.what());
    return 101;
}

}
