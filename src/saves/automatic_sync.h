#pragma once
#include "launch/launch.h"
#include "saves/sync_session.h"
#include <stop_token>

// Freedoom's saves around play, for players who turned that on: newer ones come from the cloud before it starts, and new
// ones go there while it runs and when it has ended. What fails waits for the next time; it never keeps the game from
// starting, and never replaces a save that only this computer has.
namespace saves {

// What Play does before it starts a game, in eight seconds at most. The answer goes along with the game; there is none
// when nothing is synced.
std::shared_ptr<SyncSession> sync_before_launch(Store& store, net::Client& client, CloudSavesLock& lock,
                                                std::string_view game);
// The session, if the game is started just as it was planned.
std::shared_ptr<launch::Follower> keep_for_launch(const Core& core, std::shared_ptr<SyncSession> session);

// The same for a start that takes the cloud's save of one slot with it. First all slots are compared, and nothing else
// is fetched; then the slot has its save, and the session begins.
struct LaunchSync {
    std::shared_ptr<SyncSession> session;
    Device device;
};
std::optional<LaunchSync> plan_launch_sync(Store& store, const CloudSlots& cloud, const Remote& resumed);
std::shared_ptr<launch::Follower> begin_launch_sync(const Core& core, LaunchSync planned, bool restored);

// Sends what is new. Callers hold the `CloudSavesLock`.
enum class Run : std::uint8_t { periodic, final };
void run_automatic_upload(Store& store, net::Client& client, SyncSession& session, Run run,
                          std::chrono::milliseconds duration);

// Does so again and again until the program ends.
void automatic_sync_loop(Store& store, net::Client& client, CloudSavesLock& lock, std::stop_token stop);

}
