/*
 * Shows a cursor's picture in a small popup window that follows the given position. The picture is
 * taken over only when the cursor changes; otherwise the window just moves.
 */
#include "shell_gtk/drawn_pointer.h"

namespace shell {

using Region = std::unique_ptr<cairo_region_t, FreedBy<cairo_region_destroy>>;

DrawnPointer::DrawnPointer() {
    // An empty input region lets clicks through to what lies beneath.
    const Region nowhere(cairo_region_create());
    gtk_widget_input_shape_combine_region(window, nowhere.get());
    gtk_widget_set_app_paintable(window, TRUE);
    auto drawn = +[](GtkWidget*, cairo_t* screen, DrawnPointer* self) -> gboolean {
        cairo_set_source_surface(screen, self->picture.get(), 0, 0);
        return cairo_paint(screen), TRUE;
    };
    g_signal_connect(window, "draw", G_CALLBACK(drawn), this);
}

void DrawnPointer::take_shape(GdkCursor* cursor) {
    // Holding a reference keeps the address from being reused, so show can tell cursors apart by
    // pointer.
    shape.reset(GDK_CURSOR(g_object_ref(cursor)));
    picture.reset(gdk_cursor_get_surface(cursor, &hot_x, &hot_y));
    if (!picture) return;
    double left, top, width, height;
    const std::unique_ptr<cairo_t, FreedBy<cairo_destroy>> all(cairo_create(picture.get()));
    // A fresh context's clip covers the whole picture and so gives its size.
    cairo_clip_extents(all.get(), &left, &top, &width, &height);
    gtk_window_resize(GTK_WINDOW(window), int(width), int(height));
    const Region outline(gdk_cairo_region_create_from_surface(picture.get()));
    gtk_widget_shape_combine_region(window, outline.get());
    gtk_widget_queue_draw(window);
}

void DrawnPointer::show(GdkCursor* cursor, int x, int y) {
    if (!cursor) cursor = usual.get();
    if (cursor && cursor != shape.get()) take_shape(cursor);
    if (!picture) return;
    // With the hot spot at 4, 3 and the pointer at 100, 50 the window goes to 96, 47.
    gtk_window_move(GTK_WINDOW(window), x - int(hot_x), y - int(hot_y));
    gtk_widget_show(window);
}

}
