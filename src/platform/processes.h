#pragma once
#include "files/files.h"
#include "json/table.h"
#include <map>
#include <memory>
#include <optional>
#include <vector>

namespace platform {

// A program to start. Everything reaches it as it stands here: no shell reads it.
struct Command {
    files::Path program;                                      // a bare name is looked for in the PATH
    std::vector<std::string> arguments;
    files::Path folder;                                       // it starts there
    std::map<std::string, std::optional<std::string>> environment;            // over the launcher's; none: taken away
    bool has_own_environment = false;                         // nothing else of the launcher's reaches it
    int input = -1;                                           // descriptor of ours that it reads, if any
    int output = -1, errors = -1;                             // the same for what it says
    std::vector<int> descriptors;                             // of ours, which it finds as its own 3, 4 and so on
    bool shares_session = false;                              // with us; it has only a group of its own
};

// This program's own file, where it lay at the start: an update may have put another in its place since. Empty when the
// system does not tell.
const files::Path& own_program();

// Where the PATH has a program of that name; empty when nowhere.
files::Path find_installed(const files::Path& program);
inline bool is_installed(std::string_view program) { return !find_installed(program).empty(); }

// Tells a running program from every other, also from a later one that gets its number.
struct ProgramId {
    std::uint32_t pid = 0;
    std::uint64_t started = 0;                                // in the system's ticks since the computer started
    bool operator==(const ProgramId&) const = default;
    static const json::Record table;
};

// A program that the launcher started. Unless the command says otherwise it has a session of its own and no part in the
// launcher's files and streams. It goes on when this value, or the launcher, is gone.
class Process {
public:
    Process() = default;                                      // none
    Process(Process&& other) noexcept { *this = std::move(other); }
    Process& operator=(Process&& other) noexcept;
    ~Process();

    // "Could not start the game."
    static Result<Process> start(const Command& command);
    // One that an earlier launcher started. Nothing when it has ended.
    static std::optional<Process> find(const ProgramId& program);

    const ProgramId& id() const { return program; }
    bool has_ended();                                         // never waits
    // Nothing while it runs, and of a program that `find` found. After a signal it is 128 and the signal's number.
    std::optional<int> exit_code();
    // Ends it now, with all that it started and that stayed in its group or session. Its exit code is 1 then.
    bool stop();
    // Only asks: its windows are to close, as by their title bars, so it can save first, or ask its player, who may play
    // on. Where none ever listened to that, its group gets a signal, once, unless that would end it unsaved. It has ended
    // once all of the group has then, and its exit code is 1.
    bool ask_to_end();
    // How much memory it may have from now on, with what it starts. What it asks for beyond that is refused to it.
    bool limit_memory(std::uint64_t bytes);

private:
    bool signal(int number);                                  // to its group; whether that got it
    bool may_still_save() const;
    ProgramId program;
    bool is_child = false;
    bool is_stopped = false;                                  // by a signal
    std::shared_ptr<struct Closing> closing;                  // of its windows, once it was asked to end
    std::optional<int> code;
};

// The program of that number, while it runs.
std::optional<ProgramId> find_program(std::uint32_t pid);
bool is_running(const ProgramId& program);
// Whether it is the program that leads a session, or was started there by it. Any of them may show a game's windows.
bool is_in_session(std::uint32_t pid, const ProgramId& leader);
bool is_in_group(std::uint32_t pid, const ProgramId& leader);
// Whether it draws Wine's virtual desktop, inside which that program shows its windows. It leads a session of its own,
// and only the prefix tells that they belong together.
bool is_wine_desktop_of(std::uint32_t pid, const ProgramId& program);
// Whether it is that program or was started by it, with any number of programs in between.
bool descends_from(std::uint32_t pid, const ProgramId& program);
// The file that it runs; of a Windows program its own, not that of the runner. Empty when the system does not tell.
files::Path file_of(std::uint32_t pid);

// A program that lies in one of the folders or below, or works there, whoever started it. In a terminal only the former
// counts: a shell may stand anywhere.
std::optional<ProgramId> find_program_in(const std::vector<files::Path>& folders);

// Whether a file of that name, of either case and in any folder, is among the words of a program that the player runs:
// a runner starts Windows programs so. What others play on this computer does not count. Nothing when the system does
// not tell.
std::optional<bool> is_program_running(std::string_view file_name);

}
