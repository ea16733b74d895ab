#pragma once
#include "core/core.h"
#include "json/value.h"
#include "net/client.h"
#include <chrono>
#include <set>

// Tells the player's account of the achievements that this computer has found.
namespace achievements {

struct Journal;

// What the account is told of one of them.
struct Observation {
    std::string game_id, achievement_id;
    std::string adapter_id;
    std::uint32_t adapter_version = 0;
    static const json::Record table;
};

struct AccountSync {
    std::string message;                                      // for the player; none before the first attempt
    std::chrono::steady_clock::time_point next_attempt = {};
    std::chrono::seconds pause{30};                           // after the next failure
    std::string session;                                      // which was told of these:
    std::set<std::pair<std::string, std::string>> told;       // game and achievement
};

// The first 50 that are not in `told`.
std::vector<Observation> pending_observations(const Journal& journal, const decltype(AccountSync::told)& told = {});
json::Value progress_sync_request(const std::vector<Observation>& observations);

// Tells the next ones, when it is time and somebody is signed in. Waits for the answer, without the library lock.
void sync_automatic_achievements(Store& store, net::Client& client);

}
