#include "base/throttle.h"
#include <algorithm>

void Throttle::limit_to(std::uint32_t kib_per_second) {
    if (kib_per_second == kib) return;
    kib = kib_per_second;
    counted = 0;
    since = steady_now();
}

std::chrono::duration<double> Throttle::delay() const {
    if (kib == 0) return {};
    const std::chrono::duration<double> due(double(counted) / (double(kib) * 1024));
    return std::max<std::chrono::duration<double>>(due - (steady_now() - since), {});
}
