#pragma once
#include "files/files.h"
#include <map>
#include <vector>

namespace platform {

// A program to start. Everything reaches it as it stands here: no shell reads it.
struct Command {
    files::Path program;                                      // a bare name is looked for in the PATH
    std::vector<std::string> arguments;
    files::Path folder;                                       // it starts there
    std::map<std::string, std::optional<std::string>> environment;            // over the launcher's; none: taken away
};

// A program that the launcher started. It has a session of its own, no part in the launcher's files and streams, and
// goes on when this value, or the launcher, is gone.
class Process {
public:
    Process() = default;                                      // none
    Process(Process&& other) noexcept { *this = std::move(other); }
    Process& operator=(Process&& other) noexcept;
    ~Process();

    // "Could not start the game."
    static Result<Process> start(const Command& command);

    std::uint32_t id() const { return std::uint32_t(pid); }   // nobody else's while this value lives
    // Nothing while it runs. Never waits. A program that a signal ended has ended, with 128 and the signal's number.
    std::optional<int> exit_code();
    // Ends it now, with all that it started and that stayed in its group. Its exit code is 1 then.
    bool stop();

private:
    int pid = 0;
    bool is_stopped = false;
    std::optional<int> code;
};

// Whether a program works in the folder or below it, whoever started it: a game goes on when the launcher ends. What
// runs in a terminal does not count.
bool is_used_by_program(const files::Path& folder);

}
