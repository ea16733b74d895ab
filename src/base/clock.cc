/*
 * Reads the system's clocks and adds two shared offsets to them, which ClocksAhead changes for as
 * long as it lives. The calendar time and SleeplessClock get both offsets, the steady clock only
 * `ahead_ms`, for it stands still while the computer sleeps. Dates are read and written as text in
 * UTC.
 */
#include "base/clock.h"
#include "base/sleepers.h"
#include <algorithm>
#include <atomic>
#include <ctime>
#include <fmt/chrono.h>

namespace {
std::atomic<std::int64_t> ahead_ms = 0, asleep_ms = 0;
}

std::uint64_t now_unix_ms() {
    using namespace std::chrono;
    auto now = duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count() + ahead_ms + asleep_ms;
    return now < 0 ? 0 : std::uint64_t(now);
}

std::chrono::steady_clock::time_point steady_now() {
    return std::chrono::steady_clock::now() + std::chrono::milliseconds(ahead_ms);
}

SleeplessClock::time_point SleeplessClock::now() {
    timespec now{};
    ::clock_gettime(CLOCK_BOOTTIME, &now);
    return time_point(std::chrono::seconds(now.tv_sec) + std::chrono::nanoseconds(now.tv_nsec) +
                      std::chrono::milliseconds(ahead_ms + asleep_ms));
}

std::tm local_time() {
    const auto now = std::time_t(now_unix_ms() / 1000);
    std::tm local;
    ::localtime_r(&now, &local);
    return local;
}

std::uint64_t no_later_than_now(std::uint64_t unix_ms) { return std::min(unix_ms, now_unix_ms()); }

bool is_credible_time(std::uint64_t unix_ms) { return unix_ms <= now_unix_ms() + 86'400'000; }

std::uint64_t wait_left(std::uint64_t unix_ms, std::chrono::milliseconds longest) {
    // Taking the larger one first keeps a time in the past from wrapping round; it gives 0.
    const std::uint64_t now = now_unix_ms(), left = std::max(unix_ms, now) - now;
    return left <= std::uint64_t(longest.count()) ? left : 0;
}

std::optional<std::uint64_t> parse_date_time(std::string_view text) {
    using namespace std::chrono;
    // Cuts `before` and that many digits off the front of the text and answers their number, or -1
    // without cutting when they are not there. The "x" is no digit, so a text that is too short
    // fails in the same loop.
    const auto take = [&](std::size_t digits, std::string_view before = {}) -> int {
        int number = 0;
        const bool is_there = text.starts_with(before) && text.size() >= before.size() + digits;
        for (char c : is_there ? text.substr(before.size(), digits) : "x") {
            if (c < '0' || c > '9') return -1;
            number = number * 10 + (c - '0');
        }
        text.remove_prefix(before.size() + digits);
        return number;
    };
    // The order counts, for each call goes on where the one before it stopped.
    const int year = take(4), month = take(2, "-"), day = take(2, "-");
    const char* before_time = text.starts_with('t') ? "t" : text.starts_with(' ') ? " " : "T";
    const int hour = take(2, before_time), minute = take(2, ":"), second = take(2, ":");
    const year_month_day date{std::chrono::year(year), std::chrono::month(unsigned(month)),
                              std::chrono::day(unsigned(day))};
    // Second 60 is allowed for leap seconds and counts as the first second of the next minute.
    if (year < 0 || !date.ok() || hour < 0 || hour > 23 || minute < 0 || minute > 59 || second < 0 || second > 60)
        return std::nullopt;

    int ms = 0;
    if (text.starts_with('.')) {
        int worth = 100, digits = 0;
        // `worth` falls from 100 to 10, 1 and 0, so ".5" is 500 ms and digits after the third add
        // nothing.
        for (text.remove_prefix(1); !text.empty() && text[0] >= '0' && text[0] <= '9';
             text.remove_prefix(1), worth /= 10, ++digits)
            ms += (text[0] - '0') * worth;
        if (digits == 0) return std::nullopt;
    }
    int offset = 0;
    if (text == "Z" || text == "z") text = {};
    else {
        const int sign = text.starts_with('-') ? -1 : 1, hours = take(2, sign < 0 ? "-" : "+"), minutes = take(2, ":");
        if (hours < 0 || hours > 23 || minutes < 0 || minutes > 59) return std::nullopt;
        offset = sign * (hours * 60 + minutes);
    }
    // The offset is taken off to reach UTC: 12:00 with "+01:00" has an offset of 60 minutes and
    // becomes 11:00.
    const auto since_1970 =
        sys_days(date).time_since_epoch() + hours(hour) + minutes(minute - offset) + seconds(second) + milliseconds(ms);
    if (!text.empty() || since_1970.count() < 0) return std::nullopt;
    return std::uint64_t(since_1970.count());
}

std::string date_time(std::uint64_t unix_ms) {
    return fmt::format("{:%FT%T}.{:03}Z", fmt::gmtime(std::time_t(unix_ms / 1000)), unix_ms % 1000);
}

// The amounts add up, so several of these can live at once, and each takes off just what it added.
ClocksAhead::ClocksAhead(std::chrono::milliseconds by, bool asleep) : by(by), asleep(asleep) {
    (asleep ? asleep_ms : ahead_ms) += by.count();
    if (!asleep && by.count() > 0) wake_sooner(by);
}
ClocksAhead::~ClocksAhead() { (asleep ? asleep_ms : ahead_ms) -= by.count(); }
