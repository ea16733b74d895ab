#pragma once
#include "achievements/journal.h"
#include "achievements/save_reads.h"
#include "base/owned.h"
#include "achievements/account_sync.h"

// How far the player is in each game, as far as its saves tell.
namespace achievements {

// What the last look at a game's saves found.
struct GameProgressStatus {
    std::uint64_t checked_at = 0;                             // Unix ms
    std::uint64_t files_found = 0, valid_files = 0;
    std::string message;                                      // for the player
    std::optional<files::Path> source;                        // the folder that the player chose
    std::map<std::string, std::uint64_t> goal_progress;       // by achievement: the value that its rule looks at
    static const json::Record table;
};
using Statuses = std::map<std::string, GameProgressStatus>;

// What the library lock guards of it.
struct State {
    store::Document<Journal> journal;
    std::shared_ptr<const Statuses> statuses = std::make_shared<Statuses>();
    SaveReads reads = {};                                     // with whoever checks, while somebody does
    bool is_checking = false;
    AccountSync sync = {};
    std::optional<std::string> failure = {};                  // why the last look's achievements are not in the journal
};
Result<Owned<State>> load_progress(const files::Path& data_folder);

// What the pages show of it, shared with the state.
struct ProgressSnapshot {
    std::shared_ptr<const std::map<std::string, std::map<std::string, Unlock>>> unlocked;
    std::shared_ptr<const std::map<std::string, files::Path>> sources;
    std::shared_ptr<const Statuses> statuses;
    bool scanning = false;
    std::string cloud_message;
    static const json::Record table;
};
ProgressSnapshot progress_snapshot(const State& state);

}
