/*
 * Exposes the download features as named commands that the table at the end binds to functions.
 * Most of these functions just check the request and hand it to the queue, the install requests or
 * the remote installs. Resuming and updating also ask the update policy, so that held games do not
 * start. What touches the queue works on a locked Core; adopting a folder takes the lock itself,
 * after its dialog.
 */
#include "catalogue/games.h"
#include "commands/command.h"
#include "downloads/adoption.h"
#include "downloads/install_request.h"
#include "downloads/remote_installs.h"
#include "downloads/update_policy.h"
#include "downloads/updates.h"
#include "downloads/waits.h"
#include "json/named.h"
#include "library/document.h"
#include "preferences/document.h"
#include "storage/busy.h"

namespace downloads {
namespace {

using std::string;

Result<string> queue_install(Core& core, string game, std::uint64_t asset_id) {
    return queue_game_install(core, game, asset_id);
}
Result<std::optional<string>> queue_adopt_game(shell::Shell& shell, Store& store, string game, std::uint64_t asset_id) {
    const auto* known = TRY(catalogue::catalogue_game(game));
    const auto chosen = TRY(shell.pick({.kind = shell::FileDialog::Kind::open_folder,
                                        .title = "Choose the existing folder for " + known->title,
                                        .not_local = "Choose a local game folder."}));
    // Closing the dialog is no error; the command answers with no job id.
    if (!chosen) return std::nullopt;
    const Path folder = TRY(existing_game_folder(*chosen));
    // The lock is taken after the dialog, since otherwise everything that needs the store would
    // wait for the player to choose. For the same reason the library is looked at below and not
    // before: it may have changed while the dialog was open.
    auto core = TRY(store.lock());
    const auto* entry = core->library->find(game);
    if (entry && library::installation(*entry))
        return fail("This game already has a managed installation. Choose another game to adopt.");
    return queue_game_install(*core, game, asset_id, folder);
}

Result<string> repair_game(Core& core, string game) { return repair_recorded_package(core, game); }

// The three counts add up to the number of pending updates that were looked at, as each update
// lands in exactly one of them.
struct QueuedUpdates {
    std::uint64_t queued = 0;
    std::uint64_t skipped = 0;                                // the game was busy
    std::uint64_t held = 0;                                   // by its policy
    static const json::Record table;
};

// Each entry ties a name in the JSON answer to its member, so a new member also needs a line here
// to be sent.
constinit const json::Record QueuedUpdates::table = {"QueuedUpdates", json::strict, {
    json::required("queued", &QueuedUpdates::queued),
    json::required("skipped", &QueuedUpdates::skipped),
    json::required("held", &QueuedUpdates::held)}};

Result<QueuedUpdates> queue_updates(Core& core) {
    if (core.preferences->is_offline()) return fail("Enable online features first.", "offline");
    QueuedUpdates answer;
    for (auto& [release, asset_id] : list_pending_updates(core)) {
        const string& game = release->game_id;
        // The policy is asked first, so a game that is both held and busy counts as held. With
        // five updates, one held and one of the others busy, the answer is 3 queued, 1 skipped and
        // 1 held.
        if (why_held(core.library->find(game), *release, asset_id)) ++answer.held;
        else if (!storage::ensure_may_be_queued(core, game)) ++answer.skipped;
        else {
            // A failure here ends the command without an answer, but updates queued earlier in the
            // loop are not taken back.
            TRY(enqueue_download(*core.downloads, {.release = *release, .asset_id = asset_id}));
            ++answer.queued;
        }
    }
    return answer;
}

Result<> control_download(Core& core, string id, json::Named<Action> action) {
    // An unreadable action is reported as such only if the job exists; otherwise the missing job
    // is the more useful message.
    if (!action) return fail(core.downloads->find(id) ? "Unknown download action." : "Download not found.");
    const Job* job = core.downloads->find(id);
    // Only resuming can be held back. Any other action goes on to control_job even if the policy
    // holds the game.
    if (job && action == Action::resume)
        if (const auto held = why_held(core, *job)) return fail(string(sentence_of(*held)));
    return control_job(*core.downloads, id, *action, core.preferences->is_offline());
}

Result<std::uint64_t> control_downloads(Core& core, json::Named<ActionForAll> action,
                                        std::optional<std::vector<RecoveryPick>> selection) {
    const bool is_offline = core.preferences->is_offline();
    // Recovery is handled first because it alone takes a selection. Past this block a selection is
    // an error, whatever the action.
    if (action == ActionForAll::recover) {
        if (!selection) return fail("Choose downloads to recover.");
        return recover_selected_jobs(*core.downloads, *selection, is_offline, held_job_ids(core));
    }
    if (selection) return fail("Unexpected download selection.");
    if (!action) return fail("Unknown bulk download action.");
    // Pausing comes before the offline test, so it works offline as well; what is left after it is
    // resuming, which needs the network.
    if (action == ActionForAll::pause) return pause_all_jobs(*core.downloads);
    if (is_offline) return fail("Enable online features first.", "offline");
    // Held jobs are passed along by id, so that resuming everything cannot get past the policy
    // that control_download applies to a single job.
    return resume_all_jobs(*core.downloads, held_job_ids(core));
}

Result<> prioritize_download(Core& core, string id) { return prioritize_job(*core.downloads, id); }

Result<RemoteInstallView> remote_install_configure(RemoteInstalls& installs, bool enabled, string label) {
    return installs.configure(enabled, label);
}
Result<RemoteInstallView> remote_install_status(Core& core) { return remote_install_settings(core); }
Result<> clear_downloads(Core& core) { return clear_finished_downloads(*core.downloads); }

using namespace commands;
// The strings after the run mode name the arguments in the order of the function's parameters, not
// counting Core, Shell, Store or RemoteInstalls. Changing the order in one place needs the same
// change in the other.
constexpr Command rows[] = {
    command<clear_downloads>("clear_downloads", Run::at_once).in_chat(),
    command<control_download>("control_download", Run::at_once, "id", "action").in_chat(),
    command<control_downloads>("control_downloads", Run::at_once, "action", "selection").in_chat(),
    command<prioritize_download>("prioritize_download", Run::at_once, "id").in_chat(),
    command<queue_adopt_game>("queue_adopt_game", Run::task, "gameId", "assetId")
        .only("main", "Open the main Tolvu library to manage storage."),
    command<queue_install>("queue_install", Run::at_once, "gameId", "assetId").in_chat(),
    command<queue_updates>("queue_updates", Run::at_once).in_chat(),
    command<remote_install_configure>("remote_install_configure", Run::task, "enabled", "label")
        .when_interrupted("Remote install settings are temporarily unavailable."),
    command<remote_install_status>("remote_install_status", Run::at_once),
    command<repair_game>("repair_game", Run::at_once, "gameId").in_chat(),
};

}
}

// A const variable at namespace scope is private to its source file by default. This declaration
// gives it external linkage, without which other files could not link to it.
extern const std::span<const commands::Command> download_commands;
constinit const std::span<const commands::Command> download_commands = downloads::rows;
