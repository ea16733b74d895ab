/*
 * Handles the main window's close button and the quit command. Closing either ends the program or
 * hides the window in the tray, as the preference says.
 */
#include "core/core.h"
#include "preferences/document.h"
#include "shell/configuration.h"

using namespace commands;

namespace {

// What the main window's close button does.
Result<> close_launcher(Store& store, shell::Shell& shell) {
    // Only the preference is copied out of the store; the window is dealt with after the read has
    // ended.
    const bool to_tray = TRY(store.read([](const Core& core) {
        return core.preferences->document().settings.close_to_tray;
    }));
    const auto& main = shell::main_window.label;
    // The tray is checked before hiding, since without one the player would have no icon to bring
    // the window back.
    if (!to_tray) shell.quit();
    else if (!shell.has_tray())
        return fail("The system tray is unavailable. Keep Tolvu open or choose Quit in Settings.");
    else if (!shell.window(main)) return fail("Launcher window unavailable.");
    else shell.hide(main);
    return {};
}

void quit(shell::Shell& shell) { shell.quit(); }

constexpr Command rows[] = {
    command<close_launcher>("close_launcher_window", Run::at_once).in_chat().with(Needs::nothing),
    command<quit>("quit_launcher", Run::at_once).in_chat().with(Needs::nothing),
};

}

extern const std::span<const Command> window_commands;
constinit const std::span<const Command> window_commands = rows;
