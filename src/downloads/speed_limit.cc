/*
 * Lets callers share the one throttle of the core: each books its bytes as a turn and waits until
 * that turn is due. The library lock is taken anew for each look at the limit and not held while
 * sleeping.
 */
#include "downloads/speed_limit.h"
#include "downloads/queue.h"
#include "preferences/document.h"
#include <thread>

namespace downloads {

Throttle& speed_limit(const Core& core) {
    Throttle& shared = core.downloads->throttle;
    shared.limit_to(core.preferences->document().settings.download_limit_kib);
    return shared;
}

Result<> keep_to_speed_limit(Store& store, std::uint64_t count, const files::GoOn& go_on) {
    static constexpr Throttle::Time longest_nap(0.1);         // so soon a changed setting counts
    const auto limit = [&]() -> Result<Throttle*> { return &speed_limit(*TRY(store.lock())); };
    const auto turn = TRY(limit())->passed(count);
    for (Throttle::Time delay; (delay = TRY(limit())->delay(turn)).count() > 0;) {
        // Zero adds no progress; the call only lets the caller end the wait.
        TRY(go_on(0));
        std::this_thread::sleep_for(std::min(delay, longest_nap));
    }
    return {};
}

}
