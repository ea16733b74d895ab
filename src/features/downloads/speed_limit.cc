/*
 * Lets downloads share one throttle, which lies in the core and takes its limit from the
 * preferences whenever it is fetched. Both waiting loops nap for at most 100 ms and then ask for
 * the limit again, so a changed setting or a refusal counts in the middle of a wait.
 */
#include "downloads/speed_limit.h"
#include "base/workers.h"
#include "downloads/queue.h"
#include "preferences/document.h"
#include <thread>

namespace downloads {

static constexpr std::chrono::milliseconds longest_nap(100);  // so soon a changed setting counts

Throttle& speed_limit(const Core& core) {
    Throttle& shared = core.downloads->throttle;
    shared.limit_to(core.preferences->document().settings.download_limit_kib);
    return shared;
}

Result<Throttle*> wait_for_turn(std::uint64_t turn, const std::function<Result<Throttle*>()>& allowance,
                                std::stop_token stop, const char* when_stopped) {
    // Nobody rings this bell. It serves as a sleep that a stop request can end.
    for (Bell nobody;;) {
        Throttle* limit = TRY(allowance());
        // Rounded up, because a rest of 0.4 ms would otherwise become 0 and count as the turn
        // having come.
        const auto delay = std::chrono::ceil<std::chrono::milliseconds>(limit->delay(turn));
        if (delay.count() <= 0) return limit;
        if (!nobody.wait(stop, std::min(delay, longest_nap))) return fail(when_stopped);
    }
}

Result<> keep_to_speed_limit(Store& store, std::uint64_t count, const files::GoOn& go_on) {
    // The store is locked only while the setting is read, not during the naps.
    const auto limit = [&]() -> Result<Throttle*> { return &speed_limit(*TRY(store.lock())); };
    Throttle& shared = *TRY(limit());
    const auto turn = shared.passed(count);
    for (Throttle::Time delay; (delay = shared.delay(turn)).count() > 0;) {
        TRY(go_on(0));
        std::this_thread::sleep_for(std::min<Throttle::Time>(delay, longest_nap));
        TRY(limit());                                         // the player may have changed it
    }
    return {};
}

}
