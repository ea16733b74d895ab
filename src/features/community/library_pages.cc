/*
 * Passes one wanted page to the main window: open stores it, shows the window and emits an event,
 * and take hands it over.
 */
#include "community/library_pages.h"
#include "shell/configuration.h"
#include "windows/main_window.h"

namespace community {

Result<> LibraryPages::open(std::optional<LibraryTarget> target) {
    if (target) *TRY(wanted.lock()) = std::move(target);
    if (is_opening.exchange(true)) return {};                 // that one shows the window, which then finds this target
    const std::string& main = shell::main_window.label;
    const bool is_there = shell.window(main) || shell.open_window(shell::main_window);
    // Cleared before the failure return, or no later call could open the window.
    is_opening = false;
    if (!is_there) return fail("Could not reopen your library.");

    shell.emit("tolvu-library-navigation");
    return windows::reveal_main_window(shell);
}

// Reading and emptying happen under one lock, so a target is handed out once.
Result<std::optional<LibraryTarget>> LibraryPages::take() { return std::exchange(*TRY(wanted.lock()), std::nullopt); }

}
