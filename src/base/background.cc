/*
 * Keeps its threads in one list behind a mutex, and drops the ended ones whenever another is
 * added.
 */
#include "base/background.h"

bool Background::start(std::string name, std::function<void()> job) {
    std::lock_guard lock(mutex);
    return next().start(std::move(name), [job = std::move(job)](auto) { job(); });
}

void Background::keep(std::string name, std::function<void(std::stop_token)> body) {
    std::lock_guard lock(mutex);
    next().keep(std::move(name), [body = std::move(body), end = ending()](auto) { body(end); });
}

Worker& Background::next() {
    running.remove_if([](const Worker& one) { return !one.running(); });
    return running.emplace_back();
}

void Background::stop() {
    ask_to_stop();
    std::unique_lock lock(mutex);
    // Moved out under the lock but awaited without it, or a job that calls start or keep would
    // wait forever.
    auto last = std::move(running);
    lock.unlock();                                            // `last` waits for them
}
