#pragma once
#include "base/clock.h"

// Keeps a transfer below a limit that may change on its way.
class Throttle {
public:
    void limit_to(std::uint32_t kib_per_second);              // 0 is none; it is counted anew from a change
    void passed(std::uint64_t bytes) { counted += bytes; }
    std::chrono::duration<double> delay() const;              // how long the transfer has to pause now
    std::uint32_t limit() const { return kib; }

private:
    std::uint32_t kib = 0;
    std::uint64_t counted = 0;
    std::chrono::steady_clock::time_point since = steady_now();
};
