/*
 * Decides whether downloads may go on and, where they may not, gives the first reason that
 * applies. For a single job, the reasons of its own game are asked before those that hold for the
 * whole queue. Nothing is kept between calls: each answer is worked out anew from the core.
 */
#include "downloads/waits.h"
#include "downloads/update_policy.h"
#include "launch/state.h"
#include "library/document.h"
#include "preferences/document.h"
#include "preferences/download_window.h"
#include "storage/busy.h"
#include <algorithm>

namespace downloads {

// Each game that is played has its own rule, or follows the player's settings.
static bool is_held_up_by_play(const Core& core) {
    using library::DuringPlay;
    const bool by_default = core.preferences->document().settings.pause_downloads_while_playing;
    // One played game that wants the pause is enough to hold up everything, even if another one
    // allows downloads. A game that the library does not know counts as `inherit`.
    return std::ranges::any_of(core.launch->games, [&](auto& game) {
        const auto* entry = core.library->find(game.first);
        const DuringPlay wish = entry ? entry->updates.during_play : DuringPlay::inherit;
        return wish == DuringPlay::pause || (wish == DuringPlay::inherit && by_default);
    });
}

// `hours` comes last, so it is answered only when neither play nor offline mode stands in the way;
// the worker reschedules queued jobs on that answer alone.
std::optional<Wait> why_nothing_comes(const Core& core) {
    if (is_held_up_by_play(core)) return Wait::play;
    if (core.preferences->is_offline()) return Wait::offline;
    if (!preferences::is_download_window_open(core.preferences->document().settings)) return Wait::hours;
    return std::nullopt;
}

std::optional<Wait> why_held(const Core& core, const Job& job) {
    return why_held(core.library->find(job.game_id), job);
}

HeldJobs held_job_ids(const Core& core) {
    HeldJobs held;
    for (const Job& job : core.downloads->jobs()) if (why_held(core, job)) held.insert(job.id);
    return held;
}

std::optional<Wait> why_waits(const Core& core, const Job& job) {
    if (const auto held = why_held(core, job)) return held;
    if (is_in_use(core, job.game_id)) return Wait::play;
    return why_nothing_comes(core);
}

bool is_in_use(const Core& core, std::string_view game) {
    using storage::Busy;
    const auto busy = storage::who_is_busy(core, game);
    return busy == Busy::play || busy == Busy::original_data;
}

}
