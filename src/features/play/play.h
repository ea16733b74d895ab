#pragma once
#include "account/account.h"
#include "engines/openmw/registry.h"
#include "mods/change.h"
#include "net/client.h"
#include "saves/cloud_requests.h"
#include "upscaler/upscaler.h"

// The road from Play to a running game. Each answer is the number of the game's process.
//
// Its steps keep this order, also those that other features add: the game's update, cloud saves, mods and packs that
// the player left, the Workshop's packs in use, the account, what keeps the game from starting, the launch profile or
// release channel, RetroArch's first profile, the mod operations' lock, the original data, the command, the disc's data,
// the start, the upscaler.
namespace play {

using account::Account;

// What it works with.
struct Player {
    Store& store;
    net::Client& client;
    Account& account;
    saves::CloudSavesLock& cloud_saves;
    mods::ChangeLock& mod_changes;
    engines::openmw::ModOperationsLock& mod_operations;
    upscaler::Upscaler& upscaler;
};
Result<std::uint32_t> play(const Player& player, const std::string& game, Account::PlayMode mode, std::stop_token stop);
inline constexpr const char* interrupted = "Game launch was interrupted. Please try again.";

}
