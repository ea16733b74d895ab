/*
 * Checks games, preparation, storage and downloads in turn and answers with the first hindrance,
 * so a later one shows only once the earlier ones are gone.
 */
#include "self_update/blockers.h"
#include "downloads/queue.h"
#include "launch/state.h"
#include "storage/game_work.h"
#include <algorithm>

namespace self_update {

const char* core_restart_blocker(const Core& core) {
    if (!core.launch->games.empty()) return "Close tracked games before restarting to update.";
    const auto is_preparing = [](const storage::WorkStatus& work) {
        // Preparation in another state does not count, nor does other work that is running.
        return work.kind == storage::WorkKind::preparation && work.state == storage::WorkState::running;
    };
    if (std::ranges::any_of(storage::list_game_work(core), is_preparing))
        return "Finish or cancel original-data preparation before restarting.";
    // Operations marked as brief do not hold up a restart.
    const auto takes_time = [](const auto& operation) { return !operation.second.is_brief; };
    if (std::ranges::any_of(core.storage->operations, takes_time)) return "Finish the library storage operation before restarting.";
    if (std::ranges::any_of(core.downloads->jobs(), downloads::goes_on, &downloads::Job::status))
        return "Pause or finish game downloads and installs before restarting.";
    return nullptr;
}

}
