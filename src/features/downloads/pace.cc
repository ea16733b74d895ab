/*
 * Counts the bytes of one transfer, reports them to the queue at intervals, and sleeps as long as
 * the shared speed limit asks.
 */
#include "downloads/pace.h"
#include "downloads/queue.h"
#include "downloads/speed_limit.h"
#include <thread>

namespace downloads {

Result<> Pace::received(std::uint64_t count) {
    present += count;
    fetched += count;
    // True at the first call, since told starts one interval in the past. This is what sets limit
    // before the next line uses it.
    if (steady_now() - told >= between_reports) TRY(tell(average_speed()));
    const auto turn = limit->passed(count);
    for (net::Seconds delay; (delay = limit->delay(turn)).count() > 0;) {
        TRY(tell(std::min(average_speed(), limit->limit() * std::uint64_t(1024))));         // others may have a share
        // Sleeps in slices of at most 100 ms, so that a stop is noticed during a long delay too.
        std::this_thread::sleep_for(std::min<net::Seconds>(delay, between_reports));
    }
    return {};
}

Result<> Pace::tell(std::uint64_t speed) {
    auto core = TRY(run.store.lock());
    TRY(run.tell(*core, {Status::downloading, run.done + present, speed}));
    if (steady_now() - saved >= between_saves) {
        TRY(core->downloads->stored.save());
        saved = steady_now();
    }
    limit = &speed_limit(*core);
    told = steady_now();
    return {};
}

std::uint64_t Pace::average_speed() const {
    const std::chrono::duration<double> elapsed = steady_now() - begin;
    // The floor of 0.1 seconds keeps the first blocks from showing an enormous speed.
    return std::uint64_t(double(fetched) / std::max(elapsed.count(), 0.1));
}

}
