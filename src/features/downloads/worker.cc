/*
 * Takes jobs from the queue one after another, downloads and activates them, and writes failures
 * back into the queue. The loop chooses a job under the store's lock, releases it, and works on a
 * copy, so the queue can change during a transfer. Afterwards the job is looked up again by its id
 * to record the outcome. Between rounds the loop sleeps on the queue's bell.
 */
#include "downloads/worker.h"
#include "base/about.h"
#include "base/clock.h"
#include "base/text.h"
#include "catalogue/recipes.h"
#include "downloads/activation.h"
#include "downloads/checks.h"
#include "downloads/install_request.h"
#include "downloads/openttd_delta.h"
#include "downloads/updates.h"
#include "downloads/waits.h"
#include "library/document.h"
#include "storage/busy.h"
#include <algorithm>
#include <fmt/format.h>

namespace downloads {
namespace {

constexpr std::chrono::milliseconds tick{400}, idle_tick{5'000};        // whoever has something to do rings
constexpr std::array waits = {2'000, 5'000, 15'000};          // ms, before the first, second and third retry

// Automatic updates of the games that the player put first go before all others.
const Job* pick(const Core& core) {
    const auto& jobs = core.downloads->jobs();
    // A job qualifies only if the files of its game are free or held by a download; any other
    // holder makes it wait.
    const auto can_run = [&](const Job& job) {
        if (!is_waiting(job.status) || wait_left(job) > 0 || why_waits(core, job)) return false;
        const auto busy = storage::who_has_files(core, job.game_id);
        return !busy || busy == storage::Busy::download;
    };
    // Two passes: with a manual job first and an automatic one of a priority game second, the
    // second is taken if it can run. Otherwise the plain order of the queue decides. A manual job
    // gets no precedence from its game's priority mode.
    auto found = std::ranges::find_if(jobs, [&](const Job& job) {
        const auto* entry = core.library->find(job.game_id);
        return job.origin != Origin::manual && entry && entry->updates.mode == library::UpdateMode::priority &&
               can_run(job);
    });
    if (found == jobs.end()) found = std::ranges::find_if(jobs, can_run);
    return found == jobs.end() ? nullptr : &*found;
}

void wait_for_window(State& queue) {
    // Once switched to `scheduled`, the jobs no longer match here, so a closed window does not
    // cause a save at every tick.
    if (std::ranges::find(queue.jobs(), Status::queued, &Job::status) == queue.jobs().end()) return;
    queue.stored.touch([](Document& now) {
        for (Job& job : now.jobs)
            if (job.status == Status::queued)
                set_status(job, Status::scheduled, "Waiting for your local download window. Keep Tolvu open.",
                           Wait::hours);
    });
    (void)queue.stored.save();
}

// The next job to run, marked as such; or nothing.
std::optional<Job> take_job(Core& core) {
    reconcile_policy_pauses(core);
    if (const auto wait = why_nothing_comes(core)) {
        if (wait == Wait::hours) wait_for_window(*core.downloads);
        return std::nullopt;
    }
    const Job* next = pick(core);
    if (!next) return std::nullopt;
    // The id is copied before the document is changed, and the job is found again in it, as `next`
    // only points into the queue's list. `next_at` is cleared but `attempts` stays, so the retries
    // of earlier runs still count.
    return core.downloads->stored.touch([&, id = next->id](Document& now) {
        Job& job = *std::ranges::find(now.jobs, id, &Job::id);
        set_status(job, Status::downloading);
        job.retry.next_at = 0;
        return job;
    });
}

Result<> process_download_job(JobRun& run) {
    const Job& job = run.job;
    TRY(validate_managed_job(job));
    TRY(check_distribution(job.game_id, job.release.tag, job.asset));
    const auto* recipe = catalogue::installer_recipe(job.game_id);
    if (!recipe) return fail("No installation adapter.");
    TRY(catalogue::check_cpu_requirement(*recipe));
    {
        // The block ends the lock before the transfer, which would otherwise hold up everyone who
        // needs the store.
        auto core = TRY(run.store.lock());
        TRY(game_install_folder(*core, job.game_id));         // rather now than after the download
    }
    std::vector<VerifiedFile> packages;
    for (const DownloadPart& part : job_download_parts(job)) {
        // An empty answer means that nothing could be built from a kept package, and the part is
        // fetched; an error ends the job.
        auto built = TRY(build_from_kept_package(openttd_delta_plan(), run, part));
        packages.push_back(built ? std::move(*built) : TRY(fetch_part(run, part)));
    }
    return activate_download(run, std::move(packages));
}

// Whatever goes wrong is this job's failure, and the others go on.
Result<> guarded(JobRun& run) {
    try {
        return process_download_job(run);
    } catch (const std::exception& broken) {
        // The exception's own words go to stderr alone. The job gets a general sentence and then
        // follows the same retry rules as other failures.
        fmt::print(stderr, "The download of {} ended early: {}\n", run.job.game_id, broken.what());
        return fail("Download interrupted. Retry to resume.");
    }
}

// A job keeps nothing but the sentence, so the file that it means stands there too.
std::string with_file(Error failure) {
    if (failure.code != file_code) return std::move(failure.text);
    return fmt::format("{} ({})", failure.text, printable(failure.about, 300));
}

}

// Only a failure with a `retry_after` within the limit is tried again. With 3 s each time and
// `attempts` at 0, the waits are max(3000, 2000) = 3000, then 5000, then 15000 ms; the fourth
// failure is final.
void record_transfer_failure(Job& job, std::string sentence, std::optional<net::Seconds> retry_after) {
    auto wait = [&](double ms) { job.retry.next_at = std::max(job.retry.next_at, now_unix_ms() + std::uint64_t(ms)); };
    if (retry_after && *retry_after <= longest_server_wait) {
        wait(retry_after->count() * 1000);
        if (job.retry.attempts < waits.size()) {
            wait(waits[job.retry.attempts++]);
            return set_status(job, Status::scheduled, sentence_of(Wait::retry), Wait::retry);
        }
    }
    set_status(job, Status::failed, sentence);
}

void Downloader::work(std::stop_token stop) {
    Bell* bell = nullptr;
    // The bell is waited on without the lock, so the queue must outlive this loop. If the store
    // cannot be locked, the loop never starts.
    if (auto core = store.lock()) bell = &(*core)->downloads->bell;
    for (auto pause = tick; bell && bell->wait(stop, pause);) {
        while (!stop.stop_requested()) {
            auto core = store.lock();
            if (!core) return;                                // nothing works any more until the next start
            auto job = take_job(**core);
            // Retry times and download hours pass without a ring, so while some job goes on the
            // loop looks again after 400 ms, otherwise after 5 s.
            const bool is_idle = std::ranges::none_of((*core)->downloads->jobs(), goes_on, &Job::status);
            pause = is_idle ? idle_tick : tick;
            core->release();
            if (!job) break;
            carry_out(std::move(*job), stop);
        }
    }
}

void Downloader::carry_out(Job job, std::stop_token stop) {
    // The job has a stop source of its own: through `running` it can be stopped alone, while a
    // stop of the whole loop is passed on to it.
    std::stop_source running;
    const std::stop_callback ending(stop, [&] { running.request_stop(); });
    if (auto core = store.lock()) (*core)->downloads->running = running;
    JobRun run{store, client, std::move(job), running.get_token()};
    auto outcome = guarded(run);
    auto core = store.lock();
    // When the loop itself is stopping, no failure is recorded, as the job was merely broken off.
    if (outcome || !core || stop.stop_requested()) return;
    (*core)->downloads->stored.touch([&](Document& now) {
        // The job may have been removed from the queue during the transfer.
        auto found = std::ranges::find(now.jobs, run.job.id, &Job::id);
        if (found == now.jobs.end()) return;
        found->speed = 0;
        // Where the player or a rule stopped the job, the job tells why.
        if (is_running(found->status))
            record_transfer_failure(*found, with_file(std::move(outcome.error())), run.retry_after);
    });
    (void)(*core)->downloads->stored.save();
}

}
