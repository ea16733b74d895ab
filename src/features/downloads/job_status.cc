/*
 * Answers the steps of a running job whether they may go on, and writes the answer into the queue.
 * apply_job_status first turns away jobs that were removed, cancelled or paused, then asks
 * reason_to_stop whether play, a hold, offline mode or the hours stand in the way. Without a
 * reason it records the progress; with one it marks the job, saves the queue and refuses.
 */
#include "downloads/job_status.h"
#include "downloads/waits.h"
#include "preferences/document.h"
#include <algorithm>

namespace downloads {
namespace {

// The job's new status with its reason, and what the one who carries it out is told.
struct Stop { Wait wait; Status status; std::string_view reason; const char* refusal; };

// A hold comes before anything else, and a game being played before other reasons to wait.
std::optional<Stop> reason_to_stop(const Core& core, const Job& job, const Progress& now) {
    if (const auto held = why_held(core, job))
        return Stop{*held, Status::paused, sentence_of(*held), "Paused by the game's update policy."};
    const auto wait = now.is_played ? Wait::play : why_waits(core, job);
    if (!wait) return std::nullopt;
    if (wait == Wait::hours) {
        if (now.status != Status::downloading) return std::nullopt;              // what has come is installed
        return Stop{Wait::hours, Status::scheduled, sentence_of(Wait::hours), "Scheduled."};
    }
    // Decides between scheduled, which waits for the obstacle to pass, and paused. A job with
    // manual origin, whose game is neither played nor in use, is paused.
    const bool goes_on_by_itself = job.origin != Origin::manual || now.is_played || is_in_use(core, job.game_id);
    if (!goes_on_by_itself) return Stop{*wait, Status::paused, sentence_of(*wait), "Paused."};
    if (core.preferences->is_offline())
        return Stop{Wait::offline, Status::scheduled, "Waiting for online mode.", "Scheduled."};
    return Stop{Wait::play, Status::scheduled, "Waiting for play or setup to finish.", "Scheduled."};
}

}

Result<> apply_job_status(Core& core, std::string_view id, const Progress& now) {
    const Job* job = core.downloads->find(id);
    if (!job) return fail("Download removed.");
    if (job->status == Status::cancelled) return fail("Cancelled.");
    // A paused job that is held passes on to reason_to_stop, so that its refusal names the update
    // policy.
    if (job->status == Status::paused && !why_held(core, *job)) return fail("Paused.");
    const auto stop = reason_to_stop(core, *job, now);
    core.downloads->stored.touch([&](Document& queue) {
        Job& job = *std::ranges::find(queue.jobs, id, &Job::id);
        if (stop) return set_status(job, stop->status, stop->reason, stop->wait);
        set_status(job, now.status);
        job.speed = now.speed;
        job.downloaded = now.downloaded;
        job.progress = now.percent;
    });
    if (!stop) return {};
    // Only a stop is saved at once; plain progress stays in memory until someone else saves, as
    // Pace does at intervals.
    TRY(core.downloads->stored.save());
    return fail(stop->refusal);
}

}
