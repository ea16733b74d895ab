#include "downloads/job_status.h"
#include "downloads/updates.h"
#include "preferences/document.h"
#include "preferences/download_window.h"
#include <algorithm>

namespace downloads {
namespace {

// The job's new status with its reason, and what the one who carries it out is told.
struct Stop { Status status; std::string_view reason; const char* refusal; };

std::optional<Stop> reason_to_wait(const Core& core, const Job& job, const Progress& now) {
    const preferences::Settings& settings = core.preferences->document().settings;
    const bool is_played = downloads_pause_for_play(core);
    const bool is_busy = now.is_played || is_in_use(core, job.game_id);
    if (is_busy || (job.origin != Origin::manual && (is_played || settings.offline)))
        return Stop{Status::scheduled,
                    settings.offline ? "Waiting for online mode." : "Waiting for play or setup to finish.",
                    "Scheduled."};
    if (is_played) return Stop{Status::paused, paused_for_play, "Paused."};
    if (settings.offline) return Stop{Status::paused, "Paused in offline mode.", "Paused."};
    if (now.status == Status::downloading && !preferences::is_download_window_open(settings)) {
        constexpr std::string_view reason =
            "Waiting for your local download window. Keep the app open to continue automatically.";
        static_assert(reason.starts_with(waits_for_hours));
        return Stop{Status::scheduled, reason, "Scheduled."};
    }
    return std::nullopt;
}

}

Result<> apply_job_status(Core& core, std::string_view id, const Progress& now) {
    const Job* job = core.downloads->find(id);
    if (!job) return fail("Download removed.");
    if (job->status == Status::cancelled) return fail("Cancelled.");
    const auto held = job_hold_reason(core, *job);
    if (job->status == Status::paused && !held) return fail("Paused.");
    const auto stop = held ? Stop{Status::paused, *held, "Paused by the game's update policy."}
                           : reason_to_wait(core, *job, now);
    core.downloads->stored.touch([&](Document& queue) {
        Job& job = *std::ranges::find(queue.jobs, id, &Job::id);
        job.status = stop ? stop->status : now.status;
        job.error = stop ? stop->reason : "";
        job.speed = stop ? 0 : now.speed;
        if (!stop) job.downloaded = now.downloaded, job.progress = now.percent;
    });
    if (!stop) return {};
    TRY(core.downloads->stored.save());
    return fail(stop->refusal);
}

}
