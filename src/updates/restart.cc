#include "updates/restart.h"
#include "platform/processes.h"
#include "updates/activation.h"
#include "updates/blockers.h"

namespace updates {

// What is held here stays as it was found until the launcher is about to end.
Result<> Restart::to_update() const {
    return chat.restart_without_chat([this]() -> Result<> {
        const auto no_media = TRY(uploads.hold_for_restart());
        const auto no_build = TRY(builds.hold_for_restart());
        return overlay.restart_without_overlay([this] { return install(); });
    });
}

Result<> Restart::install() const {
    if (capture::captures_busy(captures))
        return fail("Stop recording and wait for the recorder installation before restarting.");
    if (shell.window(overlay::Overlay::window)) return fail(overlay_is_open);
    const auto core = TRY(store.lock());
    if (const char* reason = core_restart_blocker(*core)) return fail(reason);
    TRY(updates.install_staged_update([](const StagedUpdate& update) {
        return replace_program(platform::own_program(), update.package, update.release.version);
    }));
    shell.quit(restart_status);                               // once this is answered and everything is saved
    return {};
}

}
