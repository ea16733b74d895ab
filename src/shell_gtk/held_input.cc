#include "shell_gtk/held_input.h"
#include "base/clock.h"
#include "shell_gtk/desktop.h"
#include "shell_gtk/sent_events.h"
#include <algorithm>
#include <glib-unix.h>
#include <span>
#include <utility>
#include <X11/extensions/XTest.h>
#include <gdk/gdkx.h>

namespace shell {

using namespace std::chrono_literals;
using platform::HeldDevices;
using enum HeldDevices::Kind;

namespace {

constexpr unsigned soon = 10, later = 100;                    // milliseconds
constexpr auto time_to_lock = 60s;                            // without a key or a movement
// A key that seems to stay down, as after a change of the console, must not keep them from the game.
constexpr auto patience = 2s;

Display* screen() { return gdk_x11_get_default_xdisplay(); }
::Window number_of(GtkWindow* window) { return gdk_x11_window_get_xid(gtk_widget_get_window(GTK_WIDGET(window))); }

struct Pointer { int x = 0, y = 0; unsigned held = 0; };
Pointer look_at_pointer() {
    ::Window ignored;
    int inside;
    Pointer now;
    XQueryPointer(screen(), gdk_x11_get_default_root_xwindow(), &ignored, &ignored, &now.x, &now.y, &inside, &inside,
                  &now.held);
    return now;
}

bool is_within(const XWindowAttributes& inner, const XWindowAttributes& outer) {
    return inner.x >= outer.x && inner.y >= outer.y && inner.x + inner.width <= outer.x + outer.width &&
           inner.y + inner.height <= outer.y + outer.height;
}

// Off the screen: it keeps what is held while no window of ours shows.
GdkWindow* make_keeper() {
    GdkWindowAttr wanted = {};
    wanted.x = wanted.y = -10;
    wanted.width = wanted.height = 1;
    wanted.wclass = GDK_INPUT_ONLY;
    wanted.window_type = GDK_WINDOW_TEMP;
    wanted.override_redirect = TRUE;
    GdkWindow* made = gdk_window_new(gdk_get_default_root_window(), &wanted, GDK_WA_X | GDK_WA_Y | GDK_WA_NOREDIR);
    gdk_window_show(made);
    return made;
}

}

void HeldInput::hold_for(GtkWindow* window, GtkWidget* its_page) {
    if (frame == window) return;
    frame = window;
    page = its_page;
    last_used = steady_now();
    if (has_hung.exchange(false)) give_back();                // what was cut off is of no use to this one
    is_held = false;                                          // what is still kept for nobody becomes this one's
    look_in(soon);
}

void HeldInput::let_go(const GtkWindow* window) {
    if (!frame || frame != window) return;
    forget_frame();
    pointer.reset();
    if (!is_held) return give_back();
    if (!keeper) keeper = make_keeper();
    if (grabbed) grab(keeper, grabbed);
    end_of_patience = steady_now() + patience;
    look_in(soon);
}

void HeldInput::forget_frame() {
    if (devices && devices->holds(keyboard)) send_focus(frame, false);
    frame = nullptr;
}

void HeldInput::give_back() {
    is_held = false;
    watch.stop();
    if (timer) g_source_remove(std::exchange(timer, 0));
    close_devices();
    if (std::exchange(grabbed, GDK_SEAT_CAPABILITY_NONE)) gdk_seat_ungrab(find_seat());
    if (keeper) gdk_window_destroy(std::exchange(keeper, nullptr));
    gdk_display_flush(gdk_display_get_default());
}

void HeldInput::hand_on_with_alt(unsigned key) {
    forget_frame();
    give_back();
    // Each up first: another press of a key that is down counts for nothing. A keyboard that was held by itself has
    // told nobody of its Alt.
    const auto press = [](unsigned code) {
        for (const Bool is_down : {False, True}) XTestFakeKeyEvent(screen(), code, is_down, CurrentTime);
    };
    const unsigned alt = look_at_pointer().held & Mod1Mask ? 0 : XKeysymToKeycode(screen(), XK_Alt_L);
    if (alt) press(alt);
    press(key);
    for (const unsigned code : {key, alt}) if (code) XTestFakeKeyEvent(screen(), code, False, CurrentTime);
    gdk_display_flush(gdk_display_get_default());
}

void HeldInput::look_in(unsigned milliseconds) {
    if (timer) g_source_remove(timer);
    auto look = [](gpointer self) -> gboolean {
        static_cast<HeldInput*>(self)->timer = 0;
        return static_cast<HeldInput*>(self)->look(), G_SOURCE_REMOVE;
    };
    timer = g_timeout_add(milliseconds, look, this);
}

void HeldInput::look() {
    ++looks;
    if (has_hung.exchange(false) && frame) {                  // the window is gone from the screen
        gtk_widget_hide(GTK_WIDGET(frame));
        forget_frame();
        return give_back();
    }
    if (is_resting) hear_devices();                           // before they may be closed
    const bool is_down = is_any_down();
    if (!frame) return is_down && steady_now() < end_of_patience ? look_in(soon) : give_back();

    const bool is_menu_open = gtk_grab_get_current();         // it takes them over, and leaves none behind
    if (!gtk_window_is_active(frame) && !is_menu_open) is_held = false;
    const bool is_used = steady_now() - last_used < time_to_lock;
    // A game that has the keys for itself leaves none to what locks the screen, so there is nothing to give back.
    const bool is_wanted = !devices || !devices->holds(keyboard);
    if (is_held && !is_used && is_wanted) rest();
    if (!is_held && !is_down && is_used && !is_covered()) {
        watch.stop();
        is_held = take();
    }
    if (frame && (is_held || is_resting) && !watch.running()) watch_over();
    look_in(is_down && !is_held ? soon : later);
}

bool HeldInput::is_any_down() {
    char keys[32];
    XQueryKeymap(screen(), keys);
    constexpr unsigned buttons = Button1Mask | Button2Mask | Button3Mask | Button4Mask | Button5Mask;
    const auto now = look_at_pointer();
    const bool is_down = std::ranges::any_of(keys, [](char eight) { return eight != 0; }) || now.held & buttons ||
                         (devices && devices->is_any_down());
    const std::pair place(now.x, now.y);
    if (std::exchange(pointer_at, place) != place || is_down) last_used = steady_now();
    return is_down;
}

// By a locked screen, say. What is typed there is nothing for us, and taking devices would get it.
bool HeldInput::is_covered() const {
    ::Window ignored, *all = nullptr;
    unsigned count = 0;
    XWindowAttributes own = {}, other = {};
    gdk_x11_display_error_trap_push(gdk_display_get_default());              // any window may go meanwhile
    XGetWindowAttributes(screen(), number_of(frame), &own);
    XQueryTree(screen(), gdk_x11_get_default_root_xwindow(), &ignored, &ignored, &all, &count);
    const std::unique_ptr<::Window, FreedBy<XFree>> owner(all);
    const std::span stack(all, count);                        // the uppermost last
    const auto above = std::ranges::find(stack, number_of(frame));
    const bool is_covered = std::any_of(above, stack.end(), [&](::Window window) {
        if (gdk_x11_window_lookup_for_display(gdk_display_get_default(), window)) return false;
        return XGetWindowAttributes(screen(), window, &other) && other.map_state == IsViewable && is_within(own, other);
    });
    gdk_x11_display_error_trap_pop_ignored(gdk_display_get_default());
    return is_covered;
}

bool HeldInput::grab(GdkWindow* surface, GdkSeatCapabilities wanted) {
    const auto done = gdk_seat_grab(find_seat(), surface, wanted, TRUE, nullptr, nullptr, nullptr, nullptr);
    if (done == GDK_GRAB_SUCCESS) grabbed = wanted;
    return done == GDK_GRAB_SUCCESS;
}

// A game may have the pointer or the keys for itself, and again and again. Then their devices are taken from it.
bool HeldInput::take() {
    GdkWindow* surface = gtk_widget_get_window(GTK_WIDGET(frame));
    if ((!devices || is_resting) && grab(surface, GDK_SEAT_CAPABILITY_ALL)) return close_devices(), true;
    const bool has_keys = grab(surface, GDK_SEAT_CAPABILITY_KEYBOARD);
    if (is_resting && !has_keys && is_any_down()) return false;               // the next key has come already
    if (is_resting) close_devices();
    if (!devices) open_devices();
    const auto now = look_at_pointer();
    if (!devices->holds(mouse)) devices->hold(mouse, now.x, now.y);
    if (!pointer) pointer.emplace();
    if (!has_keys && !devices->holds(keyboard)) devices->hold(keyboard);
    if (!has_keys) send_focus(frame, true);
    const bool is_done = has_keys || devices->holds(keyboard);
    hear_devices();                                           // what came with the answers
    return is_done && frame;
}

// What is pressed next would go to the game, which the player does not see.
void HeldInput::rest() {
    give_back();
    open_devices().await_key();
    is_resting = true;
}

// Who hangs with all keys and the whole screen would leave the player nothing, not even another program. The server takes
// what a window holds once that is hidden.
void HeldInput::watch_over() {
    if (!keeper) keeper = make_keeper();                      // by then it may have them
    const auto next = xcb_window_t(gdk_x11_window_get_xid(keeper));
    watch.start("tolvu-held-keys", [this, next, window = xcb_window_t(number_of(frame))](std::stop_token stop) {
        constexpr int most = 5;                               // seconds
        unsigned last = looks;
        int silent = 0;
        for (Bell nobody; silent < most; last = looks) {
            if (!nobody.wait(stop, 1s)) return;
            silent = looks == last ? silent + 1 : 0;
        }
        has_hung = true;
        const platform::X11Connection x;
        for (const auto holder : {window, next}) xcb_unmap_window(x, holder);
        xcb_flush(x);
        if (devices) devices->cut_off();
    });
}

HeldDevices& HeldInput::open_devices() {
    devices.emplace();
    auto heard = [](gint, GIOCondition, gpointer self) -> gboolean {
        return static_cast<HeldInput*>(self)->hear_devices(), G_SOURCE_CONTINUE;
    };
    hearing = g_unix_fd_add(devices->descriptor(), G_IO_IN, heard, this);
    return *devices;
}

void HeldInput::close_devices() {
    if (hearing) g_source_remove(std::exchange(hearing, 0));
    pointer.reset();
    devices.reset();
    is_resting = false;
}

void HeldInput::hear_devices() {
    while (const auto event = devices->next()) {
        last_used = steady_now();
        if (frame && is_resting && !gtk_window_is_active(frame)) send_focus(frame, true);
        if (frame && event->kind == keyboard) send_key(frame, *event);
        else if (frame && pointer) send_mouse(page, *event, *pointer);        // none: the window has only just come back
        if (!devices) return;                                 // that was the end
    }
}

}
