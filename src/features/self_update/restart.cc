/*
 * Restarts into a ready update and asks twice whether it may. to_update goes inward through the
 * chat, the uploads, the builds and the overlay to install, which refuses on a busy capture or a
 * blocker in the store. LauncherUpdates then loads the update and hands it to switch_to, which
 * tries the new program, asks again under the locks, switches and quits the shell.
 */
#include "self_update/restart.h"
#include "platform/processes.h"
#include "self_update/activation.h"
#include "self_update/blockers.h"

namespace self_update {

Result<> Restart::to_update() const {
    return chat.restart_without_chat([this]() -> Result<> {
        TRY(uploads.hold_for_restart());                      // and let go at once
        TRY(builds.hold_for_restart());
        return overlay.restart_without_overlay([this] { return install(); });
    });
}

Result<> Restart::install() const {
    if (capture::captures_busy(captures))
        return fail("Stop recording and wait for the recorder installation before restarting.");
    if (shell.window(overlay::Overlay::window)) return fail(overlay_is_open);
    if (const char* reason = TRY(store.read(core_restart_blocker))) return fail(reason);
    return updates.install_staged_update([this](const StagedUpdate& update) { return switch_to(update); });
}

// The new program may take its time to start. Only after that everything is asked once more, and held as it is.
Result<> Restart::switch_to(const StagedUpdate& update) const {
    const auto not_started = fail(
        "Could not start the update installer. Your current app is unchanged. Try restarting to update again.");
    const files::Path& program = platform::own_program();
    // An empty package means that the newer program lies in place already: it is neither tried nor
    // switched to, and quitting is enough.
    const bool has_its_place = update.package.empty();
    if (!has_its_place && !try_next_program(program, update.package, update.release.version)) return not_started;
    // This is a lambda so that an early return still reaches the clean-up below. The named results
    // keep the holds and the store lock until it returns, so the answers still stand when the
    // program is switched.
    const auto restarted = [&]() -> Result<> {
        const auto no_media = TRY(uploads.hold_for_restart());
        const auto no_build = TRY(builds.hold_for_restart());
        const auto core = TRY(store.lock());
        if (const char* reason = core_restart_blocker(*core)) return fail(reason);
        if (!has_its_place && !switch_to_next_program(program)) return not_started;
        shell.quit(restart_status);                           // once this is answered and everything is saved
        return {};
    }();
    if (!restarted) remove_next_program(program);
    return restarted;
}

}
