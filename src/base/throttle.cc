#include "base/throttle.h"
#include <algorithm>

// What nobody used in the last second can be made up for, but not what nobody used overnight.
constexpr std::chrono::seconds made_up(1);

void Throttle::limit_to(std::uint32_t kib_per_second) {
    const std::lock_guard lock(mutex);
    if (kib_per_second == kib) return;
    kib = kib_per_second;
    free_at = steady_now();
}

std::uint64_t Throttle::passed(std::uint64_t bytes) {
    const std::lock_guard lock(mutex);
    if (kib > 0) free_at = std::max<Instant>(free_at, steady_now() - made_up) + time_for(bytes);
    return total += bytes;
}

Throttle::Time Throttle::delay(std::uint64_t turn) const {
    const std::lock_guard lock(mutex);
    if (kib == 0) return {};
    return std::max<Time>(free_at - time_for(total - turn) - steady_now(), {});
}

Throttle::Time Throttle::time_for(std::uint64_t bytes) const { return Time(double(bytes) / (double(kib) * 1024)); }

std::uint32_t Throttle::limit() const {
    const std::lock_guard lock(mutex);
    return kib;
}
