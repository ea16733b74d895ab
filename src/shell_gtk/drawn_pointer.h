#pragma once
#include "base/freed_by.h"
#include "shell_gtk/ref.h"
#include <gtk/gtk.h>

namespace shell {

// A pointer for mice that move none of the screen's own.
class DrawnPointer {
public:
    DrawnPointer();
    ~DrawnPointer() { gtk_widget_destroy(window); }
    DrawnPointer(const DrawnPointer&) = delete;
    void show(GdkCursor* cursor, int x, int y);               // null: the usual one

private:
    void take_shape(GdkCursor* cursor);

    GtkWidget* const window = gtk_window_new(GTK_WINDOW_POPUP);
    const Ref<GdkCursor> usual{gdk_cursor_new_from_name(gtk_widget_get_display(window), "default")};
    Ref<GdkCursor> shape;
    std::unique_ptr<cairo_surface_t, FreedBy<cairo_surface_destroy>> picture;
    double hot_x = 0, hot_y = 0;                              // what of it points
};

}
