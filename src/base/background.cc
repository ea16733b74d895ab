#include "base/background.h"

bool Background::start(std::string name, std::function<void()> job) {
    std::lock_guard lock(mutex);
    running.remove_if([](const Worker& one) { return !one.running(); });
    return running.emplace_back().start(std::move(name), [job = std::move(job)](std::stop_token) { job(); });
}
