/*
 * Brings the main window back to the player, also to report a tray error there.
 */
#include "windows/main_window.h"
#include "json/read.h"
#include "shell/configuration.h"

namespace windows {

Result<> reveal_main_window(shell::Shell& shell) {
    const std::string& main = shell::main_window.label;
    if (!shell.window(main)) return fail("Library window unavailable.");
    shell.show(main);
    // Restored before it is focused, as a minimised window has nothing to focus.
    shell.minimise(main, false);
    shell.focus(main);
    return {};
}

void report_tray_error(shell::Shell& shell, const std::string& sentence) {
    if (reveal_main_window(shell)) shell.emit("tolvu-tray-error", json::compact(sentence));
}

}
