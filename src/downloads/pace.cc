/*
 * Counts received bytes, holds the download to the limit and reports at intervals. Each report
 * takes the library lock, saves the queue when that is due and reads the limit again, so a changed
 * setting counts even during a wait.
 */
#include "downloads/pace.h"
#include "downloads/queue.h"
#include "preferences/document.h"
#include <thread>

namespace downloads {

Result<> Pace::received(std::uint64_t count) {
    present += count;
    fetched += count;
    throttle.passed(count);
    if (steady_now() - told >= between_reports) TRY(tell(average_speed()));
    for (net::Seconds delay; (delay = throttle.delay()).count() > 0;) {
        TRY(tell(throttle.limit() * 1024ull));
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
    throttle.limit_to(core->preferences->document().settings.download_limit_kib);
    told = steady_now();
    return {};
}

std::uint64_t Pace::average_speed() const {
    const std::chrono::duration<double> elapsed = steady_now() - begin;
    // At least 0.1 s is assumed, so the first bytes show no huge speed: 100 KB after 0.01 s give 1
    // MB/s, not 10.
    return std::uint64_t(double(fetched) / std::max(elapsed.count(), 0.1));
}

}
