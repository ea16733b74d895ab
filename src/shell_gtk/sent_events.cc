#include "shell_gtk/sent_events.h"
#include "shell_gtk/desktop.h"
#include <algorithm>

namespace shell {

using platform::HeldDevices;

namespace {

GdkDevice* find_keyboard() {
    return gdk_seat_get_keyboard(find_seat());
}

// `part` is the type's own part of an event, which `complete` fills in.
void send(GtkWidget* to, GdkDevice* from, GdkEventType type, auto GdkEvent::*part, auto complete) {
    GdkEvent* event = gdk_event_new(type);
    auto& its = event->*part;
    its.window = GDK_WINDOW(g_object_ref(gtk_widget_get_window(to)));
    complete(its);
    gdk_event_set_device(event, from);
    gtk_main_do_event(event);
    gdk_event_free(event);
}

}

void send_focus(GtkWindow* frame, bool on) {
    send(GTK_WIDGET(frame), find_keyboard(), GDK_FOCUS_CHANGE, &GdkEvent::focus_change, [&](auto& its) { its.in = on; });
}

void send_key(GtkWindow* frame, const HeldDevices::Event& event) {
    const auto type = event.is_pressed ? GDK_KEY_PRESS : GDK_KEY_RELEASE;
    send(GTK_WIDGET(frame), find_keyboard(), type, &GdkEvent::key, [&](auto& its) {
        its.time = event.time;
        its.state = event.held;
        its.hardware_keycode = guint16(event.code);
        its.group = event.layout;
        gdk_keymap_translate_keyboard_state(gdk_keymap_get_for_display(gdk_display_get_default()), event.code,
                                            GdkModifierType(event.held), event.layout, &its.keyval, nullptr, nullptr,
                                            nullptr);
    });
}

void send_mouse(GtkWidget* page, const HeldDevices::Event& event, DrawnPointer& pointer) {
    GdkWindow* surface = gtk_widget_get_window(page);
    const int scale = gdk_window_get_scale_factor(surface);
    int left, top;
    gdk_window_get_origin(surface, &left, &top);
    const double x = double(event.x) / scale, y = double(event.y) / scale;
    pointer.show(gdk_window_get_cursor(surface), int(x), int(y));

    const auto send_part = [&](GdkEventType type, auto GdkEvent::*part, auto complete) {
        send(page, find_pointer(), type, part, [&](auto& its) {
            its.time = event.time;
            its.state = event.held;
            its.x = x - left, its.y = y - top, its.x_root = x, its.y_root = y;
            complete(its);
        });
    };
    constexpr std::pair<std::uint32_t, GdkScrollDirection> wheels[] = {
        {4, GDK_SCROLL_UP}, {5, GDK_SCROLL_DOWN}, {6, GDK_SCROLL_LEFT}, {7, GDK_SCROLL_RIGHT}};
    const auto wheel = std::ranges::find(wheels, event.code, &std::pair<std::uint32_t, GdkScrollDirection>::first);
    if (!event.is_pressed && !event.is_released) send_part(GDK_MOTION_NOTIFY, &GdkEvent::motion, [](auto&) {});
    else if (wheel == std::end(wheels))
        send_part(event.is_pressed ? GDK_BUTTON_PRESS : GDK_BUTTON_RELEASE, &GdkEvent::button,
                  [&](auto& its) { its.button = event.code; });
    else if (event.is_pressed)
        send_part(GDK_SCROLL, &GdkEvent::scroll, [&](auto& its) { its.direction = wheel->second; });
}

}
