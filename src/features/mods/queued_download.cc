/*
 * Carries one mod download from the permission check to the recorded outcome. ensure_may_come goes
 * first, install_while_allowed then installs while a second thread looks for reasons to stop, and
 * the outcome goes into the mod's registry entry. An attempt that was given up, or that met
 * another change in progress, returns before anything is noted as a failure.
 */
#include "mods/queued_download.h"
#include "base/clock.h"
#include "base/workers.h"
#include "mods/download.h"
#include "mods/install.h"
#include "mods/installation.h"
#include "storage/busy.h"

namespace mods {
namespace {

bool is_given_up(const ModChange& change) {
    return change.stop.stop_requested() || change.client.has_ended() || (change.gives_way && *change.gives_way);
}

// Breaks off when downloads may not go on, or when the player ends this as he ends a move, by the mod's id: whoever is
// asked could be silent for an hour.
std::expected<std::string, InstallFailure> install_while_allowed(ModChange& change, const std::string& id,
                                                                 bool repair) {
    using enum storage::BusyGame::Takes;
    const auto operation = TRY(storage::BusyGame::begin(change.store, id, change.stop,
                                                        change.gives_way ? a_moment : time));
    std::stop_source end;
    Worker watch;
    watch.keep("tolvu-mod-stop", [&](std::stop_token stop) {
        for (Bell nobody; nobody.wait(stop, std::chrono::milliseconds(100));) {
            // A store that cannot be read counts as a no, so the download stops rather than going
            // on without permission.
            const bool may_go_on = change.store.read(mod_downloads_allowed_now).value_or(false);
            if (!may_go_on || operation->stop.stop_requested() || is_given_up(change)) end.request_stop();
        }
    });
    auto installed = install_source_mod(change, id, repair, end.get_token());
    // Only a failure gets this text: an install that finished before the stop took effect still
    // counts as installed.
    if (!installed && operation->stop.stop_requested()) installed.error().error = "The mod download was interrupted.";
    return installed;
}

void note_failure(Subscription& entry, const std::string& message) {
    // A failure counts as a check too. The schedule then leaves the mod alone for an hour instead
    // of trying again at once.
    entry.checked_at = now_unix_ms();
    entry.status = Status::needs_attention;
    entry.error = message;
}

}

Result<> ensure_may_come(const ModChange& change, const Mod& mod) {
    const auto core = TRY(storage::lock_after_brief_work(change.store, mod.game_id, change.stop));
    TRY(ensure_mod_downloads_allowed(*core));
    return ensure_game_fits(change.reviewed, TRY(verify_managed_install(*core, mod.game_id)), mod);
}

Result<> run_queued_mod_download(ModChange& change, const Mod& mod, bool repair) {
    TRY(ensure_may_come(change, mod));
    auto installed = install_while_allowed(change, mod.id, repair);
    Subscription& entry = change.registry.entries[mod.id];
    if (installed) {
        entry.version = std::move(*installed);
        entry.status = Status::installed;
        entry.checked_at = now_unix_ms();
        entry.error.reset();
        return change.record();
    }
    const auto& [error, needed] = installed.error();
    const std::string& message = error.text;
    if (is_given_up(change) || error.code == mod_folder::change_in_progress) return fail(message);
    // Asked a second time because the settings or the game may have changed during the download.
    // If so, that reason is returned and the mod is not marked as needing attention.
    TRY(ensure_may_come(change, mod));
    note_failure(entry, message);
    // Looked up with find, since indexing would add an entry for a mod that the registry does not
    // know.
    const auto other = change.registry.entries.find(needed);  // that the player may not have asked for himself
    if (other != change.registry.entries.end() && other->second.subscribed) note_failure(other->second, message);
    (void)change.record();
    return fail(message);
}

}
