/*
 * Remembers for a minute that the service failed and how long it kept its caller waiting, so that
 * others can do without it meanwhile.
 */
#include "media/reach.h"

namespace media {
namespace {

constexpr std::chrono::minutes trouble_lasts{1};
constexpr std::chrono::seconds silence{5};

}

bool Reach::lets_wait(std::chrono::seconds so_long) const {
    std::lock_guard lock(mutex);
    return steady_now() < trouble_ends && waited >= so_long;
}

bool Reach::is_worth_asking() const {
    // lets_wait takes the same mutex, which is not recursive, so it must come before the lock.
    const bool is_silent = lets_wait(silence);
    std::lock_guard lock(mutex);
    return !is_silent || asking == 0;
}

Reach::Instant Reach::begin() {
    std::lock_guard lock(mutex);
    ++asking;
    return steady_now();
}

void Reach::end(Instant since, bool has_answered, bool is_given_up) {
    const auto now = steady_now();
    std::lock_guard lock(mutex);
    --asking;
    if (is_given_up) return;
    // A failure counts only if its question began after the last answer: begun at 0 s and failed
    // at 5 s, it is ignored when another was answered at 3 s.
    if (has_answered) last_answer = now, trouble_ends = {};
    else if (since >= last_answer) trouble_ends = now + trouble_lasts, waited = now - since;
}

}
