#pragma once
#include "base/result.h"
#include <atomic>
#include <cstdint>
#include <memory>

namespace overlay {

// Filming a game and opening the player controls above it exclude each other. Who opens them announces the game's
// window first; whoever films that one ends then.
class PlayerBarrier {
public:
    // Held while a recorder runs. Null while player controls are being opened: try again after 20 ms.
    std::shared_ptr<void> film();
    bool is_opening_over(std::uint64_t window) const { return window && opening_over == window; }

    // Held while the controls are made. Waits for up to 15 s until nothing is filmed any more.
    Result<std::shared_ptr<void>> open_over(std::uint64_t window);

private:
    static constexpr int opened = -1;
    std::atomic<int> films = 0;                               // how many recorders run, or `opened`
    std::atomic<std::uint64_t> opening_over = 0;
};

}
