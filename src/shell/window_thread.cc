#include "shell/window_thread.h"
#include <utility>

void shell::WindowThread::post(std::function<void()> job) {
    std::unique_lock lock(mutex);
    if (has_ended) return;
    jobs.push_back(std::move(job));
    if (jobs.size() > 1) return;                              // it is awake already
    lock.unlock();
    wake();
}

void shell::WindowThread::run_jobs() {
    std::unique_lock lock(mutex);
    auto taken = std::exchange(jobs, {});
    lock.unlock();
    try {
        for (auto& job : taken) job();
    } catch (...) {
        end();                                                // it also ends the loop, and others would wait for ever
        throw;
    }
}

void shell::WindowThread::end() {
    std::unique_lock lock(mutex);
    has_ended = true;
    auto dropped = std::exchange(jobs, {});
    lock.unlock();                                            // what they hold may post again while it goes
}
