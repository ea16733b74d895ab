#pragma once
#include "base/owned.h"
#include "base/throttle.h"
#include "base/workers.h"
#include "downloads/records.h"
#include "downloads/refused_offers.h"
#include "files/files.h"
#include "storage/neighbours.h"
#include "store/document.h"
#include <chrono>
#include <map>
#include <set>

// The download queue as the player and the update policies steer it. Whoever calls holds the library lock.
namespace downloads {

using files::Path;

struct State {
    Path data_folder;
    store::Document<Document> stored;                         // a running job's progress reaches the file now and then
    store::Document<std::optional<RemoteOffer>> offer;
    Bell bell = {};                                           // wakes the worker
    std::stop_source running = {};                            // breaks off what it does
    Throttle throttle = {};                                   // of all downloads, see `speed_limit.h`
    // By game: when Play last waited in vain to hear of a newer release.
    std::map<std::string, std::chrono::steady_clock::time_point, std::less<>> unheard = {};
    RefusedOffers refused = {};                               // of games, mods, packs and the launcher itself

    const std::vector<Job>& jobs() const { return stored->jobs; }
    const Job* find(std::string_view id) const;
};

Result<Owned<State>> load_download_queue(const Path& data_folder);
bool has_active_download(const State& state, std::string_view game);
// What storage has to know of it.
std::optional<storage::Download> download_of(const Core& core, std::string_view game);
void follow_moved_folders(Core& core, const files::RelocatedRoots& moved);

// What is to be installed, and who asked.
struct Order {
    catalogue::ReleaseInfo release;
    std::uint64_t asset_id = 0;
    Origin origin = Origin::manual;
    std::optional<Path> adoption_source = {};
    std::optional<Uuid> remote_request = {};
};
// How `State::refused` knows a game's release.
std::string offer_of(const catalogue::ReleaseInfo& release, std::uint64_t asset_id);
// Answers the new job's id.
Result<std::string> enqueue_download(State& state, Order order);

inline constexpr std::chrono::seconds longest_server_wait{3600};     // for which a server may ask
// How many ms it still waits for its next try. A later time than any server may ask for is from a clock that ran ahead.
std::uint64_t wait_left(const Job& job);

// Every change of a job's status that tells why it does not go on, or that it does.
void set_status(Job& job, Status status, std::string_view reason = "", std::optional<Wait> wait = {});
void queue_again(Job& job);
Result<> prioritize_job(State& state, std::string_view id);
Result<> control_job(State& state, std::string_view id, Action action, bool offline);

// Jobs that an update policy holds back stay as they are. The answers count the jobs that changed.
using HeldJobs = std::set<std::string, std::less<>>;
Result<std::uint64_t> pause_all_jobs(State& state);
Result<std::uint64_t> resume_all_jobs(State& state, const HeldJobs& held);
Result<std::uint64_t> recover_selected_jobs(State& state, const std::vector<RecoveryPick>& picks, bool offline,
                                            const HeldJobs& held);

Result<> clear_finished_downloads(State& state);

// What became of a request from the website. Nothing is known of it any more after two days.
std::optional<Status> remote_request_status(const State& state, const Uuid& request);
bool knows_remote_request(const State& state, const Uuid& request);
bool has_active_remote_job(const State& state);
bool has_recent_remote_activity(const State& state);

// At the end of the program. Updates that policies brought in go on by themselves next time.
void pause_unfinished_downloads(State& state);

}
