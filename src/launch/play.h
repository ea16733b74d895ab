#pragma once
#include "community/account.h"
#include "engines/openmw/registry.h"
#include "launch/launch.h"
#include "library/records.h"
#include "mods/actions.h"
#include "net/client.h"
#include "saves/cloud_requests.h"

// The road from Play to a running game. Each answer is the number of the game's process.
//
// Its steps keep this order, also those that other features add: the game's update, cloud saves, mods that the player
// left, the Workshop's packs in use, the account, what keeps the game from starting, the launch profile or release
// channel, RetroArch's first profile, the mod operations' lock, the original data, the command, the disc's data, the
// start, the upscaler.
namespace launch {

using community::Account;

// What it works with.
struct Player {
    Store& store;
    net::Client& client;
    Account& account;
    saves::CloudSavesLock& cloud_saves;
    mods::ChangeLock& mod_changes;
    engines::openmw::ModOperationsLock& mod_operations;
};
Result<std::uint32_t> play(const Player& player, const std::string& game, Account::PlayMode mode, std::stop_token stop);
inline constexpr const char* launch_interrupted = "Game launch was interrupted. Please try again.";

// Large programs take a while to read. Whoever has the game's checked under the library lock does this before: what did
// not change since is not read again.
void read_program_ahead(Store& store, std::string_view game);

// The game's library entry as Play starts it.
Result<library::Entry> entry_to_start(const Core& core, std::string_view game);
Result<std::uint32_t> start_entry(Core& core, const library::Entry& entry, Launch launch = {});

}
