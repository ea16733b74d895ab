#pragma once
#include <chrono>
#include <cstdint>
#include <ctime>
#include <optional>
#include <string>
#include <string_view>

// The only clocks of the program; tests can move them.
std::uint64_t now_unix_ms();                                  // 0 when the system clock stands before 1970
std::chrono::steady_clock::time_point steady_now();
std::tm local_time();                                         // now, as this computer's calendar and clock show it
// Goes on while the computer sleeps: for what somebody else lets end at its time.
struct SleeplessClock {
    using duration = std::chrono::nanoseconds;
    using rep = duration::rep;
    using period = duration::period;
    using time_point = std::chrono::time_point<SleeplessClock>;
    static constexpr bool is_steady = true;
    static time_point now();
};

// Times are stored in milliseconds since 1970. One from a day on which the clock was ahead stays in its file, for with an
// empty battery it is the clock that is wrong; where it is compared or shown it counts as now.
std::uint64_t no_later_than_now(std::uint64_t unix_ms);
// What a caller gives may be a day ahead of this computer's clock, but not more.
bool is_credible_time(std::uint64_t unix_ms);
// How long something that waits until `unix_ms` has to go on waiting, in ms. Nothing ever waits longer than `longest`:
// what lies further ahead was set while the clock was ahead, and has come.
std::uint64_t wait_left(std::uint64_t unix_ms, std::chrono::milliseconds longest);

// Unix ms of a date like "2026-01-31T12:00:00.5+01:00"; nothing for other texts and times before 1970.
std::optional<std::uint64_t> parse_date_time(std::string_view text);
std::string date_time(std::uint64_t unix_ms);                 // "2026-01-31T11:00:00.500Z", whatever the time zone

// For tests: all clocks run ahead by this much until the value is destroyed.
class ClocksAhead {
public:
    // When the computer slept that long, the steady clock stood still.
    explicit ClocksAhead(std::chrono::milliseconds by, bool asleep = false);
    ClocksAhead(const ClocksAhead&) = delete;
    ~ClocksAhead();

private:
    const std::chrono::milliseconds by;
    const bool asleep;
};
