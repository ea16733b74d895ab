#pragma once
#include "base/clock.h"
#include "base/uuid.h"
#include "launch/launch.h"
#include "preferences/activity.h"

namespace library { struct Entry; struct InstalledVersion; }

namespace launch {

// The account that plays. What it earns in this session names both.
struct AccountSession {
    std::string account_key;
    Uuid id;
};

// A game that the launcher started and that still runs.
struct TrackedGame {
    platform::Process process;
    Launch launch;
    std::uint64_t started_at = 0;                             // Unix ms
    std::chrono::steady_clock::time_point start = steady_now();
    std::uint64_t counted_seconds = 0;                        // that are in the player's history already
    std::optional<AccountSession> account;

    std::uint64_t seconds() const {
        return std::uint64_t(std::chrono::duration_cast<std::chrono::seconds>(steady_now() - start).count());
    }
};

// How the version for testing starts, of the engine that has one. The engine tells it.
struct TestingChannel {
    Result<library::Entry> (*entry_to_start)(const Core&, const library::Entry&) = nullptr;
    void (*read_ahead)(const library::InstalledVersion&) = nullptr;
};

// What the library lock guards of the programs that were started, by game id.
struct State {
    files::Path configuration_folder;                         // tells how Windows programs start
    TestingChannel testing;
    std::map<std::string, TrackedGame, std::less<>> games;
    std::map<std::string, platform::ProgramId, std::less<>> extractors;          // they make data of the player's discs
    std::vector<preferences::PlayReport> unwritten;           // that the preferences could not take yet
    std::optional<std::string> time_failure;                  // why the last minutes are not in the player's history
    std::optional<std::string> preparation_failure;           // why data that was made does not count
};

}
