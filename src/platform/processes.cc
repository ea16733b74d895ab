/*
 * Starts programs, finds running ones and follows them to their end, mostly by reading /proc. A
 * program is known by its number together with its start time, because the system gives numbers
 * out again. Process::start makes each child the leader of its own group, and later signals go to
 * that whole group. Once a signal was delivered, the end is not reported while members of the
 * group still run. Children are also waited for, while programs found by Process::find are only
 * looked up.
 */
#include "platform/processes.h"
#include "base/text.h"
#include "files/guards.h"
#include "platform/closing.h"
#include "platform/runner.h"
#include <algorithm>
#include <charconv>
#include <csignal>
#include <fcntl.h>
#include <spawn.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <system_error>
#include <thread>
#include <unistd.h>

namespace platform {

constinit const json::Record ProgramId::table = {"ProgramId", json::strict, {
    json::required("pid", &ProgramId::pid),
    json::required("started", &ProgramId::started)}};

namespace {

// The launcher's variables with the command's changes, or these alone, each as NAME=VALUE.
std::vector<std::string> environment_of(const Command& command) {
    std::vector<std::string> variables;
    for (char** variable = environ; *variable && !command.has_own_environment; ++variable) {
        const std::string_view text = *variable;
        if (!command.environment.contains(std::string(text.substr(0, text.find('='))))) variables.emplace_back(text);
    }
    // A name without a value was left out above and is not added here, which removes the variable
    // from what the child gets.
    for (auto& [name, value] : command.environment) if (value) variables.push_back(name + "=" + *value);
    return variables;
}

// The pointers lead into the given texts, which must stay alive and unchanged while they are used.
// The null at the end is how the system finds the end of the list.
std::vector<char*> pointers(std::vector<std::string>& texts) {
    std::vector<char*> all;
    for (auto& text : texts) all.push_back(text.data());
    all.push_back(nullptr);
    return all;
}

struct Actions {
    posix_spawn_file_actions_t value;
    std::vector<files::File> passed;                          // copies, out of the way of the numbers to come

