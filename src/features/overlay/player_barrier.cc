/*
 * One atomic number decides between filming and opening the controls: it either counts recorders
 * or is `opened`, and the returned pointers undo their change when the last copy goes.
 */
#include "overlay/player_barrier.h"
#include "base/clock.h"
#include <thread>

namespace overlay {

using namespace std::chrono_literals;

std::shared_ptr<void> PlayerBarrier::film() {
    int now = films;
    // A failed exchange reloads `now`, so `opened` is tested again before each try.
    do if (now == opened) return nullptr;
    while (!films.compare_exchange_weak(now, now + 1));
    return {this, [](PlayerBarrier* barrier) { --barrier->films; }};
}

Result<std::shared_ptr<void>> PlayerBarrier::open_over(std::uint64_t window) {
    std::uint64_t nobody = 0;
    if (!opening_over.compare_exchange_strong(nobody, window)) return fail("The player controls are already opening.");
    const auto patience = steady_now() + 15s;
    // Succeeds just from 0. A failure overwrites `none`, hence the reset.
    for (int none = 0; !films.compare_exchange_strong(none, opened); none = 0) {
        if (steady_now() >= patience) {
            // Withdraws the announcement, or later attempts would be refused.
            opening_over = 0;
            return fail("The game capture is still finishing. Try opening the controls again.");
        }
        std::this_thread::sleep_for(10ms);
    }
    return std::shared_ptr<void>(this, [](PlayerBarrier* barrier) { barrier->films = 0, barrier->opening_over = 0; });
}

}
