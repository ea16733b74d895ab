#include "shell_gtk/tray.h"
#include "base/freed_by.h"
#include "shell/configuration.h"
#include <fmt/format.h>
#include <gdk/gdkx.h>
#include <unistd.h>

namespace shell {

namespace {

constexpr char watcher[] = "org.kde.StatusNotifierWatcher", watcher_path[] = "/StatusNotifierWatcher";
constexpr char description[] = R"xml(<node><interface name="org.kde.StatusNotifierItem">
    <property name="Category" type="s" access="read"/>
    <property name="Id" type="s" access="read"/>
    <property name="Title" type="s" access="read"/>
    <property name="Status" type="s" access="read"/>
    <property name="ItemIsMenu" type="b" access="read"/>
    <property name="IconPixmap" type="a(iiay)" access="read"/>
    <property name="ToolTip" type="(sa(iiay)ss)" access="read"/>
    <method name="Activate"><arg type="i" direction="in"/><arg type="i" direction="in"/></method>
    <method name="SecondaryActivate"><arg type="i" direction="in"/><arg type="i" direction="in"/></method>
    <method name="ContextMenu"><arg type="i" direction="in"/><arg type="i" direction="in"/></method>
</interface></node>)xml";

// The bus wants a picture's points as alpha, red, green, blue.
GVariant* picture(GdkPixbuf* icon) {
    GVariantBuilder pictures;
    g_variant_builder_init(&pictures, G_VARIANT_TYPE("a(iiay)"));
    if (icon) {
        int width = gdk_pixbuf_get_width(icon), height = gdk_pixbuf_get_height(icon), stride = gdk_pixbuf_get_rowstride(icon);
        const guchar* points = gdk_pixbuf_read_pixels(icon);
        std::string argb;
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                const guchar* point = points + y * stride + x * 4;
                for (int part : {3, 0, 1, 2}) argb += static_cast<char>(point[part]);
            }
        g_variant_builder_add(&pictures, "(ii@ay)", width, height,
                              g_variant_new_fixed_array(G_VARIANT_TYPE_BYTE, argb.data(), argb.size(), 1));
    }
    return g_variant_builder_end(&pictures);
}

// Whether a panel is there that takes windows. It may not have taken the icon yet.
bool has_panel_for_windows() {
    const int screen = gdk_x11_screen_get_screen_number(gdk_screen_get_default());
    Display* display = gdk_x11_get_default_xdisplay();
    const Atom panel = XInternAtom(display, fmt::format("_NET_SYSTEM_TRAY_S{}", screen).c_str(), False);
    return XGetSelectionOwner(display, panel) != None;
}

}

G_GNUC_BEGIN_IGNORE_DEPRECATIONS                              // nothing has taken its place for panels of this kind
Tray::Tray(std::string text, GdkPixbuf* picture, std::function<void(TrayClick)> handler)
    : tooltip(std::move(text)), icon(picture ? GDK_PIXBUF(g_object_ref(picture)) : nullptr),
      clicked(std::move(handler)),
      embedded(icon ? gtk_status_icon_new_from_pixbuf(icon.get()) : gtk_status_icon_new()) {
    gtk_status_icon_set_tooltip_text(embedded.get(), tooltip.c_str());
    gtk_status_icon_set_name(embedded.get(), identity.program.data());
    auto released = +[](GtkStatusIcon*, GdkEventButton* event, Tray* self) -> gboolean {
        if (event->button != GDK_BUTTON_PRIMARY && event->button != GDK_BUTTON_SECONDARY) return FALSE;
        const int scale = gdk_window_get_scale_factor(event->window);
        self->clicked({event->button == GDK_BUTTON_PRIMARY ? TrayClick::Button::left : TrayClick::Button::right,
                       static_cast<int>(event->x_root) * scale, static_cast<int>(event->y_root) * scale});
        return TRUE;
    };
    auto moved = +[](GtkStatusIcon*, GParamSpec*, Tray* self) { self->choose_way(); };
    g_signal_connect(embedded.get(), "button-release-event", G_CALLBACK(released), this);
    g_signal_connect(embedded.get(), "notify::embedded", G_CALLBACK(moved), this);
    watch_panels_on_bus();
}

bool Tray::is_shown() const { return item || gtk_status_icon_is_embedded(embedded.get()); }
G_GNUC_END_IGNORE_DEPRECATIONS

Tray::~Tray() {
    g_cancellable_cancel(end.get());
    g_signal_handlers_disconnect_by_data(embedded.get(), this);
    if (item) withdraw();
    if (watcher_name) g_bus_unwatch_name(watcher_name);
    if (host_signals) g_dbus_connection_signal_unsubscribe(bus.get(), host_signals);
}

