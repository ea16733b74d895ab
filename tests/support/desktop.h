#pragma once
#include "shell_headless/headless.h"
#include <cstdlib>
#include <unistd.h>

// A desktop without a screen, for what opens windows and needs no launcher around it.
struct Desktop {
    Desktop() {
        if (pipe(output)) std::abort();
        shell = shell::headless(-1, output[1]);
        shell->listen(nobody);
    }
    Desktop(const Desktop&) = delete;
    ~Desktop() { close(output[0]), close(output[1]); }

    std::unique_ptr<shell::Shell> shell;

private:
    struct Nobody : shell::Listener { void called(shell::Call) override {} } nobody;
    int output[2];
};
