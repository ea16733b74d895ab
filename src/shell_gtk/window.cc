#include "shell_gtk/window.h"
#include "base/freed_by.h"
#include "shell_gtk/desktop.h"
#include <algorithm>
#include <cmath>
#include <span>
#include <fmt/format.h>
#include <X11/Xatom.h>
#include <X11/extensions/Xfixes.h>
#include <X11/extensions/shape.h>
#include <gdk/gdkx.h>

namespace shell {

namespace {

using Region = std::unique_ptr<cairo_region_t, FreedBy<cairo_region_destroy>>;

struct Edge { std::string_view name; GdkWindowEdge edge; GtkAlign across, down; const char* cursor; };
constexpr Edge edges[] = {                                    // corners last: they lie above the sides
    {"North", GDK_WINDOW_EDGE_NORTH, GTK_ALIGN_FILL, GTK_ALIGN_START, "n-resize"},
    {"South", GDK_WINDOW_EDGE_SOUTH, GTK_ALIGN_FILL, GTK_ALIGN_END, "s-resize"},
    {"West", GDK_WINDOW_EDGE_WEST, GTK_ALIGN_START, GTK_ALIGN_FILL, "w-resize"},
    {"East", GDK_WINDOW_EDGE_EAST, GTK_ALIGN_END, GTK_ALIGN_FILL, "e-resize"},
    {"NorthWest", GDK_WINDOW_EDGE_NORTH_WEST, GTK_ALIGN_START, GTK_ALIGN_START, "nw-resize"},
    {"NorthEast", GDK_WINDOW_EDGE_NORTH_EAST, GTK_ALIGN_END, GTK_ALIGN_START, "ne-resize"},
    {"SouthWest", GDK_WINDOW_EDGE_SOUTH_WEST, GTK_ALIGN_START, GTK_ALIGN_END, "sw-resize"},
    {"SouthEast", GDK_WINDOW_EDGE_SOUTH_EAST, GTK_ALIGN_END, GTK_ALIGN_END, "se-resize"},
};

// A frameless window is sized by thin strips that lie over the page's border.
void add_edges(GtkWindow* frame, GtkOverlay* content) {
    constexpr int thickness = 5;
    for (const Edge& edge : edges) {
        GtkWidget* strip = gtk_event_box_new();
        gtk_event_box_set_visible_window(GTK_EVENT_BOX(strip), FALSE);
        gtk_widget_set_size_request(strip, thickness, thickness);
        gtk_widget_set_halign(strip, edge.across);
        gtk_widget_set_valign(strip, edge.down);
        auto realized = +[](GtkWidget* strip, const Edge* edge) {
            Ref<GdkCursor> cursor(gdk_cursor_new_from_name(gtk_widget_get_display(strip), edge->cursor));
            gdk_window_set_cursor(gtk_widget_get_window(strip), cursor.get());
        };
        auto pressed = +[](GtkWidget* strip, GdkEventButton* event, const Edge* edge) -> gboolean {
            auto* frame = GTK_WINDOW(gtk_widget_get_toplevel(strip));
            auto* floating = static_cast<Window*>(g_object_get_data(G_OBJECT(frame), "floating"));
            if (floating) return floating->grip(edge->edge), TRUE;
            gtk_window_begin_resize_drag(frame, edge->edge, static_cast<int>(event->button), static_cast<int>(event->x_root),
                                         static_cast<int>(event->y_root), event->time);
            return TRUE;
        };
        g_signal_connect_after(strip, "realize", G_CALLBACK(realized), const_cast<Edge*>(&edge));
        g_signal_connect(strip, "button-press-event", G_CALLBACK(pressed), const_cast<Edge*>(&edge));
        g_object_bind_property(frame, "is-maximized", strip, "visible", GBindingFlags(G_BINDING_SYNC_CREATE | G_BINDING_INVERT_BOOLEAN));
        gtk_overlay_add_overlay(content, strip);
    }
}

GdkRGBA colour_of(const WindowOptions& options) {
    const auto part = [&](int shift) { return ((options.background >> shift) & 0xff) / 255.0; };
    return {part(16), part(8), part(0), 1};
}

// What shows before the page does. Without both of them the window flashes in the theme's grey. A floating one draws its
// own ground: with one from here, compositors would take it for opaque.
void paint_background(const WindowOptions& options, GtkWindow* frame, WebKitWebView* view) {
    const GdkRGBA colour = colour_of(options);
    webkit_web_view_set_background_color(view, &colour);
    GtkCssProvider* style = gtk_css_provider_new();
    const std::string ground = options.floating ? "transparent" : fmt::format("#{:06x}", options.background);
    const std::string rule = fmt::format("window {{ background: {} }}", ground);
    gtk_css_provider_load_from_data(style, rule.c_str(), -1, nullptr);
    gtk_style_context_add_provider(gtk_widget_get_style_context(GTK_WIDGET(frame)), GTK_STYLE_PROVIDER(style), GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
    g_object_unref(style);
}

// Large enough for its page, but no larger than the screen on which it is about to open.
WindowOptions fit_to_screen(WindowOptions options) {
    int x, y;
    gdk_device_get_position(find_pointer(), nullptr, &x, &y);
    GdkRectangle work;
    gdk_monitor_get_workarea(gdk_display_get_monitor_at_point(gdk_display_get_default(), x, y), &work);
    const auto fit = [zoom = page_zoom()](int& length, int room) { length = std::min(int(std::lround(length * zoom)), room); };
    fit(options.width, work.width);
    fit(options.height, work.height);
    fit(options.least_width, work.width);
    fit(options.least_height, work.height);
    return options;
}

}

std::optional<GdkWindowEdge> find_edge(std::string_view name) {
    for (auto& edge : edges) if (edge.name == name) return edge.edge;
    return std::nullopt;
}

Window::Window(const WindowOptions& wanted, WebKitWebView* view, Listener& listener, HeldInput& input,
               std::function<void()> close)
    : options(fit_to_screen(wanted)), view(view),
      frame(GTK_WINDOW(
          gtk_window_new(options.floating || options.holds_input ? GTK_WINDOW_POPUP : GTK_WINDOW_TOPLEVEL))),
      listener(listener), input(input), close(std::move(close)) {
    const Ref<GtkWindowGroup> alone(gtk_window_group_new());  // a dialog holds up those of its parent's group
    gtk_window_group_add_window(alone.get(), frame);
    gtk_window_set_title(frame, options.title.c_str());
    gtk_window_set_decorated(frame, options.decorated);
    gtk_window_set_keep_above(frame, options.above_others);
    gtk_window_set_skip_taskbar_hint(frame, !options.in_task_bar);
    gtk_window_set_focus_on_map(frame, options.takes_focus);
    // Some window managers lift nothing but a dialog above the window that it belongs to, once that fills the screen.
    if (options.lies_over_others) gtk_window_set_type_hint(frame, GDK_WINDOW_TYPE_HINT_DIALOG);
    if (options.floating) {
        if (GdkVisual* visual = gdk_screen_get_rgba_visual(gtk_widget_get_screen(GTK_WIDGET(frame))))
            gtk_widget_set_visual(GTK_WIDGET(frame), visual);
        auto drawn = +[](GtkWidget*, cairo_t* screen, Window* self) -> gboolean { return self->draw_floating(screen), TRUE; };
        g_signal_connect(frame, "draw", G_CALLBACK(drawn), this);
    }
    paint_background(options, frame, view);

    GtkWidget* content = gtk_overlay_new();
    gtk_container_add(GTK_CONTAINER(content), GTK_WIDGET(view));
    gtk_container_add(GTK_CONTAINER(frame), content);
    if (options.resizable && !options.decorated) add_edges(frame, GTK_OVERLAY(content));
    connect_signals();

    resize(options.width, options.height);
    gtk_window_set_position(frame, GTK_WIN_POS_CENTER);
    gtk_widget_show_all(content);
    if (options.visible) gtk_widget_show(GTK_WIDGET(frame));
    else gtk_widget_realize(GTK_WIDGET(frame));               // a page can be measured before it shows
    if (options.floating) {
        g_object_set_data(G_OBJECT(frame), "floating", this);
        accept_clicks(false);
        end_ground(0);                                        // it covers nothing before its page is there
        gdk_window_set_shadow_width(gtk_widget_get_window(GTK_WIDGET(frame)), 0, 0, 0, 0);    // nor does it cast any
    }
}

Window::~Window() {
    g_signal_handlers_disconnect_by_data(frame, this);
    input.let_go(frame);
    gtk_widget_destroy(GTK_WIDGET(frame));
    if (press) gdk_event_free(press);
}

void Window::connect_signals() {
    auto closing = +[](GtkWidget*, GdkEvent*, Window* self) -> gboolean { return self->close(), TRUE; };
    auto activated = +[](GtkWindow* frame, GParamSpec*, Window* self) {
        self->listener.focused(self->options.label, gtk_window_is_active(frame));
    };
    auto configured = +[](GtkWidget*, GdkEvent*, Window* self) -> gboolean {
        self->wanted_size.reset();
        self->listener.placed(self->state());
        return FALSE;
    };
    auto pressed = +[](GtkWidget*, GdkEvent* event, Window* self) -> gboolean {
        if (self->press) gdk_event_free(self->press);
        self->press = gdk_event_copy(event);
        return FALSE;
    };
    // The desktop does not hear how the player goes to other programs while the keys are held.
    auto typed = +[](GtkWidget*, GdkEventKey* key, Window* self) -> gboolean {
        const bool is_tab = key->keyval == GDK_KEY_Tab || key->keyval == GDK_KEY_ISO_Left_Tab;
        if (!is_tab || !(key->state & GDK_MOD1_MASK)) return FALSE;
        self->input.hand_on_with_alt(key->hardware_keycode);
        self->hide();
        return TRUE;
    };
    if (options.holds_input) g_signal_connect(frame, "key-press-event", G_CALLBACK(typed), this);
    g_signal_connect(frame, "delete-event", G_CALLBACK(closing), this);
    g_signal_connect(frame, "notify::is-active", G_CALLBACK(activated), this);
    g_signal_connect(frame, "configure-event", G_CALLBACK(configured), this);
    g_signal_connect(view, "button-press-event", G_CALLBACK(pressed), this);
}

// While a key is down that the launcher listens for everywhere, the window seems to have lost the focus. The window
// manager knows better.
bool Window::has_focus() const {
    if (options.holds_input) return input.is_for(frame);
    if (gtk_window_is_active(frame)) return true;
    GdkWindow* root = gdk_screen_get_root_window(gtk_widget_get_screen(GTK_WIDGET(frame)));
    int length = 0;
    guchar* active = nullptr;
    gdk_property_get(root, gdk_atom_intern_static_string("_NET_ACTIVE_WINDOW"), GDK_NONE, 0, 4, FALSE, nullptr, nullptr,
                     &length, &active);
    const std::unique_ptr<guchar, FreedBy<g_free>> owner(active);
    return length >= int(sizeof(::Window)) && *reinterpret_cast<::Window*>(active) == number();
}

WindowState Window::state() const {
    GdkWindow* surface = gtk_widget_get_window(GTK_WIDGET(frame));
    auto is = [state = surface ? gdk_window_get_state(surface) : GdkWindowState()](GdkWindowState flag) { return (state & flag) != 0; };
    int scale = gtk_widget_get_scale_factor(GTK_WIDGET(frame)), x, y, width, height;
    gtk_window_get_position(frame, &x, &y);
    gtk_window_get_size(frame, &width, &height);
    if (wanted_size) std::tie(width, height) = *wanted_size;
    return {.label = options.label,
            .page = options.page,
            .title = gtk_window_get_title(frame),
            .visible = gtk_widget_get_visible(GTK_WIDGET(frame)) != 0,
            .focused = has_focus(),
            .minimised = is(GDK_WINDOW_STATE_ICONIFIED),
            .maximised = is(GDK_WINDOW_STATE_MAXIMIZED),
            .full_screen = is(GDK_WINDOW_STATE_FULLSCREEN),
            .place = {x * scale, y * scale, width * scale, height * scale},
            .decorated = options.decorated,
            .resizable = options.resizable,
            .above_others = options.above_others,
            .holds_input = options.holds_input,
            .accepts_clicks = options.floating ? std::optional(accepts_clicks) : std::nullopt};
}

void Window::resize(int width, int height) {
    GdkGeometry limits = {.min_width = options.least_width, .min_height = options.least_height};
    if (!options.resizable) limits = {.min_width = width, .min_height = height, .max_width = width, .max_height = height};
    gtk_window_set_geometry_hints(frame, nullptr, &limits, GdkWindowHints(GDK_HINT_MIN_SIZE | (options.resizable ? 0 : GDK_HINT_MAX_SIZE)));
    gtk_window_resize(frame, width, height);
    wanted_size = {width, height};
}

void Window::place(const Rectangle& place) {
    int scale = gtk_widget_get_scale_factor(GTK_WIDGET(frame));
    resize(place.width / scale, place.height / scale);
    gtk_window_move(frame, place.x / scale, place.y / scale);
    hidden_at.reset();
}

// The page would go on to show where the pointer was.
void Window::forget_pointer() {
    GdkWindow* surface = gtk_widget_get_window(GTK_WIDGET(view));
    GdkEvent* leave = gdk_event_new(GDK_LEAVE_NOTIFY);
    leave->crossing.window = GDK_WINDOW(g_object_ref(surface));
    leave->crossing.x = leave->crossing.y = -1;
    leave->crossing.detail = GDK_NOTIFY_NONLINEAR;
    gdk_event_set_device(leave, find_pointer());
    gtk_widget_event(GTK_WIDGET(view), leave);
    gdk_event_free(leave);
}

void Window::hide() {
    int x, y;
    gtk_window_get_position(frame, &x, &y);
    if (gtk_widget_get_visible(GTK_WIDGET(frame))) hidden_at = {x, y};
    input.let_go(frame);
    gtk_widget_hide(GTK_WIDGET(frame));
}

void Window::show() {
    // The window manager would put it in the middle again.
    if (auto last = std::exchange(hidden_at, std::nullopt)) gtk_window_move(frame, last->first, last->second);
    gtk_window_deiconify(frame);
    gtk_widget_show(GTK_WIDGET(frame));
    forget_pointer();
    if (options.holds_input) focus();
}

void Window::focus() {
    if (options.holds_input) {
        if (!gtk_widget_get_visible(GTK_WIDGET(frame))) return;               // it would hold them unseen
        gdk_window_raise(gtk_widget_get_window(GTK_WIDGET(frame)));
        return input.hold_for(frame, GTK_WIDGET(view));
    }
    gtk_window_present_with_time(frame, gdk_x11_get_server_time(gtk_widget_get_window(GTK_WIDGET(frame))));
}

std::uint64_t Window::number() const { return gdk_x11_window_get_xid(gtk_widget_get_window(GTK_WIDGET(frame))); }

void Window::lie_over(std::uint64_t foreign) {
    if (options.holds_input) return;                          // it lies over all of them
    under = foreign;
    Display* screen = gdk_x11_display_get_xdisplay(gtk_widget_get_display(GTK_WIDGET(frame)));
    if (under) XSetTransientForHint(screen, number(), under);
    else XDeleteProperty(screen, number(), XA_WM_TRANSIENT_FOR);
}

bool Window::accept_clicks(bool on) {
    if (!options.floating) return false;
    const Region nowhere(cairo_region_create());
    gtk_widget_input_shape_combine_region(GTK_WIDGET(frame), on ? nullptr : nowhere.get());
    accepts_clicks = on;
    if (on) end_ground(uncut);
    else gtk_widget_queue_draw(GTK_WIDGET(frame));
    return true;
}

void Window::set_ground(double opacity) {
    ground = opacity;
    gtk_widget_queue_draw(GTK_WIDGET(frame));
}

// A web view without a graphics card draws over its old picture, where a transparent page would leave traces. So the
// page is opaque, and whatever has the background's colour becomes transparent here.
void Window::draw_floating(cairo_t* screen) {
    const int scale = gtk_widget_get_scale_factor(GTK_WIDGET(frame));
    const int width = gtk_widget_get_allocated_width(GTK_WIDGET(frame)) * scale;
    const int height = gtk_widget_get_allocated_height(GTK_WIDGET(frame)) * scale;
    const std::unique_ptr<cairo_surface_t, FreedBy<cairo_surface_destroy>> picture(
        cairo_image_surface_create(CAIRO_FORMAT_ARGB32, width, height));
    cairo_surface_set_device_scale(picture.get(), scale, scale);
    const std::unique_ptr<cairo_t, FreedBy<cairo_destroy>> page(cairo_create(picture.get()));
    const GdkRGBA nothing = colour_of(options);               // until the page has drawn itself
    gdk_cairo_set_source_rgba(page.get(), &nothing);
    cairo_paint(page.get());
    gtk_container_propagate_draw(GTK_CONTAINER(frame), gtk_bin_get_child(GTK_BIN(frame)), page.get());
    cairo_surface_flush(picture.get());

    auto part = [](std::uint32_t colour, int shift) { return int(colour >> shift & 0xff); };
    unsigned char* row = cairo_image_surface_get_data(picture.get());
    int written = 0;                                          // rows, down to the last with something on it
    for (int y = 0; y < height; ++y, row += cairo_image_surface_get_stride(picture.get()))
        for (auto& pixel : std::span(reinterpret_cast<std::uint32_t*>(row), std::size_t(width))) {
            int difference = 0;
            for (int shift : {0, 8, 16})
                difference = std::max(difference, std::abs(part(pixel, shift) - part(options.background, shift)));
            if (difference) written = y + 1;
            constexpr double whole = 12;                      // black stands out from a dark ground too
            const double opacity = ground + (1 - ground) * std::min(1., difference / whole);
            std::uint32_t faded = std::uint32_t(255 * opacity) << 24;
            for (int shift : {0, 8, 16}) faded |= std::uint32_t(part(pixel, shift) * opacity) << shift;
            pixel = faded;
        }
    cairo_surface_mark_dirty(picture.get());
    constexpr int margin = 10;
    const int end = accepts_clicks ? height : written ? written / scale + margin : 0;
    cairo_set_operator(screen, CAIRO_OPERATOR_SOURCE);
    cairo_set_source_rgba(screen, 0, 0, 0, 0);
    cairo_paint(screen);
    cairo_set_source_surface(screen, picture.get(), 0, 0);
    cairo_rectangle(screen, 0, 0, width, end);
    cairo_fill(screen);
    if (!accepts_clicks) end_ground(end * scale);
}

// Without a compositor nothing is transparent, and an empty ground would hide the game. GTK knows nothing of the cut, or it
// would not draw what the page writes below.
void Window::end_ground(int height) {
    if (gdk_screen_is_composited(gtk_widget_get_screen(GTK_WIDGET(frame)))) height = uncut;
    if (std::exchange(ground_height, height) == height) return;
    Display* screen = gdk_x11_display_get_xdisplay(gtk_widget_get_display(GTK_WIDGET(frame)));
    XRectangle shown = {0, 0, SHRT_MAX, static_cast<unsigned short>(height)};
    const XserverRegion region = height == uncut ? None : XFixesCreateRegion(screen, &shown, 1);
    XFixesSetWindowShapeRegion(screen, number(), ShapeBounding, 0, 0, region);
    if (region) XFixesDestroyRegion(screen, region);
}

void Window::toggle_inspector() {
    WebKitWebInspector* inspector = webkit_web_view_get_inspector(view);
    if (webkit_web_inspector_get_web_view(inspector)) return webkit_web_inspector_close(inspector);
    webkit_settings_set_enable_developer_extras(webkit_web_view_get_settings(view), TRUE);
    webkit_web_inspector_show(inspector);
}

void Window::drag(std::optional<GdkWindowEdge> edge) {
    GdkWindow* surface = gtk_widget_get_window(GTK_WIDGET(frame));
    GdkModifierType held;
    gdk_window_get_device_position(surface, find_pointer(), nullptr, nullptr, &held);
    if (!press || !(held & GDK_BUTTON1_MASK)) return;

    // The window manager takes the pointer now, so the page would never hear of the button's release.
    GdkEvent* release = std::exchange(press, nullptr);
    release->type = GDK_BUTTON_RELEASE;
    gtk_widget_event(GTK_WIDGET(view), release);
    gdk_event_free(release);
    if (options.floating) return grip(edge);
    int x, y;
    gdk_device_get_position(find_pointer(), nullptr, &x, &y);
    if (edge) gtk_window_begin_resize_drag(frame, *edge, GDK_BUTTON_PRIMARY, x, y, gdk_x11_get_server_time(surface));
    else gtk_window_begin_move_drag(frame, GDK_BUTTON_PRIMARY, x, y, gdk_x11_get_server_time(surface));
}

void Window::grip(std::optional<GdkWindowEdge> edge) {
    gripped.edge = edge;
    gdk_device_get_position(find_pointer(), nullptr, &gripped.x, &gripped.y);
    gtk_window_get_position(frame, &gripped.place.x, &gripped.place.y);
    gtk_window_get_size(frame, &gripped.place.width, &gripped.place.height);
    auto follow = [](GtkWidget*, GdkFrameClock*, gpointer self) -> gboolean { return static_cast<Window*>(self)->follow_pointer(); };
    gtk_widget_add_tick_callback(GTK_WIDGET(frame), follow, this, nullptr);
}

// False once the button is up.
bool Window::follow_pointer() {
    int x, y;
    GdkModifierType held;
    gdk_device_get_position(find_pointer(), nullptr, &x, &y);
    gdk_window_get_device_position(gtk_widget_get_window(GTK_WIDGET(frame)), find_pointer(), nullptr, nullptr, &held);
    const int right = x - gripped.x, down = y - gripped.y;
    GdkRectangle place = gripped.place;
    if (!gripped.edge) place.x += right, place.y += down;
    else {
        const auto edge = std::ranges::find(edges, *gripped.edge, &Edge::edge);
        auto stretch = [](GtkAlign side, int by, int least, int& start, int& length) {
            const int wanted = length + (side == GTK_ALIGN_START ? -by : side == GTK_ALIGN_END ? by : 0);
            const int now = std::max(wanted, least);
            if (side == GTK_ALIGN_START) start += length - now;
            length = now;
        };
        stretch(edge->across, right, options.least_width, place.x, place.width);
        stretch(edge->down, down, options.least_height, place.y, place.height);
        gtk_window_resize(frame, place.width, place.height);
    }
    gtk_window_move(frame, place.x, place.y);
    return (held & GDK_BUTTON1_MASK) != 0;
}

}
