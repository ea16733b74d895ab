#pragma once
#include <algorithm>
#include <chrono>
#include <fmt/format.h>
#include <string_view>
#include <vector>

// Repeats the work for half a second and prints the median: its time, and its speed when it goes through `bytes`.
template <class F> void measure(std::string_view name, std::size_t bytes, F&& work) {
    using Clock = std::chrono::steady_clock;
    std::vector<double> seconds;
    for (auto begin = Clock::now(); Clock::now() - begin < std::chrono::milliseconds(500) || seconds.size() < 3;) {
        auto start = Clock::now();
        work();
        seconds.push_back(std::chrono::duration<double>(Clock::now() - start).count());
    }
    std::ranges::nth_element(seconds, seconds.begin() + seconds.size() / 2);
    const double median = seconds[seconds.size() / 2];
    fmt::print("{:<44}{:>10.3f} ms", name, median * 1e3);
    if (bytes) fmt::print("{:>8.0f} MB/s", double(bytes) / median / 1e6);
    fmt::print("\n");
}
