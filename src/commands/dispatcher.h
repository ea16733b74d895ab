#pragma once
#include "base/workers.h"
#include "commands/command.h"
#include <unordered_map>

namespace commands {

// Takes the calls of all pages, for the program's commands and for the shell's own operations, and answers each exactly
// once. One thread asks the gate and runs every "at once" command, in the order in which the calls came; the shell's
// operations have another, so that windows move while the library is busy. Tasks go on to workers.
class Dispatcher {
public:
    Dispatcher(const States& states, std::span<const std::span<const Command>> tables);
    ~Dispatcher() { exit.request_stop(); }                    // and waits for what still runs
    void call(shell::Call call);                              // returns at once

private:
    const Command* find(std::string_view name) const;
    Result<> admit(const shell::Call& call) const;
    void start(shell::Call call);
    Answer run(const Command& command, const shell::Call& call) const;

    const States& states;
    std::unordered_map<std::string_view, const Command*> commands;
    std::stop_source exit;
    Workers tasks{512};                                       // many may wait for the community service
    Workers of_shell{1}, in_order{1};                         // end first: they hand on to the tasks
};

}
