#pragma once
#include "shell/shell.h"
#include "shell_gtk/ref.h"
#include <gtk/gtk.h>

namespace shell {

// The icon beside the clock. Panels take it in one of two ways; this is the one that the running panel knows.
class Tray {
public:
    ~Tray();
    // False when there is no panel that takes icons.
    bool show(const std::string& tooltip, GdkPixbuf* icon, std::function<void(TrayClick)> clicked);

private:
    bool embed();                                             // a small window inside the panel
    bool announce();                                          // an object on the session bus, which the panel draws

    std::string tooltip;
    Ref<GdkPixbuf> icon;
    std::function<void(TrayClick)> clicked;
    Ref<GtkStatusIcon> embedded;
    guint watch = 0;
};

}
