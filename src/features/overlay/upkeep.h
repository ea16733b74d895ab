#pragma once
#include "base/guarded.h"
#include "base/workers.h"
#include "platform/desktop.h"

namespace overlay {

// What has to follow the player from window to window, on one thread of its own. Each step runs when another window
// came to the front and every 350 ms, while the overlay is switched on, and once more after it was switched off.
// The steps wait for the window thread, and for who closes the overlay just then. None waits for the library: it only
// tries its lock, and skips the round when that is taken.
class Upkeep {
public:
    explicit Upkeep(platform::Desktop& desktop);
    void add(std::function<void()> step);
    void switch_on(bool on);
    void stop();                                              // before what the steps stand on ends

private:
    void work(std::stop_token stop);

    const std::shared_ptr<Bell> bell = std::make_shared<Bell>();           // the desktop rings it for ever
    Guarded<std::vector<std::function<void()>>> steps{Rank::feature, "Overlay busy."};       // also while they run
    std::atomic<bool> is_on = false;
    Worker worker;
};

}
