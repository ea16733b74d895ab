/*
 * Builds the progress state from the journal at the start, and cuts snapshots from it for display.
 * A snapshot shares the journal and the statuses with the state instead of copying their maps.
 */
#include "achievements/progress.h"

namespace achievements {

using json::required;

constinit const json::Record GameProgressStatus::table = {"GameProgressStatus", json::strict, {
    required("checkedAt", &GameProgressStatus::checked_at),
    required("filesFound", &GameProgressStatus::files_found),
    required("validFiles", &GameProgressStatus::valid_files),
    required("message", &GameProgressStatus::message),
    required("source", &GameProgressStatus::source),
    required("goalProgress", &GameProgressStatus::goal_progress)}};

constinit const json::Record ProgressSnapshot::table = {"ProgressSnapshot", json::strict, {
    required("unlocked", &ProgressSnapshot::unlocked),
    required("sources", &ProgressSnapshot::sources),
    required("status", &ProgressSnapshot::statuses),
    required("scanning", &ProgressSnapshot::scanning),
    required("cloudMessage", &ProgressSnapshot::cloud_message)}};

Result<Owned<State>> load_progress(const files::Path& data_folder) {
    return Owned<State>::make(TRY(load_journal(data_folder)));
}

// The caller holds the library lock, since the members are read one after another and must belong
// together.
ProgressSnapshot progress_snapshot(const State& state) {
    const auto journal = state.journal.share();
    // Both pointers lead to a member of the journal but own the whole of it, so the maps live as
    // long as the snapshot does.
    return {{journal, &journal->unlocked},
            {journal, &journal->sources},
            state.statuses,
            state.is_checking,
            state.sync.message};
}

}