void Tray::watch_panels_on_bus() {
    bus.reset(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
    if (!bus) return;
    auto appeared = [](GDBusConnection*, const char*, const char*, gpointer self) {
        static_cast<Tray*>(self)->ask_for_host();
    };
    auto vanished = [](GDBusConnection*, const char*, gpointer self) {
        static_cast<Tray*>(self)->has_host = false;
        static_cast<Tray*>(self)->choose_way();
    };
    auto told = [](GDBusConnection*, const char*, const char*, const char*, const char*, GVariant*, gpointer self) {
        static_cast<Tray*>(self)->ask_for_host();
    };
    watcher_name = g_bus_watch_name_on_connection(bus.get(), watcher, G_BUS_NAME_WATCHER_FLAGS_NONE, appeared, vanished,
                                                  this, nullptr);
    host_signals = g_dbus_connection_signal_subscribe(bus.get(), watcher, watcher, nullptr, watcher_path, nullptr,
                                                      G_DBUS_SIGNAL_FLAGS_NONE, told, this, nullptr);
}

void Tray::ask_for_host() {
    auto answered = [](GObject* bus, GAsyncResult* result, gpointer self) {
        GError* error = nullptr;
        g_autoptr(GVariant) answer = g_dbus_connection_call_finish(G_DBUS_CONNECTION(bus), result, &error);
        const bool is_over = g_error_matches(error, G_IO_ERROR, G_IO_ERROR_CANCELLED);
        g_clear_error(&error);
        if (is_over) return;
        g_autoptr(GVariant) value = nullptr;
        if (answer) g_variant_get(answer, "(v)", &value);
        static_cast<Tray*>(self)->has_host =
            value && g_variant_is_of_type(value, G_VARIANT_TYPE_BOOLEAN) && g_variant_get_boolean(value);
        static_cast<Tray*>(self)->choose_way();
    };
    g_dbus_connection_call(bus.get(), watcher, watcher_path, "org.freedesktop.DBus.Properties", "Get",
                           g_variant_new("(ss)", watcher, "IsStatusNotifierHostRegistered"), G_VARIANT_TYPE("(v)"),
                           G_DBUS_CALL_FLAGS_NO_AUTO_START, -1, end.get(), answered, this);
}

void Tray::choose_way() {
    const bool is_wanted = has_host && !has_panel_for_windows();
    if (is_wanted && !item) announce();
    if (!is_wanted && item) withdraw();
}

void Tray::announce() {
    static constexpr GDBusInterfaceVTable answers = {
        .method_call = [](GDBusConnection*, const char*, const char*, const char*, const char* method, GVariant* arguments,
                          GDBusMethodInvocation* call, gpointer self) {
            int x, y;
            g_variant_get(arguments, "(ii)", &x, &y);
            std::string_view name = method;
            if (name == "Activate") static_cast<Tray*>(self)->clicked({TrayClick::Button::left, x, y});
            if (name == "ContextMenu") static_cast<Tray*>(self)->clicked({TrayClick::Button::right, x, y});
            g_dbus_method_invocation_return_value(call, nullptr);
        },
        .get_property = [](GDBusConnection*, const char*, const char*, const char*, const char* property, GError**, gpointer data) {
            auto* self = static_cast<Tray*>(data);
            std::string_view name = property;
            if (name == "IconPixmap") return picture(self->icon.get());
            if (name == "ToolTip") return g_variant_new("(s@a(iiay)ss)", "", picture(nullptr), self->tooltip.c_str(), "");
            if (name == "ItemIsMenu") return g_variant_new_boolean(FALSE);
            if (name == "Category") return g_variant_new_string("ApplicationStatus");
            if (name == "Status") return g_variant_new_string("Active");
            return g_variant_new_string(name == "Id" ? identity.program.data() : identity.name.data());
        }};
    std::unique_ptr<GDBusNodeInfo, FreedBy<g_dbus_node_info_unref>> node(
        g_dbus_node_info_new_for_xml(description, nullptr));
    item = g_dbus_connection_register_object(bus.get(), "/StatusNotifierItem", node->interfaces[0], &answers, this,
                                             nullptr, nullptr);
    if (!item) return;

    // Panels forget the item with its name.
    auto acquired = [](GDBusConnection* bus, const char* name, gpointer) {
        g_dbus_connection_call(bus, watcher, watcher_path, watcher, "RegisterStatusNotifierItem",
                               g_variant_new("(s)", name), nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr,
                               nullptr);
    };
    const std::string name = fmt::format("org.kde.StatusNotifierItem-{}-1", getpid());
    item_name = g_bus_own_name_on_connection(bus.get(), name.c_str(), G_BUS_NAME_OWNER_FLAGS_NONE, acquired, nullptr,
                                             nullptr, nullptr);
}

void Tray::withdraw() {
    g_bus_unown_name(std::exchange(item_name, 0));
    g_dbus_connection_unregister_object(bus.get(), std::exchange(item, 0));
}

}
