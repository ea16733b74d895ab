/*
 * Keeps the list of downloads and carries out what the player, the policies and remote requests
 * want of it. Loading brings each stored job into a state it can go on from; enqueueing,
 * reordering, pausing, resuming and clearing then edit the document through `stored.change`. Once
 * an edit has gone through, the worker hears of it: the bell rings when jobs were queued, and a
 * stop is requested when running work has to end. Finished jobs leave the list with their cached
 * files, and those that came from the website leave a short outcome behind, so that it can still
 * be answered.
 */
#include "downloads/queue.h"
#include "base/clock.h"
#include "base/text.h"
#include "catalogue/games.h"
#include "catalogue/recipes.h"
#include "core/core.h"
#include "downloads/cache.h"
#include "downloads/checks.h"
#include "store/state_files.h"
#include <algorithm>
#include <fmt/format.h>
#include <limits>

namespace downloads {
namespace {

// A stored list may be longer than the one enqueueing allows. A file with 80 jobs still loads; the
// next new download must bring it down to 60 or is refused.
constexpr std::size_t most_stored_jobs = 100, most_jobs = 60, most_remote_requests = 2048;
constexpr std::uint64_t day = 86'400'000;
constexpr std::string_view remote_prefix = "download-remote-";

Result<> validate(const Document& document) {
    if (document.version != 1 || document.jobs.size() > most_stored_jobs ||
        document.remote_receipts.size() > most_remote_requests ||
        document.remote_outcomes.size() > most_remote_requests)
        return fail("Unsupported download queue.");
    return {};
}

// 0 for times that are still to come.
std::uint64_t age(std::uint64_t time) {
    // The times are unsigned. After the clock was set back, a time of 1000 at 900 would otherwise
    // wrap to an enormous age and look long expired.
    const std::uint64_t now = now_unix_ms();
    return now - std::min(time, now);
}

std::uint64_t total_size(const catalogue::ReleaseAsset& asset) {
    std::uint64_t total;
    // A sum that does not fit becomes the largest number, as a wrapped one would pass for a small
    // download.
    if (__builtin_add_overflow(asset.size, asset.dependency ? asset.dependency->bytes : 0, &total))
        return std::numeric_limits<std::uint64_t>::max();
    return total;
}

void add_missing_dependency(Job& job) {
    // Assigns within the condition: a job that has its dependency, or needs none, is left alone.
    // The asset exists twice, in the job and in its release, and both must agree. A finished job
    // keeps the total it ended with.
    if (job.asset.dependency || !(job.asset.dependency = missing_dependency(job.game_id, job.release.tag))) return;
    for (auto& asset : job.release.assets) if (asset.id == job.asset.id) asset.dependency = job.asset.dependency;
    if (!is_finished(job.status)) job.total = total_size(job.asset);
}

std::string remote_job_id(const Uuid& request) { return std::string(remote_prefix) + request.text(); }
// Two days, for remote jobs and their outcomes. Receipts of remote requests go after one.
bool is_recent(std::uint64_t time) { return age(time) < 2 * day; }
bool is_recent_remote_job(const Job& job) { return job.id.starts_with(remote_prefix) && is_recent(job.created_at); }

// When the program ends: what the player asked for waits for him after the next start, the rest goes on by itself.
void leave_off(Job& job) {
    // Runs at closing and again on loading, so a program that was cut off comes back in the same
    // state as one that closed properly.
    job.speed = 0;
    if (!goes_on(job.status)) return;
    if (job.origin == Origin::manual) set_status(job, Status::paused, "Paused when the app closed. Resume when ready.");
    else set_status(job, Status::queued);
}

// Earlier versions stored the sentence alone.
std::optional<Wait> wait_of(const Job& job) {
    // A paused job whose sentence is one of these gets the matching reason; otherwise the stored
    // one stands.
    for (Wait wait : {Wait::play, Wait::offline, Wait::hold, Wait::older, Wait::policy})
        if (job.status == Status::paused && job.error == sentence_of(wait)) return wait;
    return job.wait;
}

// A job as it goes on after a restart. It may have ended without a word.
Result<> resume_after_start(Job& job) {
    job.speed = 0;
    // This error ends the loading of the whole queue, whereas a job that fails the checks further
    // down is merely marked and the others go on.
    if (!is_name(job.id, 1, 100) || job.release.game_id != job.game_id)
        return fail("Invalid managed download metadata.");
    add_missing_dependency(job);
    // Must come before the `set_status` calls below, which replace the sentence it is read from.
    job.wait = wait_of(job);
    if (is_finished(job.status)) return {};
    if (auto valid = validate_managed_job(job); !valid)
        set_status(job, Status::failed, valid.error().text);  // the catalogue has moved on
    else if (auto released = check_distribution(job.game_id, job.release.tag, job.asset); !released)
        set_status(job, Status::cancelled, released.error().text);
    else leave_off(job);
    return {};
}

// Failed, and nobody asks any more how it ended: the website does for a while, of its own requests.
bool may_be_dropped(const Job& job) { return job.status == Status::failed && !is_recent_remote_job(job); }

// What failed is over once the game has a later download: trying both again would only bring an older version back.
void cancel_overtaken_jobs(std::vector<Job>& jobs) {
    // Looks only at jobs further down the list. A failure created at 5 is cancelled by a job of
    // the same game created at 9 behind it; a failure created at 9 is not cancelled by one from 5
    // that now stands behind it.
    for (auto job = jobs.begin(); job != jobs.end(); ++job) {
        const auto overtakes = [&](const Job& other) {        // the player may have put a newer one first
            return other.game_id == job->game_id && other.created_at >= job->created_at;
        };
        if (may_be_dropped(*job) && std::any_of(job + 1, jobs.end(), overtakes)) job->status = Status::cancelled;
    }
}

// False when there is none. It is remembered, or an update policy would bring it back at once, to fail again.
bool cancel_oldest_failure(std::vector<Job>& jobs, RefusedOffers& refused) {
    // Each success turns one failed job into a cancelled one, so a caller that repeats this comes
    // to an end even when files cannot be removed.
    Job* oldest = nullptr;
    for (Job& job : jobs)
        if (may_be_dropped(job) && (!oldest || job.created_at < oldest->created_at)) oldest = &job;
    if (!oldest) return false;
    // Noted under the same key that `offer_of` gives for the release and asset.
    refused.note(oldest->game_id, offer_of(oldest->release, oldest->asset.id), oldest->error);
    oldest->status = Status::cancelled;
    return true;
}

// Lets go of finished jobs and of what is too old to matter. False when some of their files could not be removed: those
// jobs stay.
bool prune_finished_jobs(Document& document, const Path& data_folder) {
    // Comes first, so that the jobs it cancels can leave in the same pass.
    cancel_overtaken_jobs(document.jobs);
    auto& outcomes = document.remote_outcomes;
    std::erase_if(outcomes, [](auto& outcome) { return !is_recent(outcome.second.created_at); });
    bool all_removed = true;
    std::erase_if(document.jobs, [&](const Job& job) {
        if (!is_finished(job.status)) return false;
        // The assignment is meant: it records the failure and, being false, keeps the job in the
        // list, so that a later pass tries its files again.
        if (!remove_job_cache_files(data_folder, job)) return all_removed = false;
        auto request =
            job.id.starts_with(remote_prefix) ? Uuid::parse_any(job.id.substr(remote_prefix.size())) : std::nullopt;
        // The outcome keeps the time of the job, not of its removal, so the two days count from
        // the request. A job id without a readable UUID leaves none.
        if (request && is_recent(job.created_at))
            outcomes[*request] = {job.created_at, job.status == Status::complete};
        return true;
    });
    // `validate` refuses a document with more outcomes than this, so the oldest make room.
    while (outcomes.size() > most_remote_requests)
        outcomes.erase(std::ranges::min_element(outcomes, {}, [](auto& outcome) { return outcome.second.created_at; }));
    return all_removed;
}

auto find_job(Document& document, std::string_view id) { return std::ranges::find(document.jobs, id, &Job::id); }

bool fetch_the_same(const Job& one, const Job& other) {
    // The same number of parts in the same order, each with the same id and digest and sizes that
    // agree.
    return std::ranges::equal(job_download_parts(one), job_download_parts(other), [](auto& a, auto& b) {
        return a.id == b.id && a.sha256 == b.sha256 && catalogue::agree(a.size, b.size);
    });
}

// What had come of the very same files lies under the id of the download that failed, so the new one takes that over.
// The website knows its own requests by their ids.
std::string new_job_id(const State& state, const Job& job, const std::optional<Uuid>& remote_request) {
    // Made from the request alone, so the job can be found again from the request without a table
    // of ids.
    if (remote_request) return remote_job_id(*remote_request);
    const auto failed = std::ranges::find_if(state.jobs(), [&](const Job& other) {
        // A failed remote job does not pass on its id, which would tie the new download to a
        // request it did not come from.
        return other.game_id == job.game_id && other.status == Status::failed && !job.adoption_source &&
               !other.id.starts_with(remote_prefix) && fetch_the_same(other, job);
    });
    return failed == state.jobs().end() ? "download-" + Uuid::random().text() : failed->id;
}

}

std::string offer_of(const catalogue::ReleaseInfo& release, std::uint64_t asset_id) {
    // The space keeps pairs apart: release 1 with asset 23 is "1 23", release 12 with asset 3 is
    // "12 3".
    return fmt::format("{} {}", release.release_id, asset_id);
}

std::uint64_t wait_left(const Job& job) {
    // The leading :: reaches the global function; without it the name would mean this one.
    return ::wait_left(job.retry.next_at, longest_server_wait);
}

void set_status(Job& job, Status status, std::string_view reason, std::optional<Wait> wait) {
    // Sentence, wait and speed are replaced along with the status, so none of them outlives the
    // state it belonged to. The retry data stays.
    job.status = status;
    job.error = reason;
    job.wait = wait;
    job.speed = 0;
}

void queue_again(Job& job) {
    // The attempts start over, but `retry.next_at` is kept: a wait that was still running goes on
    // counting in `wait_left`.
    set_status(job, Status::queued);
    job.retry.attempts = 0;
}

// The result points into the list and is good until the list changes. Null when there is no such
// job.
const Job* State::find(std::string_view id) const {
    auto found = std::ranges::find(jobs(), id, &Job::id);
    return found == jobs().end() ? nullptr : &*found;
}

Result<Owned<State>> load_download_queue(const Path& data_folder) {
    const auto& [name, limit] = store::downloads_file;
    // An unreadable queue is an error for the caller. The remote offer further down is less
    // precious: if it cannot be read, there simply is none.
    auto document = TRY(store::load_state_file<Document>(data_folder / name, limit));
    TRY(validate(document));
    for (Job& job : document.jobs) TRY(resume_after_start(job));
    const auto& [offer_name, offer_limit] = store::remote_install_file;
    using Offer = std::optional<RemoteOffer>;
    auto offer = store::load_state_file<Offer>(data_folder / offer_name, offer_limit).value_or(std::nullopt);
    return Owned<State>::make(
        data_folder, store::Document<Document>(data_folder / name, limit, validate, std::move(document)),
        store::Document<Offer>(data_folder / offer_name, offer_limit, [](const Offer&) { return Result<>(); },
                               std::move(offer)));
}

bool has_active_download(const State& state, std::string_view game) {
    return std::ranges::any_of(state.jobs(),
                               [&](const Job& job) { return job.game_id == game && is_active(job.status); });
}

std::optional<storage::Download> download_of(const Core& core, std::string_view game) {
    for (const Job& job : core.downloads->jobs())
        if (job.game_id == game && is_active(job.status))
            return storage::Download{job.status == Status::extracting || job.status == Status::activating,
                                     job.adoption_source};
    return std::nullopt;
}

void follow_moved_folders(Core& core, const files::RelocatedRoots& moved) {
    (void)core.downloads->stored.change([&](Document& queue) {
        for (Job& job : queue.jobs)
            if (auto& source = job.adoption_source) source = files::rebase_relocated_path(moved, *source);
    });
}

Result<std::string> enqueue_download(State& state, Order order) {
    // A copy, because the order's release is moved into the job further down while the id is still
    // needed.
    const std::string game_id = order.release.game_id;
    if (const auto* recipe = catalogue::installer_recipe(game_id)) TRY(catalogue::check_cpu_requirement(*recipe));
    if (has_active_download(state, game_id)) return fail("This game already has a queued download.");
    const auto asset =
        std::ranges::find_if(order.release.assets, [&](auto& one) { return one.id == order.asset_id && one.managed; });
    if (asset == order.release.assets.end()) return fail("Choose a supported Windows package with a SHA-256 digest.");
    const catalogue::Game* game = TRY(catalogue::catalogue_game(game_id));
    TRY(check_distribution(game_id, order.release.tag, *asset));

    Job job{.game_id = game_id,
            .title = game->title,
            .asset = *asset,
            .total = total_size(*asset),
            .created_at = now_unix_ms(),
            .origin = order.origin,
            .adoption_source = std::move(order.adoption_source)};
    // `asset` points into this release, so it is moved after the asset has been copied into the
    // job.
    job.release = std::move(order.release);
    // Needs the release and asset in place, since the parts to fetch decide whether a failed job's
    // id is taken over. The copy in `id` outlives the job, which is moved into the list.
    std::string id = job.id = new_job_id(state, job, order.remote_request);
    TRY(validate_managed_job(job));

    TRY(state.stored.change([&](Document& next) -> Result<> {
        // Expired receipts go before the count is checked, so the limit applies to the requests of
        // the last day.
        std::erase_if(next.remote_receipts, [](auto& receipt) { return age(receipt.second) >= day; });
        if (order.remote_request) {
            if (next.remote_receipts.size() >= most_remote_requests)
                return fail("Too many remote installs were received today.");
            // Stored in the same change as the job, so `knows_remote_request` recognises the
            // request when it comes again.
            next.remote_receipts[*order.remote_request] = job.created_at;
        }
        // Must come before pruning. The failed job whose id was taken over would count as
        // overtaken there, and its files, which the new job continues from, would be removed.
        // Erased here, it leaves them in place.
        std::erase_if(next.jobs, [&](const Job& failed) { return failed.id == id; });
        next.jobs.push_back(std::move(job));
        prune_finished_jobs(next, state.data_folder);
        // With 60 jobs in the list the new one makes 61: the oldest failure is given up and
        // pruned, which leaves 60. The result of pruning is not needed, as jobs whose files stay
        // are still counted by the loop.
        while (next.jobs.size() > most_jobs && cancel_oldest_failure(next.jobs, state.refused))
            prune_finished_jobs(next, state.data_folder);
        if (next.jobs.size() > most_jobs) return fail("The queue is full. Clear completed downloads first.");
        return {};
    }));
    state.bell.ring();
    return id;
}

Result<> prioritize_job(State& state, std::string_view id) {
    return state.stored.change([&](Document& next) -> Result<> {
        auto job = find_job(next, id);
        if (job == next.jobs.end()) return fail("Download not found.");
        if (!is_waiting(job->status)) return fail("Only waiting downloads can be reordered.");
        // Moves the one job to the front and keeps the order of the rest: with C chosen, A B C
        // becomes C A B.
        std::rotate(next.jobs.begin(), job, job + 1);
        return {};
    });
}

Result<> control_job(State& state, std::string_view id, Action action, bool offline) {
    // `job` points into the current list, while the edits look it up again by id in the document
    // they are given.
    const Job* job = state.find(id);
    if (!job) return fail("Download not found.", "no_download");
    auto change = [&](auto edit) -> Result<> {
        // Read before the edit, which changes the status. The stop is requested after the change
        // has gone through, so a failed one leaves the worker running.
        const bool was_running = is_running(job->status);
        TRY(state.stored.change([&](Document& next) { edit(*find_job(next, id)); }));
        if (was_running) state.running.request_stop();
        return {};
    };

    if (action == Action::pause) {
        if (!is_active(job->status)) return {};
        return change([](Job& job) { set_status(job, Status::paused); });
    }
    if (action == Action::cancel) {
        if (job->status == Status::complete) return {};
        // Sets the status directly instead of through `set_status`, so the sentence of an earlier
        // failure stays with the job.
        const auto cancel = [](Job& job) { job.status = Status::cancelled, job.speed = 0; };
        const auto cancelled = change(cancel);
        // Success and other errors end here. What follows is for a change that could not be
        // written, where removing the job's files may free enough room to try again.
        if (cancelled || cancelled.error().code != store::not_written) return cancelled;
        (void)remove_job_cache_files(state.data_folder, *job);          // which may be what fills the disk
        if (!is_running(job->status)) return change(cancel);
        state.stored.touch([&](Document& now) { cancel(*find_job(now, id)); });
        state.running.request_stop();                         // the worker lets go of the files, and writes it down then
        return {};
    }
    if (offline) return fail("Enable online features first.", "offline");
    // Resuming a job that is already queued, running or finished does nothing and counts as
    // success.
    if (job->status != Status::paused && job->status != Status::failed) return {};
    if (job->status == Status::failed && has_active_download(state, job->game_id))
        return fail("This game already has a queued download.");
    TRY(change(queue_again));
    state.bell.ring();
    return {};
}

Result<std::uint64_t> pause_all_jobs(State& state) {
    std::uint64_t paused = 0;
    TRY(state.stored.change([&](Document& next) {
        for (Job& job : next.jobs) if (goes_on(job.status)) set_status(job, Status::paused), ++paused;
    }));
    state.running.request_stop();
    return paused;
}

Result<std::uint64_t> resume_all_jobs(State& state, const HeldJobs& held) {
    std::uint64_t resumed = 0;
    TRY(state.stored.change([&](Document& next) {
        // Failed jobs are left alone here; they are tried again one by one or through a selection.
        // Held ones stay paused.
        for (Job& job : next.jobs)
            if (job.status == Status::paused && !held.contains(job.id)) queue_again(job), ++resumed;
    }));
    state.bell.ring();
    return resumed;
}

Result<std::uint64_t> recover_selected_jobs(State& state, const std::vector<RecoveryPick>& picks, bool offline,
                                            const HeldJobs& held) {
    if (offline) return fail("Enable online features first.", "offline");
    // More picks than jobs cannot be a list of different jobs.
    if (picks.empty() || picks.size() > state.jobs().size()) return fail("Review the current download selection.");
    TRY(state.stored.change([&](Document& next) -> Result<> {
        // All picks are checked before the first is queued, so one that no longer fits leaves the
        // whole selection as it was. The pointers hold because the list neither grows nor shrinks
        // in between.
        std::vector<Job*> picked;
        for (const RecoveryPick& pick : picks) {
            // A pick describes the job as the player saw it. If its progress or status has changed
            // since, it no longer matches and he has to look again.
            auto job = std::ranges::find_if(next.jobs, [&](const Job& job) {
                return job.id == pick.id && job.created_at == pick.created_at && job.downloaded == pick.downloaded &&
                       json::names<Status>[std::size_t(job.status)].text == pick.status &&
                       (job.status == Status::paused || job.status == Status::failed);
            });
            if (job == next.jobs.end()) return fail("A download changed. Review the selection again.");
            const bool has_other = std::ranges::any_of(next.jobs, [&](const Job& other) {
                return &other != &*job && other.game_id == job->game_id && is_active(other.status);
            });
            // The second test catches two picks for one game, both still inactive at this point,
            // and also the same job picked twice.
            if (has_other || std::ranges::find(picked, job->game_id, &Job::game_id) != picked.end())
                return fail(fmt::format("Choose only one download for {}. Check for an existing job.", job->title));
            if (held.contains(job->id))
                return fail(fmt::format("Check the update policy or version hold for {} before retrying.", job->title));
            TRY(validate_managed_job(*job));
            TRY(check_distribution(job->game_id, job->release.tag, job->asset));
            picked.push_back(&*job);
        }
        for (Job* job : picked) queue_again(*job);
        return {};
    }));
    state.bell.ring();
    return picks.size();
}

Result<> clear_finished_downloads(State& state) {
    const Path kept = state.data_folder / "downloads" / openttd_base_package;
    bool all_removed = files::kind_of(kept) != files::Kind::file || !files::remove(kept);
    TRY(state.stored.change([&](Document& next) {             // last: the files may have filled the disk
        // Pruning stands on the left of &&, so it runs even when the file above could not be
        // removed.
        all_removed = prune_finished_jobs(next, state.data_folder) && all_removed;
    }));
    if (!all_removed) return fail("Some download files could not be cleared. Close anything using them and try again.");
    return {};
}

std::optional<Status> remote_request_status(const State& state, const Uuid& request) {
    // The job itself knows more, so it is asked first. Once it is gone, its outcome tells only
    // installed or not: a failure that was given up is then reported as cancelled. Nothing is
    // returned for requests unknown or older than two days.
    const Job* job = state.find(remote_job_id(request));
    if (job && is_recent(job->created_at)) return job->status;
    const auto outcome = state.stored->remote_outcomes.find(request);
    if (outcome == state.stored->remote_outcomes.end() || !is_recent(outcome->second.created_at)) return std::nullopt;
    return outcome->second.installed ? Status::complete : Status::cancelled;
}

bool knows_remote_request(const State& state, const Uuid& request) {
    // Either is enough: a receipt may outlast its job, and a job may stay in the list after its
    // receipt has expired.
    return state.stored->remote_receipts.contains(request) || state.find(remote_job_id(request));
}

bool has_active_remote_job(const State& state) {
    return std::ranges::any_of(
        state.jobs(), [](const Job& job) { return is_recent_remote_job(job) && is_active(job.status); });
}

bool has_recent_remote_activity(const State& state) {
    // Jobs that were pruned still count through their outcomes, for two days from their creation.
    return std::ranges::any_of(state.jobs(), is_recent_remote_job) ||
           std::ranges::any_of(state.stored->remote_outcomes,
                               [](auto& outcome) { return is_recent(outcome.second.created_at); });
}

void pause_unfinished_downloads(State& state) {
    // If saving fails, the stored jobs keep their old status, and loading treats them the same way
    // at the next start.
    state.stored.touch([](Document& now) { std::ranges::for_each(now.jobs, leave_off); });
    (void)state.stored.save();
}

}
