// How soon the tray's menu has the focus after a right click, what the hidden launcher takes, and whether asking for the
// library again and again takes memory. Needs a screen with a window manager:
//
//   ninja -C build tray-benchmarks && xvfb-run sh -c 'openbox & build/tray-benchmarks'
#include "../processor.h"
#include "app/run.h"
#include "shell/configuration.h"
#include "shell_gtk/gtk_shell.h"
#include "shell_gtk/view.h"
#include "support/profile.h"
#include <algorithm>
#include <fmt/format.h>
#include <sstream>
#include <unistd.h>

namespace {

// If several windows match, the last in the list is taken. Only the list is freed: the windows
// still belong to GTK.
GtkWindow* find_window(const std::function<bool(GtkWindow*)>& is_wanted) {
    GtkWindow* found = nullptr;
    GList* windows = gtk_window_list_toplevels();
    for (GList* window = windows; window; window = window->next) if (is_wanted(GTK_WINDOW(window->data))) found = GTK_WINDOW(window->data);
    g_list_free(windows);
    return found;
}
GtkWindow* find_window(std::string_view title) {
    // A window without a title gives null, which must not reach the comparison.
    return find_window([&](GtkWindow* window) { auto* its = gtk_window_get_title(window); return its && title == its; });
}

// As a panel hands the click on: no panel is needed for that.
void click_icon() {
    GtkWindow* icon = find_window([](GtkWindow* window) { return G_OBJECT_TYPE_NAME(window) == std::string_view("GtkTrayIcon"); });
    GdkEvent* event = gdk_event_new(GDK_BUTTON_RELEASE);
    // gdk_event_free releases the event's window, so the event needs a reference of its own.
    event->button.window = GDK_WINDOW(g_object_ref(gtk_widget_get_window(GTK_WIDGET(find_window(shell::main_window.title)))));
    event->button.button = GDK_BUTTON_SECONDARY;
    event->button.x_root = event->button.y_root = 500;
    gboolean is_handled;
    g_signal_emit_by_name(icon, "button-release-event", event, &is_handled);
    gdk_event_free(event);
}

// The menu has to be the active window as well as exist, since the focus is what is timed.
bool has_menu() {
    GtkWindow* menu = find_window("Tolvu · Tray menu");
    return menu && gtk_window_is_active(menu);
}

// Clicks and lets the main loop run until the menu has the focus. Microseconds divided by 1e3 give
// milliseconds.
double open_menu() {
    const gint64 start = g_get_monotonic_time();
    click_icon();
    if (!comes(has_menu)) fmt::print(stderr, "No menu came up.\n"), _exit(1);
    return double(g_get_monotonic_time() - start) / 1e3;
}

// Called every 20 ms until the page has loaded, then does all the measuring within one call. The
// waits inside run the main loop again, but GLib does not enter a source that is still being
// dispatched.
gboolean measure_launcher(gpointer) {
    WebKitWebView* page = find_view(shell::main_window.title);
    if (!page || webkit_web_view_is_loading(page)) return G_SOURCE_CONTINUE;
    wait(3);
    const double first = open_menu();
    std::vector<double> times;
    for (int i = 0; i < 21; ++i) {
        click_icon();                                         // closes it
        comes([] { return !has_menu(); });
        wait(1);
        times.push_back(open_menu());
    }
    click_icon();
    // Puts the median of the 21 times at index 10.
    std::ranges::nth_element(times, times.begin() + 10);
    fmt::print("The tray's menu, for the first time  {:>8.0f} ms\nThe tray's menu, later               {:>8.0f} ms\n", first, times[10]);
    std::fflush(stdout);

    gtk_widget_hide(GTK_WIDGET(find_window(shell::main_window.title)));
    // Leaves the work of hiding itself out of the idle minute.
    wait(10);
    fmt::print("Hidden and idle for a minute         {:>8.2f} % of a core\n", per_cent_of_a_core(60));
    // _exit does not flush stdout, so this must come first.
    std::fflush(stdout);
    _exit(0);
}

// Reads the anonymous resident memory, which Linux gives in KB, or 0 if there is no such line.
long private_kilobytes() {
    std::istringstream status(text_in("/proc/self/status"));
    for (std::string line; std::getline(status, line);) if (line.starts_with("RssAnon:")) return std::stol(line.substr(8));
    return 0;
}

void measure_snapshots() {
    Profile profile;
    auto ask = [&](int times) { while (times--) (void)profile("snapshot"); };
    // Warms up first, so that what is allocated once does not count as growth.
    ask(1000);
    const long before = private_kilobytes();
    ask(15'000);
    fmt::print("15,000 snapshots of the library      {:>8} KB more\n", private_kilobytes() - before);
    std::fflush(stdout);
}

}

int main() {
    // Done before the launcher's windows exist, so their memory cannot blur the difference.
    measure_snapshots();
    TemporaryFolder home;
    for (auto name : {"XDG_DATA_HOME", "XDG_CONFIG_HOME", "XDG_CACHE_HOME"}) setenv(name, home.path.c_str(), 1);
    // Fires only once app::run turns the main loop, and ends the process itself.
    g_timeout_add(20, measure_launcher, nullptr);
    return app::run({}, shell::make_gtk_shell);
}
