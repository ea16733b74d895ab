#pragma once
#include "base/clock.h"
#include <mutex>

// Keeps transfers below a limit together. It may change on their way, and they may run on many threads.
class Throttle {
public:
    void limit_to(std::uint32_t kib_per_second);              // 0 is none
    void passed(std::uint64_t bytes);
    std::chrono::duration<double> delay() const;              // how long all of them have to pause now
    std::uint32_t limit() const;

private:
    using Instant = std::chrono::time_point<std::chrono::steady_clock, std::chrono::duration<double>>;
    mutable std::mutex mutex;
    std::uint32_t kib = 0;
    Instant free_at;                                          // when what has passed is within the limit
};
