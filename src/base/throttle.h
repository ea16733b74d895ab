#pragma once
#include "base/clock.h"
#include <mutex>

// Keeps transfers below a limit together, which may change on their way; they may run on many threads. Each pauses for
// its own turn: until what it brought, and all that came before, is within the limit. So each gets its share.
class Throttle {
public:
    using Time = std::chrono::duration<double>;
    void limit_to(std::uint32_t kib_per_second);              // 0 is none
    std::uint64_t passed(std::uint64_t bytes);                // answers the transfer's turn
    Time delay(std::uint64_t turn) const;                     // how long it has to pause now
    std::uint32_t limit() const;

private:
    using Instant = std::chrono::time_point<std::chrono::steady_clock, Time>;
    Time time_for(std::uint64_t bytes) const;
    mutable std::mutex mutex;
    std::uint32_t kib = 0;
    std::uint64_t total = 0;                                  // bytes that have passed
    Instant free_at;                                          // when all of them are within the limit
};
