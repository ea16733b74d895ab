#pragma once
#include <chrono>
#include <cstdint>

// The only clocks of the program; tests can move them.
std::uint64_t now_unix_ms();                                  // 0 when the system clock stands before 1970
std::chrono::steady_clock::time_point steady_now();

// Stored times, in milliseconds since 1970, may be a day ahead of this computer's clock, but not more.
bool is_credible_time(std::uint64_t unix_ms);

// How long a transfer has to pause so that it stays below the limit; a limit of 0 is none.
std::chrono::duration<double> throttle_delay(std::uint64_t bytes, std::uint32_t limit_kib_per_second,
                                             std::chrono::duration<double> elapsed);

// For tests: both clocks run ahead by this much until the value is destroyed.
class ClocksAhead {
public:
    explicit ClocksAhead(std::chrono::milliseconds by);
    ClocksAhead(const ClocksAhead&) = delete;
    ~ClocksAhead();

private:
    std::chrono::milliseconds by;
};
