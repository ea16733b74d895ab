#include "shell_gtk/held_input.h"
#include "base/clock.h"
#include "shell_gtk/desktop.h"
#include <algorithm>
#include <glib-unix.h>
#include <span>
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

GdkSeat* seat() { return gdk_display_get_default_seat(gdk_display_get_default()); }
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
    if (devices && devices->holds(keyboard)) say_focus(false);
    frame = nullptr;
}

void HeldInput::give_back() {
    is_held = false;
    if (timer) g_source_remove(std::exchange(timer, 0));
    close_devices();
    if (std::exchange(grabbed, GDK_SEAT_CAPABILITY_NONE)) gdk_seat_ungrab(seat());
    if (keeper) gdk_window_destroy(std::exchange(keeper, nullptr));
    gdk_display_flush(gdk_display_get_default());
}

void HeldInput::hand_on_with_alt(unsigned key) {
    forget_frame();
    give_back();
    // Each up first: another press of a key that is down counts for nothing. A keyboard that was held by itself has told
    // nobody of its Alt.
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
    const bool is_down = is_any_down();
    if (!frame) return is_down && steady_now() < end_of_patience ? look_in(soon) : give_back();

    const bool is_menu_open = gtk_grab_get_current();         // it takes them over, and leaves none behind
    if (!gtk_window_is_active(frame) && !is_menu_open) is_held = false;
    const bool is_used = steady_now() - last_used < time_to_lock;
    // A game that has the keys for itself leaves none to what locks the screen, so there is nothing to give back.
    const bool is_wanted = !devices || !devices->holds(keyboard);
    if (is_held && !is_used && is_wanted) rest();
    if (!is_held && !is_down && is_used && !is_covered()) is_held = take();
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
    const auto done = gdk_seat_grab(seat(), surface, wanted, TRUE, nullptr, nullptr, nullptr, nullptr);
    if (done == GDK_GRAB_SUCCESS) grabbed = wanted;
    return done == GDK_GRAB_SUCCESS;
}

// A game may have the pointer or the keys for itself, and again and again. Then their devices are taken from it.
bool HeldInput::take() {
    GdkWindow* surface = gtk_widget_get_window(GTK_WIDGET(frame));
    if ((!devices || is_resting) && grab(surface, GDK_SEAT_CAPABILITY_ALL)) return close_devices(), true;
    const bool has_keys = grab(surface, GDK_SEAT_CAPABILITY_KEYBOARD);
    if (is_resting) close_devices();
    if (!devices) open_devices();
    const auto now = look_at_pointer();
    if (!devices->holds(mouse)) devices->hold(mouse, now.x, now.y);
    if (!pointer) pointer.emplace();
    if (!has_keys && !devices->holds(keyboard)) devices->hold(keyboard);
    if (!has_keys) say_focus(true);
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
        if (frame && is_resting && !gtk_window_is_active(frame)) say_focus(true);
        if (frame) pass_on(*event);
        if (!devices) return;                                 // that was the end
    }
}

// The desktop tells no window of what comes this way, nor that it has the keys.
void HeldInput::say_focus(bool on) {
    GdkEvent* change = gdk_event_new(GDK_FOCUS_CHANGE);
    change->focus_change.window = GDK_WINDOW(g_object_ref(gtk_widget_get_window(GTK_WIDGET(frame))));
    change->focus_change.in = on;
    gdk_event_set_device(change, gdk_seat_get_keyboard(seat()));
    gtk_main_do_event(change);
    gdk_event_free(change);
}

void HeldInput::pass_on_key(const HeldDevices::Event& event) {
    GdkEvent* key = gdk_event_new(event.is_pressed ? GDK_KEY_PRESS : GDK_KEY_RELEASE);
    key->key.window = GDK_WINDOW(g_object_ref(gtk_widget_get_window(GTK_WIDGET(frame))));
    key->key.time = event.time;
    key->key.state = event.held;
    key->key.hardware_keycode = guint16(event.code);
    key->key.group = event.layout;
    gdk_keymap_translate_keyboard_state(gdk_keymap_get_for_display(gdk_display_get_default()), event.code,
                                        GdkModifierType(event.held), event.layout, &key->key.keyval, nullptr, nullptr,
                                        nullptr);
    gdk_event_set_device(key, gdk_seat_get_keyboard(seat()));
    gtk_main_do_event(key);
    gdk_event_free(key);
}

void HeldInput::pass_on(const HeldDevices::Event& event) {
    if (event.kind == keyboard) return pass_on_key(event);
    if (!pointer) return;                                     // the window has only just come back
    GdkWindow* surface = gtk_widget_get_window(page);
    const int scale = gdk_window_get_scale_factor(surface);
    int left, top;
    gdk_window_get_origin(surface, &left, &top);
    const double root_x = double(event.x) / scale, root_y = double(event.y) / scale;
    const double x = root_x - left, y = root_y - top;
    pointer->show(gdk_window_get_cursor(surface), int(root_x), int(root_y));

    constexpr std::pair<std::uint32_t, GdkScrollDirection> wheels[] = {
        {4, GDK_SCROLL_UP}, {5, GDK_SCROLL_DOWN}, {6, GDK_SCROLL_LEFT}, {7, GDK_SCROLL_RIGHT}};
    const auto wheel = std::ranges::find(wheels, event.code, &std::pair<std::uint32_t, GdkScrollDirection>::first);
    const auto send = [&](GdkEventType type, auto GdkEvent::*part, auto complete) {
        GdkEvent* made = gdk_event_new(type);
        auto& its = made->*part;
        its.window = GDK_WINDOW(g_object_ref(surface));
        its.time = event.time;
        its.x = x, its.y = y, its.x_root = root_x, its.y_root = root_y;
        its.state = event.held;
        complete(its);
        gdk_event_set_device(made, find_pointer());
        gtk_main_do_event(made);
        gdk_event_free(made);
    };
    if (!event.is_pressed && !event.is_released) return send(GDK_MOTION_NOTIFY, &GdkEvent::motion, [](auto&) {});
    if (wheel == std::end(wheels))
        return send(event.is_pressed ? GDK_BUTTON_PRESS : GDK_BUTTON_RELEASE, &GdkEvent::button,
                    [&](auto& its) { its.button = event.code; });
    if (event.is_pressed)
        send(GDK_SCROLL, &GdkEvent::scroll, [&](auto& its) { its.direction = wheel->second; });
}

}
