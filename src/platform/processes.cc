#include "platform/processes.h"
#include "base/text.h"
#include "files/guards.h"
#include <csignal>
#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <system_error>
#include <thread>
#include <unistd.h>

namespace platform {
namespace {

// The launcher's variables with the command's changes, each as NAME=VALUE.
std::vector<std::string> environment_of(const Command& command) {
    std::vector<std::string> variables;
    for (char** variable = environ; *variable; ++variable) {
        const std::string_view text = *variable;
        if (!command.environment.contains(std::string(text.substr(0, text.find('='))))) variables.emplace_back(text);
    }
    for (auto& [name, value] : command.environment) if (value) variables.push_back(name + "=" + *value);
    return variables;
}

std::vector<char*> pointers(std::vector<std::string>& texts) {
    std::vector<char*> all;
    for (auto& text : texts) all.push_back(text.data());
    all.push_back(nullptr);
    return all;
}

struct Actions {
    posix_spawn_file_actions_t value;
    explicit Actions(const files::Path& folder) {
        posix_spawn_file_actions_init(&value);
        for (int stream : {0, 1, 2}) posix_spawn_file_actions_addopen(&value, stream, "/dev/null", O_RDWR, 0);
        posix_spawn_file_actions_addclosefrom_np(&value, 3);
        if (!folder.empty()) posix_spawn_file_actions_addchdir_np(&value, folder.c_str());
    }
    ~Actions() { posix_spawn_file_actions_destroy(&value); }
};

struct Attributes {
    posix_spawnattr_t value;
    Attributes() {
        sigset_t all, none;
        sigfillset(&all), sigemptyset(&none);
        posix_spawnattr_init(&value);
        posix_spawnattr_setflags(&value, POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK);
        posix_spawnattr_setsigdefault(&value, &all);
        posix_spawnattr_setsigmask(&value, &none);
    }
    ~Attributes() { posix_spawnattr_destroy(&value); }
};

// "PID (NAME) STATE PARENT GROUP SESSION TERMINAL …", where the name may hold anything.
bool has_terminal(const files::Path& process) {
    const std::string status = files::read_whole(process / "stat", 4096).value_or("");
    const auto fields = split(std::string_view(status).substr(status.rfind(')') + 1), ' ');
    return fields.size() > 5 && fields[5] != "0";
}

}

Result<Process> Process::start(const Command& command) {
    std::vector<std::string> words = command.arguments, variables = environment_of(command);
    words.insert(words.begin(), command.program);
    const Actions actions(command.folder);
    const Attributes attributes;
    Process process;
    if (posix_spawnp(&process.pid, command.program.c_str(), &actions.value, &attributes.value, pointers(words).data(),
                    pointers(variables).data()) != 0) {
        process.pid = 0;
        return fail("Could not start the game.");
    }
    return process;
}

Process& Process::operator=(Process&& other) noexcept {
    std::swap(pid, other.pid);
    std::swap(is_stopped, other.is_stopped);
    std::swap(code, other.code);
    return *this;
}

// Somebody has to take note of its end, or the system keeps its number until the launcher ends.
Process::~Process() {
    if (!pid || exit_code()) return;
    try {
        std::thread([pid = pid] { waitpid(pid, nullptr, 0); }).detach();
    } catch (const std::system_error&) {}
}

std::optional<int> Process::exit_code() {
    int status = 0;
    if (pid && !code && waitpid(pid, &status, WNOHANG) == pid)
        code = WIFEXITED(status) ? WEXITSTATUS(status) : is_stopped ? 1 : 128 + WTERMSIG(status);
    return code;
}

bool Process::stop() {
    if (!pid || exit_code()) return true;
    is_stopped = ::kill(-pid, SIGKILL) == 0;
    return is_stopped;
}

bool is_used_by_program(const files::Path& folder) {
    files::Failure failure;
    for (std::filesystem::directory_iterator process("/proc", failure), end; process != end;
         process.increment(failure)) {
        files::Failure hidden;                                // ended, or somebody else's
        const files::Path place = std::filesystem::read_symlink(process->path() / "cwd", hidden);
        if (!hidden && files::path_inside(folder, place) && !has_terminal(process->path())) return true;
    }
    return false;
}

}
