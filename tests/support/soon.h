#pragma once
#include <chrono>
#include <thread>

// Whether it happens in time; a busy machine may need half a minute. What held once is not asked again: it may be over.
template <class F> bool soon(F&& happens, std::chrono::seconds patience = std::chrono::seconds(30)) {
    for (const auto end = std::chrono::steady_clock::now() + patience; !happens();) {
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    return true;
}
