/*
 * Answers the commands that inspect, change or tune a game's upscaling files, and offers them in a
 * table. A handler looks the game up under the library lock, lets go of it, waits for the
 * enhancer's own lock, does its work and answers with a fresh scan. Nobody here may wait for the
 * enhancer's lock while holding the library's, because work under the former takes the latter for
 * a moment. What changes a game's files also refuses a game that is being played.
 */
#include "enhancer/deployment.h"
#include "enhancer/one_at_a_time.h"
#include "enhancer/pack.h"
#include "enhancer/scan.h"
#include "enhancer/sdk.h"
#include "enhancer/settings.h"
#include "enhancer/streamline.h"
#include "enhancer/upgrade.h"
#include "library/document.h"
#include "preferences/online.h"
#include "storage/game_work.h"
#include "storage/go_live.h"

namespace enhancer {
namespace {

using std::optional, std::string;
using storage::BusyGame;

constexpr const char* add_first = "Add this game executable first.";

// Fails with `otherwise` for an unknown game, so the caller chooses what the player reads. The
// subject takes a share of the stored library along, and later steps look at other games through
// it without the lock.
Result<Subject> find_subject(const Core& core, const Sdk& sdk, const string& game, const char* otherwise = add_first) {
    const auto* entry = core.library->find(game);
    if (!entry) return fail(otherwise);
    return Subject{game, entry->now.executable, entry->now.managed.has_value(), core.data_folder, sdk.folder(),
                   core.library->stored.share()};
}

// Scans again even right after a change, so the report shows what lies in the folder and not what
// a step meant to put there. The settings are read after the scan, which keeps them current.
Result<ScanReport> report_on(Store& store, const Sdk& sdk, const Subject& game, std::stop_token stop) {
    auto report = TRY(scan_executable(game, files::until(std::move(stop))));
    report.streamline_sdk_reviewed = sdk.is_reviewed();
    report.settings = TRY(store.read([&](const Core& core) { return game_settings_or_default(core, game.id); }));
    return report;
}

Result<ScanReport> inspect(Store& store, OneAtATime& work, Sdk& sdk, std::stop_token stop, string game) {
    const Subject subject = TRY(find_subject(*TRY(store.lock()), sdk, game, library::add_or_install_first));
    const auto working = TRY(work.lock());
    return report_on(store, sdk, subject, std::move(stop));
}

Result<ScanReport> save_auto_upscale(Store& store, OneAtATime& work, Sdk& sdk, std::stop_token stop, string game,
                                     bool enabled, optional<QualityPreset> preset, optional<std::uint8_t> sharpness) {
    auto core = TRY(store.lock());
    const Subject subject = TRY(find_subject(*core, sdk, game, library::add_or_install_first));
    TRY(set_auto_upscale(*core, game, enabled, preset, sharpness));
    // The work lock may be held by a command that needs the library next, as save_tuning does.
    // Waiting for it with the library still locked would leave both waiting for each other.
    core.release();
    const auto working = TRY(work.lock());
    return report_on(store, sdk, subject, std::move(stop));
}

Result<ScanReport> save_tuning(Store& store, OneAtATime& work, Sdk& sdk, std::stop_token stop, string game,
                               Tuning tuning) {
    const Subject subject = TRY(find_subject(*TRY(store.lock()), sdk, game));
    const auto working = TRY(work.lock());
    TRY(save_experimental_tuning(store, subject, std::move(tuning), files::until(stop)));
    return report_on(store, sdk, subject, std::move(stop));
}

// For what changes a game's files: nobody plays or moves it meanwhile.
template <auto change>
Result<ScanReport> when_idle(Store& store, OneAtATime& work, Sdk& sdk, std::stop_token ending, string game) {
    // The hold on the game is taken before anything is looked up and lasts until the report is
    // done, as `operation` lives that long. `ending` was moved into it, so its own stop token
    // counts from here on.
    const auto operation = TRY(BusyGame::begin(store, game, std::move(ending)));
    const Subject subject = TRY(find_subject(*TRY(storage::lock_when_not_played(store, game)), sdk, game));
    const auto working = TRY(work.lock());
    TRY(change(store, subject, files::until(operation->stop)));
    return report_on(store, sdk, subject, operation->stop);
}

Result<ScanReport> bring_newer(Store& store, OneAtATime& work, Sdk& sdk, std::stop_token stop, const string& game) {
    // The answer is dropped: an unknown game is refused here, before a download starts for it.
    TRY(find_subject(*TRY(store.lock()), sdk, game));
    if (!read_streamline_receipt(sdk.folder())) {
        TRY(ensure_online(store, "Enable online features in Settings once so Tolvu can download and SHA-256-verify "
                                 "NVIDIA Streamline SDK v2.14.16."));
        TRY(sdk.ensure(stop));
    }
    // Looked up again, since the download takes its time and the player may have changed or
    // started the game meanwhile.
    const Subject subject = TRY(find_subject(*TRY(storage::lock_when_not_played(store, game)), sdk, game));
    const auto working = TRY(work.lock());
    TRY(apply_dlss_upgrade(store, subject, files::until(stop)));
    return report_on(store, sdk, subject, stop);
}

// The libraries may have to be fetched first, which takes its time.
Result<ScanReport> upgrade(shell::Shell& shell, Store& store, OneAtATime& work, Sdk& sdk, std::stop_token ending,
                           string game) {
    const auto told = TRY(storage::GameWork::begin(store, shell, storage::WorkKind::libraries, game, std::move(ending)));
    auto report = bring_newer(store, work, sdk, told->progress().cancel.get_token(), game);
    // Success and failure are both told before the report goes back. When telling fails, that
    // error is returned instead of the report.
    TRY(told->end(report ? Result<string>("Newer libraries draw the game's picture.")
                         : std::unexpected(report.error())));
    return report;
}

Result<optional<ScanReport>> bring_pack(shell::Shell& shell, Store& store, OneAtATime& work, Sdk& sdk,
                                        std::stop_token stop, string game, optional<bool> pick_folder) {
    using enum shell::FileDialog::Kind;
    shell::FileDialog dialog{.title = "Choose local Experimental DLSS 5 / OptiScaler pack (.zip or .dll)",
                             .filters = {{"Experimental Neural Pack", {"zip", "dll", "addon64", "addon"}}}};
    // An absent choice counts as false. The folder dialog replaces the whole first one, filters
    // included, so what both need is set after it.
    if (pick_folder.value_or(false))
        dialog = {.kind = open_folder, .title = "Choose local Experimental DLSS 5 / OptiScaler pack folder"};
    dialog.not_local = "Choose a local folder or .zip pack on this PC.";
    const auto chosen = TRY(shell.pick(dialog));
    if (!chosen) return std::nullopt;
    // Neither lock is held while the dialog is open, so a slow choice holds up no other command. A
    // game removed in the meantime is refused here.
    const Subject subject = TRY(find_subject(*TRY(store.lock()), sdk, game));
    const auto working = TRY(work.lock());
    TRY(import_pack(store, subject.pack(), *chosen, files::until(stop)));
    return report_on(store, sdk, subject, std::move(stop));
}

using namespace commands;
using enum Run;

// The names after `task` are the arguments a caller sends, in the order of the handler's last
// parameters: “qualityPreset” comes third and fills `preset` of save_auto_upscale.
constexpr Command rows[] = {
    command<upgrade>("exe_rtx_apply_dlss_upgrade", task, "gameId")
        .when_interrupted("1-click NVIDIA DLSS upgrade was interrupted."),
    command<when_idle<deploy_experimental_pack>>("exe_rtx_apply_experimental_pack", task, "gameId")
        .when_interrupted("Applying experimental neural pack was interrupted."),
    command<bring_pack>("exe_rtx_import_experimental_pack", task, "gameId", "pickFolder")
        .when_interrupted("Importing experimental neural pack was interrupted."),
    command<inspect>("exe_rtx_inspect", task, "gameId")
        .when_interrupted("Executable RTX folder scan was interrupted."),
    command<when_idle<rollback_experimental_pack>>("exe_rtx_remove_experimental_pack", task, "gameId")
        .when_interrupted("Removing experimental neural pack was interrupted."),
    command<when_idle<restore_factory_dlls>>("exe_rtx_restore_original_dlls", task, "gameId")
        .when_interrupted("Restoring original game DLLs was interrupted."),
    command<save_tuning>("exe_rtx_save_experimental_tuning", task, "gameId", "tuning")
        .when_interrupted("Saving experimental DLSS 5 tuning was interrupted."),
    command<save_auto_upscale>("exe_rtx_set_auto_upscale", task, "gameId", "enabled", "qualityPreset", "sharpness")
        .when_interrupted("Saving executable RTX preference was interrupted."),
};

}
}

// A const at namespace scope is otherwise visible in its own source file alone; the extern
// declaration lets others link to it.
extern const std::span<const commands::Command> enhancer_commands;
constinit const std::span<const commands::Command> enhancer_commands = enhancer::rows;
