/*
 * Offers the tray menu's functions to its page as commands. Each wrapper passes its arguments on
 * to `Menu`, and `of_menu` gives them all the same conditions.
 */
#include "tray/menu.h"

using namespace commands;
using tray::Menu;

namespace {

Result<Menu::Model> menu_model(Menu& menu) { return menu.model(); }
Result<> present_menu(Menu& menu, std::string ticket, std::uint32_t height) { return menu.present(ticket, height); }
Result<> choose_row(Menu& menu, std::string ticket, std::string id) { return menu.choose(ticket, id); }
void close_menu(Menu& menu) { menu.close(); }

// Asked by the menu's own page.
template <auto function, class... Keys> consteval Command of_menu(std::string_view name, Keys... keys) {
    return command<function>(name, Run::task, keys...)
        .only("tolvu-tray-menu").with(Needs::nothing)
        .when_interrupted("Tray menu interrupted.");
}

// The keys stand in the order of the function's parameters after `menu`.
constexpr Command rows[] = {
    of_menu<choose_row>("tray_menu_action", "ticket", "id"),
    of_menu<close_menu>("tray_menu_dismiss"),
    of_menu<menu_model>("tray_menu_model"),
    of_menu<present_menu>("tray_menu_present", "ticket", "height"),
};

}

// A const at namespace scope is private to its source file unless it was declared `extern` before;
// without this line others could not link to it.
extern const std::span<const Command> tray_commands;
constinit const std::span<const Command> tray_commands = rows;
