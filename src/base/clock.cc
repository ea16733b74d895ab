#include "base/clock.h"
#include <algorithm>
#include <atomic>

namespace {
std::atomic<std::int64_t> ahead_ms = 0;
}

std::uint64_t now_unix_ms() {
    using namespace std::chrono;
    auto now = duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count() + ahead_ms;
    return now < 0 ? 0 : std::uint64_t(now);
}

std::chrono::steady_clock::time_point steady_now() {
    return std::chrono::steady_clock::now() + std::chrono::milliseconds(ahead_ms);
}

bool is_credible_time(std::uint64_t unix_ms) { return unix_ms <= now_unix_ms() + 86'400'000; }

std::chrono::duration<double> throttle_delay(std::uint64_t bytes, std::uint32_t limit,
                                             std::chrono::duration<double> elapsed) {
    if (limit == 0) return {};
    return std::max(std::chrono::duration<double>(double(bytes) / (double(limit) * 1024)) - elapsed, {});
}

ClocksAhead::ClocksAhead(std::chrono::milliseconds by) : by(by) { ahead_ms += by.count(); }
ClocksAhead::~ClocksAhead() { ahead_ms -= by.count(); }
