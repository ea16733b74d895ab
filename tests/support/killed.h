#pragma once
#include "files/guards.h"
#include "support/web_server.h"
#include <atomic>
#include <csignal>
#include <doctest/doctest.h>
#include <sys/wait.h>
#include <unistd.h>

// Does the job in a process of its own, which is killed before its n-th change on the disk. False when it ended before.
template <class F> bool killed_at(int step, F&& job) {
    std::unique_lock still(support::WebServer::answering);
    const pid_t child = ::fork();
    if (child == 0) {
        ::alarm(300);                                         // or a job that hangs would outlive the test
        std::atomic<int> steps = 0;
        files::interfere([&](files::Step, const files::Path&) {
            if (++steps == step) ::kill(::getpid(), SIGKILL);
            return files::Failure();
        });
        [&]() noexcept { job(); }();
        ::_exit(0);
    }
    still.unlock();
    int status = 0;
    ::waitpid(child, &status, 0);
    REQUIRE((status == 0 || status == SIGKILL));              // it did not end in another way
    return status != 0;
}

// While it lives, `act` is called once, when the n-th such step is about to be done in the folder.
struct At {
    At(files::Step step, int n, files::Path folder, std::function<files::Failure()> act) {
        files::interfere([=, left = std::make_shared<std::atomic<int>>(n)](files::Step now, const files::Path& path) {
            const bool is_it = now == step && files::path_inside(folder, path) && --*left == 0;
            return is_it ? act() : files::Failure();
        });
    }
    ~At() { files::interfere({}); }
};
