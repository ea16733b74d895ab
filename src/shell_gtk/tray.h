#pragma once
#include "shell/shell.h"
#include "shell_gtk/ref.h"
#include <gtk/gtk.h>

namespace shell {

// The icon beside the clock. Panels take it in one of two ways: as a small window inside them, or by drawing an object
// on the session bus themselves. Panels may come and go; each gets the icon in one way only, the first where it knows
// both.
class Tray {
public:
    Tray(std::string tooltip, GdkPixbuf* icon, std::function<void(TrayClick)> clicked);
    ~Tray();
    Tray(const Tray&) = delete;
    bool is_shown() const;

private:
    void watch_panels_on_bus();
    void ask_for_host();
    void choose_way();
    void announce();
    void withdraw();

    const std::string tooltip;
    const Ref<GdkPixbuf> icon;
    const std::function<void(TrayClick)> clicked;
    Ref<GtkStatusIcon> embedded;

    Ref<GDBusConnection> bus;
    Ref<GCancellable> end{g_cancellable_new()};               // of what was asked on the bus
    guint watcher_name = 0, host_signals = 0;                 // watched
    bool has_host = false;                                    // some panel draws objects of the bus
    guint item = 0, item_name = 0;                            // the announced object
};

}