    explicit Actions(const Command& command) {
        posix_spawn_file_actions_init(&value);
        for (int stream = 0; const int ours : {command.input, command.output, command.errors}) {
            // A stream that the command leaves open to choice reads and writes /dev/null instead
            // of the launcher's own.
            if (ours < 0) posix_spawn_file_actions_addopen(&value, stream, "/dev/null", O_RDWR, 0);
            else posix_spawn_file_actions_adddup2(&value, ours, stream);
            ++stream;
        }
        const int end = 3 + int(command.descriptors.size());
        for (int number = 3; const int ours : command.descriptors) {
            // With two descriptors the child gets them as 3 and 4, and end is 5. The copies are
            // numbered 5 or higher, so filling 3 cannot overwrite what is still to become 4.
            passed.emplace_back(::fcntl(ours, F_DUPFD_CLOEXEC, end));
            posix_spawn_file_actions_adddup2(&value, passed.back().fd(), number++);
        }
        // Runs after the copies were put in place, so the child keeps the three streams and the
        // descriptors passed, and nothing else.
        posix_spawn_file_actions_addclosefrom_np(&value, end);
        if (!command.folder.empty()) posix_spawn_file_actions_addchdir_np(&value, command.folder.c_str());
    }
    ~Actions() { posix_spawn_file_actions_destroy(&value); }
};

struct Attributes {
    posix_spawnattr_t value;
    explicit Attributes(bool shares_session) {
        sigset_t all, none;
        sigfillset(&all), sigemptyset(&none);
        posix_spawnattr_init(&value);
        // Either way the child leads a group with its own number, which signal relies on. A new
        // session also lets stop find members that moved to other groups.
        const int group = shares_session ? POSIX_SPAWN_SETPGROUP : POSIX_SPAWN_SETSID;
        posix_spawnattr_setflags(&value, short(group | POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK));
        // Ignored and blocked signals would otherwise be handed down to the new program, which
        // might then not notice a request to end.
        posix_spawnattr_setsigdefault(&value, &all);
        posix_spawnattr_setsigmask(&value, &none);
    }
    ~Attributes() { posix_spawnattr_destroy(&value); }
};

struct Status {
    ProgramId program;
    bool has_ended = false;                                   // and nobody has taken note of it
    bool has_terminal = false;
    std::uint32_t session = 0, parent = 0, group = 0;
};

template <class Number> Number number_in(std::string_view text) {
    Number number{};
    // Text that does not begin with a number leaves zero.
    std::from_chars(text.begin(), text.end(), number);
    return number;
}

// "PID (NAME) STATE PARENT GROUP SESSION TERMINAL … STARTED …", where the name may hold anything.
std::optional<Status> status_of(const std::string& pid) {
    const std::string status = files::read_whole(files::Path("/proc") / pid / "stat", 4096).value_or("");
    // Counting starts after the last bracket, since the name may contain brackets and spaces. The
    // rest begins with a space, so field 0 is empty, 1 is the state, 2 the parent, 3 the group, 4
    // the session, 5 the terminal and 20 the start time. An unreadable file gives too few fields.
    const auto fields = split(std::string_view(status).substr(status.rfind(')') + 1), ' ');
    if (fields.size() <= 20) return std::nullopt;
    return Status{{number_in<std::uint32_t>(pid), number_in<std::uint64_t>(fields[20])},
                  fields[1] == "Z" || fields[1] == "X", fields[5] != "0", number_in<std::uint32_t>(fields[4]),
                  number_in<std::uint32_t>(fields[2]), number_in<std::uint32_t>(fields[3])};
}
std::optional<Status> status_of(std::uint32_t pid) { return status_of(std::to_string(pid)); }

std::vector<Status> running_programs() {
    std::vector<Status> all;
    files::Failure failure;
    for (std::filesystem::directory_iterator process("/proc", failure), end; process != end;
         process.increment(failure)) {
        const auto status = status_of(process->path().filename().native());
        if (status && !status->has_ended) all.push_back(*status);
    }
    return all;
}

// Windows knows no such signals: Wine ends its programs at them, unsaved.
bool runs_in_wine(std::uint32_t group) {
    return std::ranges::any_of(running_programs(), [&](const Status& status) {
        files::Failure hidden;
        const files::Path exe = files::Path("/proc") / std::to_string(status.program.pid) / "exe";
        return status.group == group &&
               std::filesystem::read_symlink(exe, hidden).filename().native().starts_with("wine");
    });
}

// Read before anything else happens: of a file that was replaced, the system says "… (deleted)". That can be so already.
const files::Path program_at_start = [] {
    constexpr std::string_view replaced = " (deleted)";
    files::Failure failure;
    const files::Path program = std::filesystem::read_symlink("/proc/self/exe", failure);
    // A file whose real name ends like that is still there under the full name, and keeps it.
    if (!program.native().ends_with(replaced) || files::kind_of(program) == files::Kind::file) return program;
    return files::Path(program.native().substr(0, program.native().size() - replaced.size()));
}();

}

std::optional<ProgramId> find_program(std::uint32_t pid) {
    const auto status = status_of(pid);
    return status && !status->has_ended ? std::optional(status->program) : std::nullopt;
}

// A later program with the same number has another start time and does not count.
bool is_running(const ProgramId& program) { return find_program(program.pid) == program; }

bool is_in_session(std::uint32_t pid, const ProgramId& leader) {
    const auto status = status_of(pid);
    // The session keeps its leader's number even after the leader has ended. Whatever started
    // before the leader cannot belong to it.
    return status && status->session == leader.pid && status->program.started >= leader.started;
}

bool is_in_group(std::uint32_t pid, const ProgramId& leader) {
    const auto status = status_of(pid);
    return status && status->group == leader.pid;
}

// Climbs from parent to parent, and the program counts as its own descendant. The climb ends
// without a match where no status can be read, as for the first process, whose parent is 0.
bool descends_from(std::uint32_t pid, const ProgramId& program) {
    auto status = status_of(pid);
    while (status && status->program != program) status = status_of(status->parent);
    return status.has_value();
}

namespace {

// Words that each end with a zero: of its "environ" or its "cmdline".
std::string words_of(std::uint32_t pid, const char* file) {
    return files::read_whole(files::Path("/proc") / std::to_string(pid) / file, 1'048'576).value_or("");
}

files::Path wine_prefix_of(std::uint32_t pid) {
    constexpr std::string_view name = "WINEPREFIX=";
    const std::string environment = words_of(pid, "environ");
    for (const std::string_view variable : split(environment, '\0'))
        if (variable.starts_with(name)) return wine_prefix(std::string(variable.substr(name.size())).c_str());
    return wine_prefix("");
}

}

// For a Windows program the link names Wine's loader, so the first word of the command line that
// ends in ".exe" is taken instead and translated with that process's own prefix. Empty when the
// link cannot be read.
files::Path file_of(std::uint32_t pid) {
    files::Failure failure;
    std::string file = std::filesystem::read_symlink(files::Path("/proc") / std::to_string(pid) / "exe", failure);
    if (failure) return {};
    const std::string words = words_of(pid, "cmdline");
    for (const std::string_view word : split(words, '\0')) {
        if (!ascii_lower(word).ends_with(".exe")) continue;
        file = native_path(std::string(word), wine_prefix_of(pid)).native();
        break;
    }
    constexpr std::string_view replaced = " (deleted)";       // by an update, say
    if (file.ends_with(replaced)) file.resize(file.size() - replaced.size());
    return file;
}

bool is_wine_desktop_of(std::uint32_t pid, const ProgramId& program) {
    // Both the desktop and the game must use the same prefix, as another game's desktop has the
    // same command line.
    const std::string words = ascii_lower(words_of(pid, "cmdline"));
    return words.contains("explorer.exe") && words.contains("/desktop") &&
           ascii_lower(file_of(program.pid).native()).ends_with(".exe") &&
           wine_prefix_of(pid) == wine_prefix_of(program.pid);
}

const files::Path& own_program() { return program_at_start; }

files::Path find_installed(const files::Path& program) {
    const char* path = std::getenv("PATH");
    for (auto folder : split(path ? path : "", ':'))
        if (const files::Path found = folder / program; ::access(found.c_str(), X_OK) == 0) return found;
    return {};
}

Result<Process> Process::start(const Command& command) {
    std::vector<std::string> words = command.arguments, variables = environment_of(command);
    // By custom a program's first argument is its own name.
    words.insert(words.begin(), command.program);
    const Actions actions(command);
    const Attributes attributes(command.shares_session);
    pid_t pid = 0;
    if (posix_spawnp(&pid, command.program.c_str(), &actions.value, &attributes.value, pointers(words).data(),
                    pointers(variables).data()) != 0)
        return fail("Could not start the game.");
    Process process;
    process.program.pid = std::uint32_t(pid);
    process.is_child = true;
    // The start time can be read even if the child has ended already: until somebody waits for it,
    // the system keeps its entry and its number.
    if (auto status = status_of(process.program.pid)) process.program = status->program;
    return process;
}

std::optional<Process> Process::find(const ProgramId& program) {
    // Numbers 0 and 1 must never get into a Process: signal negates the number, and kill takes 0
    // for the launcher's own group and -1 for every process it may reach.
    if (program.pid <= 1 || !is_running(program)) return std::nullopt;
    Process process;
    process.program = program;
    return process;
}

Process& Process::operator=(Process&& other) noexcept {
    // By swapping, the old program goes to the other value, whose destructor then sees to its end.
    std::swap(program, other.program);
    std::swap(is_child, other.is_child);
    std::swap(is_stopped, other.is_stopped);
    std::swap(closing, other.closing);
    std::swap(code, other.code);
    return *this;
}

// Somebody has to take note of its end, or the system keeps its number until the launcher ends.
Process::~Process() {
    if (!is_child || has_ended()) return;
    try {
        // The thread takes only a copy of the number, as it outlives this value.
        std::thread([pid = pid_t(program.pid)] { waitpid(pid, nullptr, 0); }).detach();
    } catch (const std::system_error&) {}
}

// For a program that is no child there is no exit code to wait for, so its entry in /proc decides.
bool Process::has_ended() { return is_child ? exit_code().has_value() : !may_still_save() && !is_running(program); }

std::optional<int> Process::exit_code() {
    int status = 0;
    const pid_t pid = pid_t(program.pid);
    // The code is kept, because a child can be waited for only once. An exit with 3 gives 3, an
    // end by signal 9 gives 128 + 9 = 137, and after a signal sent from here it is 1 whatever the
    // program says. For a program that is no child it stays empty.
    if (is_child && !code && !may_still_save() && waitpid(pid, &status, WNOHANG) == pid)
        code = is_stopped ? 1 : WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    return code;
}

// A script ends at once when it gets the signal, and not the game that it started. Nobody else gets the group's number
// while one of them is there.
bool Process::may_still_save() const {
    // Programs that have ended but were not waited for are not in the list, so a dead leader alone
    // does not hold this up.
    return is_stopped && std::ranges::count(running_programs(), program.pid, &Status::group) > 0;
}

bool Process::signal(int number) {
    // The minus sign addresses the whole group. It fails when no such group is left, and
    // is_stopped then stays as it was.
    const bool is_told = ::kill(-pid_t(program.pid), number) == 0;
    is_stopped = is_stopped || is_told;
    return is_told;
}

// Asked before, it may have closed its windows and still be saving, and a signal could end that.
bool Process::ask_to_end() {
    if (has_ended()) return true;
    closing = ask_windows_to_close(program, std::move(closing));
    // The order matters: SIGTERM is sent only if no window was asked, no signal went out before
    // and nothing in the group runs in Wine. For Wine the answer is true although nothing was
    // sent.
    return closing || is_stopped || runs_in_wine(program.pid) || signal(SIGTERM);
}

bool Process::stop() {
    if (has_ended()) return true;
    const bool is_told = signal(SIGKILL);
    // Some may have left the group but not the session, and the signal above missed those. When
    // the child shares the launcher's session, no session has its number and this finds nothing.
    for (const Status& other : running_programs())
        if (other.session == program.pid) ::kill(pid_t(other.program.pid), SIGKILL);
    return is_told;
}

bool Process::limit_memory(std::uint64_t bytes) {
    // Both limits are set, so the program cannot raise its own again without special rights.
    // Programs that it starts later inherit them.
    const rlimit most = {bytes, bytes};
    return ::prlimit(pid_t(program.pid), RLIMIT_DATA, &most, nullptr) == 0;
}

std::optional<ProgramId> find_program_in(const std::vector<files::Path>& folders) {
    const auto is_there = [&](const files::Path& path) {
        return std::ranges::any_of(folders, [&](auto& folder) {
            // The comparison of texts is a quick first sieve. Alone it would also take "/games/ab"
            // for a part of "/games/a".
            return path.native().starts_with(folder.native()) && files::path_inside(folder, path);
        });
    };
    files::Failure failure;
    for (std::filesystem::directory_iterator process("/proc", failure), end; process != end;
         process.increment(failure)) {
        files::Failure hidden;                                // ended, or somebody else's
        const files::Path place = std::filesystem::read_symlink(process->path() / "cwd", hidden);
        if (hidden) continue;
        const std::string pid = process->path().filename();
        files::Path file = file_of(number_in<std::uint32_t>(pid));
        // A relative name only makes sense from the folder that the process works in.
        if (file.is_relative() && !file.empty()) file = (place / file).lexically_normal();
        const bool comes_from_there = is_there(file);
        if (!comes_from_there && !is_there(place)) continue;
        const auto status = status_of(pid);
        // A program whose file lies elsewhere counts by its working folder alone, but not with a
        // terminal: a shell that somebody opened there is not the game.
        if (status && !status->has_ended && (comes_from_there || !status->has_terminal)) return status->program;
    }
    return std::nullopt;
}

std::optional<bool> is_program_running(std::string_view file_name) {
    files::Failure failure;
    for (std::filesystem::directory_iterator process("/proc", failure), end; !failure && process != end;
         process.increment(failure)) {
        struct stat owner{};
        // Other users' programs do not count, and neither does an entry that vanished meanwhile.
        if (::stat(process->path().c_str(), &owner) != 0 || owner.st_uid != ::geteuid()) continue;
        const auto words = files::read_whole(process->path() / "cmdline", 1'048'576).value_or("");
        for (const std::string_view word : split(words, '\0'))
            if (same_ignoring_ascii_case(word.substr(word.find_last_of("/\\") + 1), file_name)) return true;
    }
    // A list that could not be read to its end gives no answer, which differs from false.
    if (failure) return std::nullopt;
    return false;
}

}
