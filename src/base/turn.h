#pragma once
#include <atomic>

// For work that only one may do at a time. Whoever took the flag by `exchange(true)` gives it back with this, however
// the work ends.
struct Turn {
    std::atomic<bool>& is_taken;
    ~Turn() { is_taken = false; }
};
