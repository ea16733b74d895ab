#pragma once
#include <chrono>
#include <cstdint>

// The only clocks of the program; tests can move them.
std::uint64_t now_unix_ms();                                  // 0 when the system clock stands before 1970
std::chrono::steady_clock::time_point steady_now();

// For tests: both clocks run ahead by this much until the value is destroyed.
class ClocksAhead {
public:
    explicit ClocksAhead(std::chrono::milliseconds by);
    ClocksAhead(const ClocksAhead&) = delete;
    ~ClocksAhead();

private:
    std::chrono::milliseconds by;
};
