/*
 * Sends unlocked achievements from the journal to the signed-in account, at most 50 in a request.
 * They are picked under the library lock, the request runs without it, and the lock is taken again
 * to note the outcome. AccountSync carries the timing and the list of what was told from one call
 * to the next.
 */
#include "achievements/account_sync.h"
#include "achievements/progress.h"
#include "base/clock.h"
#include "service/requests.h"
#include <algorithm>

namespace achievements {

using json::required;

constinit const json::Record Observation::table = {"Observation", json::strict, {
    required("gameId", &Observation::game_id),
    required("achievementId", &Observation::achievement_id),
    required("adapterId", &Observation::adapter_id),
    required("adapterVersion", &Observation::adapter_version)}};

namespace {

constexpr std::size_t most_at_once = 50;
constexpr std::chrono::seconds first_pause{30}, longest_pause{900};

struct Telling {
    account::Caller caller;                                   // of whom to tell
    std::vector<Observation> observations;                    // none: not now
};

Telling next_telling(Core& core) {
    AccountSync& sync = core.progress->sync;
    const auto caller = account::live_caller(core);
    if (!caller || steady_now() < sync.next_attempt) return {};
    // `told` belongs to one session tag: a new token, even a renewed one for the same account,
    // starts from the first achievement again.
    if (const auto session = account::session_tag(*caller->token); sync.session != session) {
        sync.session = session;
        sync.told.clear();
    }
    Telling telling{*caller, pending_observations(*core.progress->journal, sync.told)};
    if (!telling.observations.empty()) sync.next_attempt = steady_now() + first_pause;      // others may come meanwhile
    return telling;
}

void record(AccountSync& sync, const Telling& telling, bool is_told) {
    if (!is_told) {
        sync.message = "Automatic achievements are saved locally. Cloud sync will retry while connected.";
        sync.next_attempt = steady_now() + sync.pause;
        // Failures in a row wait 30, 60, 120, 240, 480 and then 900 seconds.
        sync.pause = std::min(sync.pause * 2, longest_pause);
        return;
    }
    // The session may have been replaced during the request, and then `told` describes another
    // one.
    if (sync.session == account::session_tag(*telling.caller.token))
        for (auto& one : telling.observations) sync.told.emplace(one.game_id, one.achievement_id);
    sync.message = "Automatic achievements synced to your connected account.";
    sync.pause = first_pause;
    // Due at once, so a longer list goes on with the next call: 120 are sent as 50, 50 and 20.
    sync.next_attempt = steady_now();
}

}

std::vector<Observation> pending_observations(const Journal& journal, const decltype(AccountSync::told)& told) {
    std::vector<Observation> pending;
    for (auto& [game, unlocked] : journal.unlocked)
        for (auto& [achievement, unlock] : unlocked) {
            if (pending.size() == most_at_once) return pending;
            if (!told.contains({game, achievement}))
                pending.push_back({game, achievement, unlock.adapter_id, unlock.adapter_version});
        }
    return pending;
}

json::Value progress_sync_request(const std::vector<Observation>& observations) {
    return json::Object{{"observations", json::free(observations)}};
}

void sync_automatic_achievements(Store& store, net::Client& client) {
    Telling telling;
    if (auto core = store.lock()) telling = next_telling(**core);
    if (telling.observations.empty()) return;
    const auto answer = service::call_community_area(client, store, account::collectibles, telling.caller,
                                                       "progress-sync", progress_sync_request(telling.observations));
    // Without the lock nothing is noted, and the same achievements are sent again after the first
    // pause.
    if (auto core = store.lock()) record((*core)->progress->sync, telling, answer.has_value());
}

}
