/*
 * Runs the added steps in turn on one worker thread, woken by a bell or by time.
 */
#include "overlay/upkeep.h"

namespace overlay {

// The callback owns a share of the bell, so it may ring after this object has ended.
Upkeep::Upkeep(platform::Desktop& desktop) { desktop.when_front_changes([bell = bell] { bell->ring(); }); }

void Upkeep::add(std::function<void()> step) {
    if (auto all = steps.lock()) (*all)->push_back(std::move(step));
}

void Upkeep::switch_on(bool on) {
    is_on = on;
    if (on && !worker.running())
        worker.keep("tolvu-overlay", [this](std::stop_token stop) { work(stop); }, std::chrono::seconds(1));
    // Cuts short the hour's rest after switching on, and brings the last round after switching
    // off.
    bell->ring();
}

void Upkeep::stop() { worker.stop(); }

void Upkeep::work(std::stop_token stop) {
    constexpr std::chrono::milliseconds round(350), rest = std::chrono::hours(1);
    for (bool was_on = true; bell->wait(stop, was_on ? round : rest);) {
        const bool is_wanted = is_on;
        // Off for the second time in a row: the closing round has already run.
        if (!is_wanted && !was_on) continue;
        was_on = is_wanted;
        (void)steps.read([](auto& all) { for (auto& step : all) step(); });
    }
}

}
