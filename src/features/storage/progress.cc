/*
 * Builds the callback that long work calls with each further amount done: it refuses once a stop
 * was requested, and otherwise adds up and now and then tells the pages.
 */
#include "storage/progress.h"
#include "base/clock.h"

namespace storage {
namespace {

struct Told {
    std::string game_id;
    std::uint64_t done = 0, total = 0;                        // bytes
    static const json::Record table;
};
constinit const json::Record Told::table = {"StorageProgress", json::strict, {
    json::required("gameId", &Told::game_id),
    json::required("done", &Told::done),
    json::required("total", &Told::total)}};

struct Count {
    std::atomic<std::uint64_t> done = 0;
    Pulse pulse;
};

}

bool Pulse::is_due() {
    const auto now = std::chrono::duration_cast<std::chrono::milliseconds>(steady_now().time_since_epoch()).count();
    std::int64_t due = next;
    // Of several threads one wins: with `next` at 1000 and two asking at 1005, the first sets it
    // to 1205 and the other's exchange fails.
    return now >= due && next.compare_exchange_strong(due, now + 200);
}

files::GoOn reported(shell::Shell& shell, const BusyGame& operation, std::uint64_t total, std::string_view interrupted,
                     std::string_view event) {
    // Copies of the callback share one count. The shell, the operation and the texts behind both
    // views must outlive them.
    return [&shell, &operation, total, interrupted, event, state = std::make_shared<Count>()](
               std::uint64_t more) -> Result<> {
        if (operation.stop.stop_requested()) return fail(std::string(interrupted));
        const std::uint64_t done = state->done += more;
        if (state->pulse.is_due()) shell.emit(event, json::compact(Told{operation.game, done, total}));
        return {};
    };
}

}
