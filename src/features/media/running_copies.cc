/*
 * Keeps one stop source for each file being saved: begin hands out its token, stop and stop_all
 * signal it, and end must follow every successful begin, or the file could not be saved again.
 */
#include "media/running_copies.h"

namespace media {

Result<std::stop_token> RunningCopies::begin(const std::string& sha256) {
    auto copies = running.lock();
    if (!copies) return fail("Media downloads busy.");
    // try_emplace leaves an existing source alone, so a refused second begin does not disturb the
    // copy that runs.
    const auto [copy, is_new] = (*copies)->try_emplace(sha256);
    if (!is_new) return fail("This media copy is already downloading.");
    return copy->second.get_token();
}

void RunningCopies::end(const std::string& sha256) {
    if (auto copies = running.lock()) (*copies)->erase(sha256);
}

Result<> RunningCopies::stop(const std::string& sha256) {
    auto copies = TRY(running.lock());
    // The entry stays until end, so has still says yes while the stopped copy winds up.
    if (const auto copy = copies->find(sha256); copy != copies->end()) copy->second.request_stop();
    return {};
}

void RunningCopies::stop_all() {
    auto copies = running.lock();
    if (!copies) return;
    for (auto& [sha256, copy] : **copies) copy.request_stop();
}

bool RunningCopies::has(const std::string& sha256) {
    return running.read([&](auto& copies) { return copies.contains(sha256); }).value_or(false);
}

}
