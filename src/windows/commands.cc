/*
 * Registers the commands for closing and quitting the launcher and those of the tray's menu. The
 * menu functions only forward to TrayMenu, passing the page's ticket along where one is needed.
 * The close button either quits or hides the main window, as the player's setting says.
 */
#include "core/core.h"
#include "preferences/document.h"
#include "shell/configuration.h"
#include "windows/tray_menu.h"

using namespace commands;
using windows::TrayMenu;

namespace {

// What the main window's close button does.
Result<> close_launcher(Store& store, shell::Shell& shell) {
    // Only the one setting is copied out, so nothing of Core is used after the read.
    const bool to_tray = TRY(store.read([](const Core& core) {
        return core.preferences->document().settings.close_to_tray;
    }));
    const auto& main = shell::main_window.label;
    // Both checks come before hiding: without a tray icon, a hidden window would leave the player
    // no icon to bring it back.
    if (!to_tray) shell.quit();
    else if (!shell.has_tray())
        return fail("The system tray is unavailable. Keep Tolvu open or choose Quit in Settings.");
    else if (!shell.window(main)) return fail("Launcher window unavailable.");
    else shell.hide(main);
    return {};
}

void quit(shell::Shell& shell) { shell.quit(); }

Result<TrayMenu::Model> menu_model(TrayMenu& menu) { return menu.model(); }
Result<> present_menu(TrayMenu& menu, std::string ticket, std::uint32_t height) { return menu.present(ticket, height); }
Result<> choose_row(TrayMenu& menu, std::string ticket, std::string id) { return menu.choose(ticket, id); }
void close_menu(TrayMenu& menu) { menu.close(); }

// Asked by the menu's own page.
template <auto function, class... Keys> consteval Command of_menu(std::string_view name, Keys... keys) {
    // Every menu command gets the same window restriction and interruption message here, so a new
    // one should be made through this too.
    return command<function>(name, Run::task, keys...)
        .only("tolvu-tray-menu", "Only Tolvu’s bundled tray window may use this action.")
        .when_interrupted("Tray menu interrupted.");
}

constexpr Command rows[] = {
    command<close_launcher>("close_launcher_window", Run::at_once),
    command<quit>("quit_launcher", Run::at_once),
    of_menu<choose_row>("tray_menu_action", "ticket", "id"),
    of_menu<close_menu>("tray_menu_dismiss"),
    of_menu<menu_model>("tray_menu_model"),
    of_menu<present_menu>("tray_menu_present", "ticket", "height"),
};

}

extern const std::span<const Command> window_commands;
constinit const std::span<const Command> window_commands = rows;
