/*
 * Opens the tray menu's window, feeds its page and carries out what is picked there. A click that
 * is not the left one goes through clicked to open, which marks the menu open under a new ticket
 * but shows nothing yet. The page then fetches the rows with model and calls present, which places
 * and shows the window. choose checks a pick against freshly taken rows before it closes the menu
 * and runs the action. The state lock is let go before calls into the shell, and the store is read
 * before the state is locked, so look never waits with the state held.
 */
#include "tray/menu.h"
#include "base/clock.h"
#include "windows/main_window.h"
#include "windows/placement.h"
#include <algorithm>
#include <thread>

namespace tray {

constinit const json::Record Menu::Model::table = {"TrayMenuModel", json::strict, {
    json::required("ticket", &Model::ticket),
    json::required("active", &Model::active),
    json::required("signedIn", &Model::signed_in),
    json::required("offline", &Model::offline),
    json::required("update", &Model::update),
    json::required("rows", &Model::rows)}};

namespace {

using namespace std::chrono_literals;

constexpr int width = 304;
// Both bounds are allowed: 160 and 720 pass, 159 and 721 do not.
constexpr std::uint32_t least_height = 160, most_height = 720;

const shell::WindowOptions menu_window = {
    .label = "tolvu-tray-menu",
    .title = "Tolvu · Tray menu",
    .page = "/tray-menu.html",
    .width = width,
    .height = 540,
    .visible = false,
    .decorated = false,
    .resizable = false,
    .above_others = true,
    .in_task_bar = false,
    .background = 0x111113,
};

}

// Stands after menu_window because the globals of one file are initialised in order.
const std::string Menu::window = menu_window.label;

// --- The icon

void Menu::show_icon() { shell.show_tray("Tolvu — your library, mods and friends"); }

void Menu::clicked(shell::TrayClick click) {
    if (click.button == shell::TrayClick::Button::left) return (void)windows::reveal_main_window(shell);
    auto at = std::pair(click.x, click.y);
    if (at == std::pair(0, 0)) at = shell.cursor().value_or(at);              // some panels do not know the place
    if (auto opened = open(at.first, at.second); !opened) {
        // open may have marked the menu open before it failed, and the next click would then close
        // it instead of opening it.
        close();
        windows::report_tray_error(shell, opened.error().text);
    }
}

// --- Opening and closing

Result<> Menu::open(int x, int y) {
    auto menu = TRY(state.lock());
    if (menu->is_open) {
        // close takes the lock itself, so it must be free by then.
        menu.release();
        close();
        return {};
    }
    // A new generation makes the tickets of earlier openings stale, and it is raised before the
    // page hears of this opening.
    ++menu->generation;
    menu->is_open = true;
    menu->x = x, menu->y = y;
    menu.release();

    // A window kept from an earlier click needs its page to ask again. Showing it is left to
    // present, once the height is known.
    if (shell.window(window)) shell.emit("tolvu-tray-refresh");
    else if (!shell.open_window(menu_window)) return fail("Could not create Tolvu’s tray menu.");
    return {};
}

void Menu::close() {
    // The window is hidden even when the state cannot be locked.
    if (auto menu = state.lock()) (*menu)->close();
    hide();
}

void Menu::hide() {
    if (!shell.window(window)) return;
    shell.hide(window);
    shell.emit("tolvu-tray-dismissed");
}

void Menu::lost_focus() {
    // A window not yet shown is left alone, or an opening that still waits for present would be
    // cancelled.
    if (auto menu = shell.window(window); menu && menu->visible) close();
}

// --- What the page asks

std::optional<Snapshot> Menu::look(std::chrono::milliseconds patience) {
    // The lock is tried before the time is looked at, so 0ms means a single attempt without
    // waiting.
    for (const auto last = steady_now() + patience;; std::this_thread::sleep_for(1ms)) {
        if (auto core = actions.store.try_lock()) {
            Snapshot now = take_snapshot(**core);
            now.plays_offline = actions.account && actions.account->check_offline_play(**core);
            // The store is free again before the updater is asked for its status.
            core->release();
            if (!actions.restart) return now;
            if (auto update = actions.restart->updates.status()) now.update = std::move(*update);
            return now;
        }
        if (steady_now() >= last) return std::nullopt;
    }
}

void Menu::refresh() {
    if (!state.read([](const State& menu) { return menu.is_open; }).value_or(false)) return;
    auto now = look(0ms);
    auto menu = state.lock();
    // The menu may have closed while the store was read. An equal snapshot sends nothing, so the
    // page does not fetch the same rows again.
    if (!now || !menu || !(*menu)->is_open || (*menu)->shown == now) return;
    (*menu)->shown = std::move(now);
    menu->release();
    shell.emit("tolvu-tray-refresh");
}

Result<Menu::Model> Menu::model() {
    if (!shell.window(window)) return fail("Tray window unavailable.");
    const auto now = look(250ms);
    if (!now) return fail("The library is busy. Reopen the tray menu.");
    auto menu = TRY(state.lock());
    menu->shown = now;
    return Model{.ticket = std::to_string(menu->generation), .active = menu->is_open, .signed_in = now->signed_in,
                 .offline = now->offline, .update = now->update, .rows = rows_for(*now)};
}

Result<> Menu::present(std::string_view ticket, std::uint32_t height) {
    const auto shown = shell.window(window);
    if (!shown) return fail("Tray window unavailable.");
    if (height < least_height || height > most_height) return fail("Invalid tray dimensions.");
    if (shown->visible && !shown->focused) {                  // the player is elsewhere
        close();
        return fail("This tray menu has closed.");
    }
    auto menu = TRY(state.lock());
    if (!menu->is_current(ticket)) return fail("This tray menu has closed.");
    const auto [x, y] = std::pair(menu->x, menu->y);
    menu.release();

    auto monitor = shell.monitor_at(x, y);
    if (!monitor) monitor = shell.primary_monitor();
    if (!monitor) return fail("Display unavailable.");
    shell.place(window, windows::place_menu(x, y, width, int(height), *monitor));
    shell.show(window);
    shell.focus(window);
    return {};
}

Result<> Menu::choose(std::string_view ticket, std::string_view wanted) {
    const auto now = TRY(model());
    if (!now.active || now.ticket != ticket) return fail("This tray menu has closed.");
    const auto is_offered = [&](const Row& row) { return row.enabled && !row.separator && row.id == wanted; };
    // A row with children cannot be chosen itself: "tolvu-recent" is refused, while
    // "tolvu-recent-openttd" passes if it is among the children.
    const bool is_available = std::ranges::any_of(now.rows, [&](const Row& row) {
        return row.children.empty() ? is_offered(row) : std::ranges::any_of(row.children, is_offered);
    });
    if (!is_available) return fail("That tray action is not currently available.");

    if (wanted == update_row) {                               // what comes of it shows in the menu
        // restart is set here: without it look leaves update empty, and rows_for then disables
        // this row.
        actions.restart->updates.check();
        shell.emit("tolvu-tray-refresh");
        return {};
    }
    // Comes before the closing, so that a failure leaves the menu open.
    if (wanted == restart_row) TRY(actions.restart->to_update());

    auto menu = TRY(state.lock());
    if (!menu->is_current(ticket)) return fail("This tray menu has closed.");          // by a click just before
    menu->close();
    menu.release();
    hide();
    actions.run(wanted);
    return {};
}

}
