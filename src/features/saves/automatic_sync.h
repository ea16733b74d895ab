#pragma once
#include "launch/launch.h"
#include "saves/sync_session.h"
#include <stop_token>

// Freedoom's saves around play, for players who turned that on: newer ones come from the cloud before it starts, and new
// ones go there while it runs and when it has ended. Every game has a session for that from its start to its end, also
// when the launcher ends before it does. What fails is tried again; it never keeps the game from starting, and never
// replaces a save that only this computer has.
namespace saves {

// What Play does before it starts a game, in eight seconds at most. What cannot be compared by then is compared while the
// game runs. None when nothing is synced.
std::shared_ptr<SyncSession> sync_before_launch(Store& store, net::Client& client, CloudSavesLock& lock,
                                                std::string_view game, std::stop_token stop);
// What goes along with the game. `player` is whoever plays, as far as that is known; without a session, as for a game
// that starts offline, there is a new one if his saves are synced.
std::shared_ptr<launch::Follower> keep_for_launch(const Core& core, std::string_view game,
                                                  const std::optional<std::string>& player,
                                                  std::shared_ptr<SyncSession> session);

// The same for a start that takes the cloud's save of one slot with it. First all slots are compared, and nothing else
// is fetched; once the slot has its save, that is recorded.
struct LaunchSync {
    std::shared_ptr<SyncSession> session;
    Device device;
};
std::optional<LaunchSync> plan_launch_sync(Store& store, const std::string& account_key, const CloudSlots& cloud,
                                           const Remote& resumed);
void record_launch_sync(const Core& core, const LaunchSync& planned, bool restored);

// Sends what is new, again and again until the program ends.
void automatic_sync_loop(Store& store, net::Client& client, CloudSavesLock& lock, std::stop_token stop);

}
