/*
 * Loads the journal of unlocked achievements and wraps it in a `State` that its caller owns. A
 * journal that cannot be read or fails `check` is returned as a failure, not replaced by an empty
 * one.
 */
#include "saves/progress.h"
#include "store/state_files.h"

namespace saves {

using json::defaulted, json::required;

constinit const json::Record Unlock::table = {"Unlock", json::lenient, {
    required("detectedAt", &Unlock::detected_at),
    required("adapterId", &Unlock::adapter_id),
    required("adapterVersion", &Unlock::adapter_version),
    required("saveSha256", &Unlock::save_sha256)}};

constinit const json::Record Progress::table = {"Document", json::lenient, {
    defaulted("version", &Progress::version),
    defaulted("sources", &Progress::sources),
    defaulted("unlocked", &Progress::unlocked)}};

namespace {

Result<> check(const Progress& progress) {
    // Exactly 100 games still pass, 101 do not. The achievements within one game are not counted.
    if (progress.version != 1 || progress.sources.size() > 100 || progress.unlocked.size() > 100)
        return fail("Unsupported automatic-achievement journal. Keep a copy before repairing it.");
    return {};
}

}

Result<Owned<State>> load_progress(const files::Path& data_folder) {
    const auto& [name, limit] = store::automatic_progress_file;
    Progress progress = TRY(store::load_state_file<Progress>(data_folder / name, limit));
    TRY(check(progress));
    // The document gets the same path, limit and check that the load has just used.
    return Owned<State>::make(store::Document<Progress>(data_folder / name, limit, check, std::move(progress)));
}

}
