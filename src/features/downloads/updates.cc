/*
 * Turns known releases and the games' policies into changes of the download queue. Before a game
 * is played, its release is looked up if that is due, the launch policy is applied to the queue,
 * and play is refused if a job of the game installs soon. When policies change, reconciling pauses
 * or requeues the jobs that wait. The look-up over the network runs between two locks of the
 * store, so the game's state is read again after it.
 */
#include "downloads/updates.h"
#include "base/clock.h"
#include "downloads/update_policy.h"
#include "downloads/waits.h"
#include "library/document.h"
#include "preferences/document.h"
#include "storage/busy.h"
#include <algorithm>

namespace downloads {
namespace {

using catalogue::ReleaseAsset, catalogue::ReleaseInfo;
using library::Entry, library::UpdateMode;
using storage::Busy;

bool wants_launch_update(const Core& core, std::string_view game) {
    const Entry* entry = core.library->find(game);
    return !core.preferences->is_offline() && !is_in_use(core, game) && entry && entry->now.managed &&
           entry->updates.mode == UpdateMode::on_launch && !entry->updates.hold && !plays_testing(*entry);
}

// A host that does not answer keeps a player waiting once, not at every start.
constexpr std::chrono::seconds longest_wait{3};
constexpr std::chrono::minutes until_next_wait{5};

// A failed look counts for five minutes: after one at 12:00, a start at 12:04 goes by what is
// known and one at 12:05 may ask again. A release that is still fresh needs no look at all.
bool is_look_up_due(const Core& core, const std::string& game) {
    const auto known = core.releases->find(game);
    const auto& unheard = core.downloads->unheard;
    const auto last = unheard.find(game);
    return !(known && catalogue::is_fresh(*known)) &&
           (last == unheard.end() || steady_now() >= last->second + until_next_wait);
}

// An update that has to wait for hours, or for the player, keeps nobody from playing.
bool installs_soon(const Core& core, const Job& job) {
    return goes_on(job.status) && !why_waits(core, job) && wait_left(job) <= 60'000;
}

}

std::vector<Update> list_pending_updates(const Core& core) {
    std::vector<Update> updates;
    for (auto& [game, entry] : core.library->stored->entries) {
        const auto release = core.releases->find(game);
        if (!release || !update_available(*entry, *release)) continue;
        // `update_available` has made sure that there is a managed package, so the search finds
        // one. Of several, the first is listed.
        auto asset = std::ranges::find(release->assets, true, &ReleaseAsset::managed);
        updates.push_back({release, asset->id});
    }
    return updates;
}

void reconcile_policy_pauses(Core& core) {
    // A held job is out of line when its reason has changed or gone, a waiting one when a reason
    // has come up. Jobs in other states are left alone. One held by policy whose game now has a
    // hold stays paused, but gets the new reason and sentence.
    const auto is_out_of_line = [&](const Job& job) {
        if (is_held(job)) return why_held(core, job) != job.wait;
        return is_waiting(job.status) && why_held(core, job);
    };
    // Without this, a queue that is already in line would be saved and its bell rung for nothing.
    if (std::ranges::none_of(core.downloads->jobs(), is_out_of_line)) return;
    core.downloads->bell.ring();
    core.downloads->stored.touch([&](Document& queue) {
        for (Job& job : queue.jobs) {
            if (!is_out_of_line(job)) continue;
            const auto held = why_held(core, job);
            if (held) set_status(job, Status::paused, sentence_of(*held), held);
            else set_status(job, Status::queued);
        }
    });
    (void)core.downloads->stored.save();
}

Result<bool> apply_update_policy(Core& core, const std::string& game, Origin origin) {
    const Entry* entry = core.library->find(game);
    const auto release = core.releases->find(game);
    const auto busy = storage::who_is_busy(core, game);
    // Play alone does not keep an automatic update out of the queue, but any other work on the
    // game does. For a launch, a game in use is turned away further down.
    if (core.preferences->is_offline() || (busy && busy != Busy::play) || !entry || entry->updates.hold || !release)
        return false;
    const UpdateMode mode = entry->updates.mode;
    if (origin == Origin::automatic && mode != UpdateMode::automatic && mode != UpdateMode::priority) return false;
    if (origin == Origin::on_launch && (mode != UpdateMode::on_launch || plays_testing(*entry) || is_in_use(core, game)))
        return false;
    const auto asset = policy_update_candidate(*entry, *release);
    if (!asset) return false;

    State& queue = *core.downloads;
    const auto is_same = [&](const Job& job) {
        return job.game_id == game && job.release.release_id == release->release_id && job.asset.id == *asset;
    };
    // An active download of the game bars a second one, whatever its release. A complete job for
    // the same file is no bar, so the update can be queued again when the game is back at a lower
    // version.
    if (!has_active_download(queue, game)) {
        // What failed, or what the player did not want, does not come back by itself.
        if (std::ranges::any_of(queue.jobs(),
                                [&](const Job& job) { return is_same(job) && job.status != Status::complete; }) ||
            !queue.refused.check(game, offer_of(*release, *asset)))
            return false;
        TRY(enqueue_download(queue, {.release = *release, .asset_id = *asset, .origin = origin}));
        return true;
    }
    // A job of an earlier policy goes on under the new one.
    const auto paused = std::ranges::find_if(queue.jobs(), [&](const Job& job) {
        return is_same(job) && job.status == Status::paused && job.wait == Wait::policy;
    });
    if (origin != Origin::on_launch || paused == queue.jobs().end()) return false;
    const std::string id = paused->id;
    TRY(queue.stored.change([&](Document& next) {
        // Found again by its id, because `paused` points into the list as it was read, not into
        // the document that is changed here.
        Job& job = *std::ranges::find(next.jobs, id, &Job::id);
        job.origin = origin;
        queue_again(job);
    }));
    queue.bell.ring();
    return true;
}

Result<> refuse_play_before_update(Core& core, const std::string& game) {
    if (!wants_launch_update(core, game)) return {};
    // Whether anything was queued just now does not matter. The jobs decide below, so an update
    // that the player queued himself also holds up the start.
    TRY(apply_update_policy(core, game, Origin::on_launch));
    const auto is_due = [&](const Job& job) { return job.game_id == game && installs_soon(core, job); };
    if (std::ranges::any_of(core.downloads->jobs(), is_due))
        return fail("The reviewed update is in Downloads. Play again after it installs.");
    return {};
}

Result<> require_reviewed_update_before_play(Store& store, net::Client& client, const std::string& game) {
    catalogue::ReleaseCache* releases;
    {
        auto core = TRY(store.lock());
        releases = &*core->releases;
        // If no look is needed, what is known decides at once under the same lock.
        if (!wants_launch_update(*core, game) || has_active_download(*core->downloads, game) ||
            !is_look_up_due(*core, game))
            return refuse_play_before_update(*core, game);
    }
    // No lock is held here, so others can use the store during the seconds that this may take.
    auto release = catalogue::look_up_release(*releases, client, game, steady_now() + longest_wait);
    if (release) TRY(releases->record(std::move(*release)));
    auto core = TRY(store.lock());
    // A failed look is only noted, not passed on: the known release then decides, and a silent
    // host does not by itself keep the game from starting.
    if (!release) core->downloads->unheard.insert_or_assign(game, steady_now());
    return refuse_play_before_update(*core, game);
}

}
