#include "shell_gtk/tray.h"
#include "shell/configuration.h"
#include <fmt/format.h>
#include <gdk/gdkx.h>
#include <unistd.h>

namespace shell {

namespace {

constexpr char watcher[] = "org.kde.StatusNotifierWatcher", item_path[] = "/StatusNotifierItem";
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

}

Tray::~Tray() { if (watch) g_bus_unwatch_name(watch); }

bool Tray::show(const std::string& text, GdkPixbuf* picture, std::function<void(TrayClick)> handler) {
    tooltip = text;
    icon.reset(picture ? GDK_PIXBUF(g_object_ref(picture)) : nullptr);
    clicked = std::move(handler);
    return embed() || announce();
}

bool Tray::embed() {
    Display* display = gdk_x11_get_default_xdisplay();
    std::string panel = fmt::format("_NET_SYSTEM_TRAY_S{}", gdk_x11_screen_get_screen_number(gdk_screen_get_default()));
    if (XGetSelectionOwner(display, XInternAtom(display, panel.c_str(), False)) == None) return false;
    G_GNUC_BEGIN_IGNORE_DEPRECATIONS                          // nothing has taken its place for panels of this kind
    embedded.reset(icon ? gtk_status_icon_new_from_pixbuf(icon.get()) : gtk_status_icon_new());
    gtk_status_icon_set_tooltip_text(embedded.get(), tooltip.c_str());
    gtk_status_icon_set_name(embedded.get(), identity.program.data());
    G_GNUC_END_IGNORE_DEPRECATIONS
    auto released = +[](GtkStatusIcon*, GdkEventButton* event, Tray* self) -> gboolean {
        if (event->button != GDK_BUTTON_PRIMARY && event->button != GDK_BUTTON_SECONDARY) return FALSE;
        self->clicked({event->button == GDK_BUTTON_PRIMARY ? TrayClick::Button::left : TrayClick::Button::right,
                       static_cast<int>(event->x_root), static_cast<int>(event->y_root)});
        return TRUE;
    };
    g_signal_connect(embedded.get(), "button-release-event", G_CALLBACK(released), this);
    return true;
}

bool Tray::announce() {
    Ref<GDBusConnection> bus(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
    if (!bus) return false;
    g_autoptr(GVariant) owner = g_dbus_connection_call_sync(
        bus.get(), "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus", "NameHasOwner",
        g_variant_new("(s)", watcher), G_VARIANT_TYPE("(b)"), G_DBUS_CALL_FLAGS_NONE, 1000, nullptr, nullptr);
    gboolean has_owner = FALSE;
    if (owner) g_variant_get(owner, "(b)", &has_owner);
    if (!has_owner) return false;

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
    std::unique_ptr<GDBusNodeInfo, decltype(&g_dbus_node_info_unref)> node(g_dbus_node_info_new_for_xml(description, nullptr), g_dbus_node_info_unref);
    if (!g_dbus_connection_register_object(bus.get(), item_path, node->interfaces[0], &answers, this, nullptr, nullptr)) return false;

    // Told to the panel now, and again whenever it comes back.
    auto appeared = [](GDBusConnection* bus, const char*, const char*, gpointer) {
        g_dbus_connection_call(bus, watcher, "/StatusNotifierWatcher", watcher, "RegisterStatusNotifierItem", g_variant_new("(s)", item_path),
                               nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr, nullptr);
    };
    watch = g_bus_watch_name_on_connection(bus.get(), watcher, G_BUS_NAME_WATCHER_FLAGS_NONE, appeared, nullptr, this, nullptr);
    return true;
}

}
