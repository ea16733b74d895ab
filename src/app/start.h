#pragma once
#include "app/instance.h"
#include "shell/shell.h"

namespace app {

struct Folders;

// The running launcher: it answers the pages until it is destroyed, after the shell's loop.
class Program : public shell::Listener {
public:
    // The player started the launcher once more, with these arguments.
    virtual void started_again(const Arguments& arguments) = 0;
};

// Loads what the launcher remembers, starts its workers and opens the main window.
Result<std::unique_ptr<Program>> start(shell::Shell& shell, const Folders& folders, const Arguments& arguments);

}
