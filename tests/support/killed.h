#pragma once
#include "files/files.h"
#include <atomic>
#include <csignal>
#include <sys/wait.h>
#include <unistd.h>

// Does the job in a process of its own, which is killed before its n-th change on the disk. False when it ended before.
template <class F> bool killed_at(int step, F&& job) {
    const pid_t child = ::fork();
    if (child == 0) {
        std::atomic<int> steps = 0;
        files::interfere([&](files::Step, const files::Path&) {
            if (++steps == step) ::kill(::getpid(), SIGKILL);
            return files::Failure();
        });
        job();
        ::_exit(0);
    }
    int status = 0;
    ::waitpid(child, &status, 0);
    return WIFSIGNALED(status);
}
