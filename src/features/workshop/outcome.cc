/*
 * Turns the error of a failed install or removal into what the subscription remembers. Both
 * recorders first pick out the codes that get a treatment of their own, then leave the rest to one
 * classifier.
 */
#include "workshop/outcome.h"
#include "base/text.h"
#include "downloads/waits.h"
#include "storage/busy.h"
#include "workshop/guards.h"
#include "workshop/held.h"

namespace workshop {

Status classify_workshop_failure(Store& store, const Error& error) {
    // Without the lock the error's code alone decides. The lock is dropped before the codes are
    // compared.
    if (const auto core = store.lock()) {
        // Busy comes before paused, so a game that is both is recorded as busy.
        if (storage::who_has_files(**core, game_id)) return Status::game_busy;
        if (downloads::why_nothing_comes(**core)) return Status::downloads_paused;
    }
    if (error.code == mod_folder::change_in_progress) return Status::game_busy;
    const bool is_withheld = is_one_of(error.code, {"workshop_rollback_disabled", "workshop_publications_disabled",
                                                    "workshop_publication_unavailable"});
    return is_withheld ? Status::publication_held : Status::retry;
}

Result<> record_install_failure(LockedSubscriptions& state, Store& store, const net::Client& client,
                                std::string_view listing_id, const Error& error) {
    if (client.has_ended()) return {};
    if (is_one_of(error.code, {compatibility_code, requirements_code}))
        return record_check(state, listing_id, Status::compatibility_held, {}, error.text);
    return record_check(state, listing_id, classify_workshop_failure(store, error));
}

Result<bool> record_removal_failure(LockedSubscriptions& state, Store& store, std::string_view listing_id,
                                    const Error& error) {
    if (error.code == removal_code) {
        // If the hold cannot be written, the caller gets that error instead of true.
        TRY(hold_removal(state, listing_id, error.text));
        return true;
    }
    TRY(record_check(state, listing_id, classify_workshop_failure(store, error)));
    return false;
}

}
