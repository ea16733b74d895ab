/*
 * Runs windows, pages, tray and dialogs on one GTK main loop over X11. make_gtk_shell adjusts the
 * environment, opens the screen and builds the GtkShell on the calling thread, which thereby
 * becomes the window thread. Orders to windows reach that thread through `thread` and return at
 * once from elsewhere, while questions wait for their answer. Windows are kept by label, and an
 * order for an absent label does nothing. Events go back through the Listener, which is used
 * unchecked and so must be set with listen before run. When the loop stops, `end` takes things
 * down in a fixed order.
 */
#include "shell_gtk/gtk_shell.h"
#include "base/freed_by.h"
#include "shell/assets.h"
#include "shell/configuration.h"
#include "shell/picked.h"
#include "shell/window_thread.h"
#include "shell_gtk/desktop.h"
#include "shell_gtk/pages.h"
#include "shell_gtk/tray.h"
#include "shell_gtk/window.h"
#include <csignal>
#include <fmt/format.h>
#include <glib-unix.h>
#include <X11/Xatom.h>
#include <X11/Xlib.h>

namespace shell {

namespace {

Ref<GdkPixbuf> load_icon() {
    std::string picture = asset("/icon.png").value_or("");
    // The stream reads from `picture` without copying it, so the string has to outlive the stream.
    // It does, being declared first.
    Ref<GInputStream> stream(g_memory_input_stream_new_from_data(picture.data(), static_cast<gssize>(picture.size()), nullptr));
    GError* error = nullptr;
    Ref<GdkPixbuf> icon(gdk_pixbuf_new_from_stream(stream.get(), nullptr, &error));
    if (error) {
        fmt::print(stderr, "failed to load the default window icon from the application icon resource: {}\n", error->message);
        g_error_free(error);
    }
    return icon;
}

Listener* program = nullptr;                                  // for Xlib, whose handler is told nothing else

// When the player logs out, the X server may go first. Xlib ends the process then, whatever its handler does.
void expect_lost_screen() {
    XSetIOErrorHandler([](Display*) -> int {
        alarm(10);                                            // ends it too, should the program have to wait for long
        // Cleared before the call, so that the listener is told once at most. _exit then skips
        // destructors and exit handlers, which might still use the lost connection.
        if (auto* told = std::exchange(program, nullptr)) told->screen_lost();
        _exit(1);
    });
}

constexpr int ending_signals[] = {SIGINT, SIGTERM, SIGHUP};

class GtkShell final : public Shell {
public:
    // `listener` is still null here. The lambda reads it only when a page calls, so no call may
    // arrive before listen.
    explicit GtkShell(std::future<bool> sandbox)
        : icon(load_icon()), pages(thread, std::move(sandbox), [this](Call call) { listener->called(std::move(call)); }) {
        if (icon) gtk_window_set_default_icon(icon.get());
        // For dialogs and menus. It reads the whole theme once more, so the first page goes first.
        auto darken = [](gpointer) -> gboolean {
            return g_object_set(gtk_settings_get_default(), "gtk-application-prefer-dark-theme", TRUE, nullptr), G_SOURCE_REMOVE;
        };
        g_timeout_add_seconds(2, darken, nullptr);
        // GLib runs these from the main loop and not inside the signal handler, so quit may take
        // locks and call the listener.
        for (int signal : ending_signals)
            g_unix_signal_add(signal, [](gpointer self) -> gboolean { return static_cast<GtkShell*>(self)->quit(0), G_SOURCE_CONTINUE; }, this);
    }

    void listen(Listener& theirs) override { program = listener = &theirs; }
    void serve(std::string scheme, MediaHandler handler) override { pages.serve(scheme, std::move(handler)); }
    int run() override {
        // A shared_ptr calls its deleter even for a null pointer, which a unique_ptr would not.
        // `end` therefore runs on every way out of this scope, after `code` has been read for the
        // return.
        const std::shared_ptr<void> last(nullptr, [this](void*) { end(); });    // also when a fault breaks the loop off
        g_main_loop_run(loop.get());
        return code;
    }
    void quit(int with_code) override {
        thread.tell([this, with_code] {
            // The first quit decides the code: a later one, or one before run, finds no running
            // loop and changes nothing. The listener hears of it while the windows still exist.
            if (!g_main_loop_is_running(loop.get())) return;
            code = with_code;
            listener->exiting();
            g_main_loop_quit(loop.get());
        });
    }
    void post(std::function<void()> job) override { thread.post(std::move(job)); }

    Result<> open_window(const WindowOptions& options) override {
        // Capturing by reference is enough, as ask returns only when the job has run or been
        // dropped.
        return thread.ask([&]() -> Result<> {
            // Checked first, because emplace's arguments would already have made a page and a
            // window before a duplicate label was noticed.
            if (opened.contains(options.label)) return fail("A window of that name is open already.");
            // Posted even on the window thread, since close may destroy the window whose code is
            // calling this.
            auto wish = [this, label = options.label] { post([this, label] { close(label); }); };
            opened.emplace(options.label,
                           std::make_unique<Window>(options, pages.open(options), *listener, input, wish));
            return {};
        });
    }
    void prepare_window(const WindowOptions& options) override { pages.prepare(options); }
    std::vector<WindowState> windows() override {
        return thread.ask([&] {
            std::vector<WindowState> states;
            for (auto& [label, window] : opened) states.push_back(window->state());
            return states;
        });
    }
    void show(const std::string& window) override {
        tell(window, [this](Window& it) {
            it.show();
            if (!it.options.holds_input) return;
            for (auto& [label, other] : opened)               // a note above the game stays above what lies over it now
                if (other->options.floating) gdk_window_raise(gtk_widget_get_window(GTK_WIDGET(other->frame)));
        });
    }
    void hide(const std::string& window) override { tell(window, [](Window& it) { it.hide(); }); }
    void focus(const std::string& window) override {
        tell(window, [this](Window& it) {
            it.focus();
            if (it.lies_over_another()) others->focus(it.number());
        });
    }
    void close(const std::string& window) override {
        // On the window thread destroy acts at once, so `it` is gone after that call and must not
        // be touched. The label is captured by value because it has to outlast the window.
        tell(window, [this, window](Window& it) {
            if (listener->may_close(window)) destroy(window);
            else Pages::send(it.view, "close-requested", "null");           // then the page does as its own button does
        });
    }
    void destroy(const std::string& window) override {
        // erase gives 0 for an unknown label, so a second destroy is silent. The window is already
        // gone when the listener hears of it.
        thread.tell([this, window] { if (opened.erase(window)) listener->destroyed(window); });
    }
    void place(const std::string& window, const Rectangle& place) override { tell(window, [place](Window& it) { it.place(place); }); }
    void minimise(const std::string& window, bool on) override { tell(window, [on](Window& it) { it.minimise(on); }); }
    void maximise(const std::string& window, bool on) override { tell(window, [on](Window& it) { it.maximise(on); }); }
    void full_screen(const std::string& window, bool on) override { tell(window, [on](Window& it) { it.full_screen(on); }); }
    void drag(const std::string& window) override { tell(window, [](Window& it) { it.drag(); }); }
    void drag_edge(const std::string& window, std::string_view edge) override {
        if (auto found = find_edge(edge)) tell(window, [found](Window& it) { it.drag(found); });
    }
    void keep_above(const std::string& window, bool on) override {
        tell(window, [on](Window& it) { gtk_window_set_keep_above(it.frame, on); });
    }
    void lie_over(const std::string& window, std::uint64_t foreign) override {
        tell(window, [foreign](Window& it) { it.lie_over(foreign); });
    }
    bool accept_clicks(const std::string& window, bool on) override {
        // False also stands for a window that is not there and for a loop that has ended.
        return thread.ask([&] {
            const auto found = opened.find(window);
            return found != opened.end() && found->second->accept_clicks(on);
        });
    }
    void set_ground(const std::string& window, double opacity) override {
        tell(window, [opacity](Window& it) { it.set_ground(opacity); });
    }
    void set_title(const std::string& window, std::string title) override {
        tell(window, [title = std::move(title)](Window& it) { gtk_window_set_title(it.frame, title.c_str()); });
    }
    void toggle_inspector(const std::string& window) override { tell(window, [](Window& it) { it.toggle_inspector(); }); }
    std::vector<Monitor> monitors() override { return thread.ask(list_monitors); }
    std::optional<std::pair<int, int>> cursor() override { return thread.ask(find_cursor); }
    platform::Desktop& desktop() override { return *others; }

    void emit(std::string_view event, std::string_view payload, std::optional<std::string_view> only) override {
        // The views are copied into strings, because a posted job may run after the caller's text
        // is gone.
        thread.tell([this, event = std::string(event), payload = std::string(payload), only = only ? std::string(*only) : ""] {
            for (auto& [label, window] : opened) if (only.empty() || label == only) Pages::send(window->view, event, payload);
        });
    }

    // Must not be called on the window thread, which would wait here for a dialog that only its
    // own loop can show. WindowThread::ask does not fit, since its answer is due when the job
    // returns, and here it comes later from a click.
    std::optional<std::filesystem::path> ask_for_path(const FileDialog& dialog) override {
        std::promise<std::optional<std::filesystem::path>> answer;
        auto picked = answer.get_future();
        // Shared, because std::function wants to copy what it holds and a promise cannot be
        // copied. The job and the dialog's callback each hold it; when the last holder goes
        // without an answer, the promise breaks.
        auto promised = std::make_shared<decltype(answer)>(std::move(answer));
        thread.post([this, dialog, promised] {
            if (auto found = opened.find(dialog.window); found != opened.end())
                open_file_dialog(dialog, found->second->frame, [promised](auto path) { promised->set_value(std::move(path)); });
        });
        // Our own share has to go before the wait, or a dropped dialog would never break the
        // promise and get would block for ever.
        promised.reset();
        try { return without_links(dialog, picked.get()); } catch (const std::future_error&) { return {}; }     // the window went first
    }
    void say_last(const std::string& text) override {
        pages.forget_prepared();                              // there is nobody to answer its calls
        // Once the loop has stopped quit ignores these signals, so the default action is what
        // still lets them end the process.
        for (int signal : ending_signals) std::signal(signal, SIG_DFL);         // nothing is left to be ended in order
        // Passed through "%s" so that a percent sign in the text is shown and not read as a
        // format.
        GtkWidget* box = gtk_message_dialog_new(nullptr, {}, GTK_MESSAGE_ERROR, GTK_BUTTONS_CLOSE, "%s", text.c_str());
        gtk_dialog_run(GTK_DIALOG(box));
        gtk_widget_destroy(box);
    }
    // Runs on the caller's thread, so called from another one its wait does not hold up the
    // windows.
    bool open(const std::string& link_or_path) override { return open_outside(link_or_path); }
    void show_tray(std::string tooltip) override {
        thread.tell([this, tooltip = std::move(tooltip)] {
            // emplace removes an earlier tray before it makes the new one.
            tray.emplace(tooltip, icon.get(), [this](TrayClick click) { listener->tray_clicked(click); });
        });
    }
    bool has_tray() override { return thread.ask([this] { return tray && tray->is_shown(); }); }

private:
    // Windows go before `input` and `pages`, from which they were built. Destroying them also
    // breaks the promises in ask_for_path, which frees the threads waiting there.
    void end() {
        opened.clear();                                       // with the dialogs for which others wait
        input.give_back();
        tray.reset();
        pages.end();
        gdk_display_flush(gdk_display_get_default());         // the program may need a moment more than its windows
        // Drops the jobs still queued, so that threads waiting in ask return empty-handed, and
        // refuses later ones.
        thread.end();
        // Last, so that a screen lost during the steps above is still reported, but nothing is
        // told once run is over.
        program = nullptr;
    }
    // The label is looked up when the job runs, not when it is sent: a hide that follows a destroy
    // finds nothing and is dropped. The order may erase its own window, so nothing here uses
    // `found` after it.
    void tell(const std::string& label, std::function<void(Window&)> order) {
        thread.tell([this, label, order = std::move(order)] {
            if (auto found = opened.find(label); found != opened.end()) order(*found->second);
        });
    }

    // Declared before `pages`, whose constructor takes it. g_idle_add_full may be called from any
    // thread, and the default priority keeps jobs from waiting behind redraws, as they would at
    // idle priority. The source removes itself after one run, because post wakes again when the
    // first job enters an empty queue.
    WindowThread thread{[this] {
        auto run = [](gpointer self) -> gboolean { return static_cast<GtkShell*>(self)->thread.run_jobs(), G_SOURCE_REMOVE; };
        g_idle_add_full(G_PRIORITY_DEFAULT, run, this, nullptr);
    }};
    const std::unique_ptr<GMainLoop, FreedBy<g_main_loop_unref>> loop{g_main_loop_new(nullptr, FALSE)};
    const Ref<GdkPixbuf> icon;
    const std::unique_ptr<platform::Desktop> others = platform::x11_desktop();
    Listener* listener = nullptr;
    int code = 0;
    Pages pages;
    std::optional<Tray> tray;
    HeldInput input;
    // Declared last and so destroyed first, as the windows are built from members above.
    std::map<std::string, std::unique_ptr<Window>> opened;
};

bool answers(const char* bus) {
    // The connection is made only as a test and closed at once; a failure of any kind gives null.
    return Ref<GIOStream>(g_dbus_address_get_stream_sync(bus, nullptr, nullptr, nullptr)) != nullptr;
}

// The one for screen readers, as the session names it.
std::string accessibility_bus() {
    if (const char* address = g_getenv("AT_SPI_BUS_ADDRESS")) return address;
    // A connection of its own, as this runs before GTK has opened one.
    const std::unique_ptr<Display, FreedBy<XCloseDisplay>> screen(XOpenDisplay(nullptr));
    if (!screen) return {};
    Atom type;
    int bits;
    unsigned long length = 0, more;
    unsigned char* address = nullptr;
    // Xlib counts the length in units of 32 bits, so 1024 allows 4096 bytes.
    XGetWindowProperty(screen.get(), DefaultRootWindow(screen.get()), XInternAtom(screen.get(), "AT_SPI_BUS", False), 0,
                       1'024, False, XA_STRING, &type, &bits, &length, &more, &address);
    const std::unique_ptr<unsigned char, FreedBy<XFree>> freed(address);
    // Copied into the string before `freed` releases it. Without the property the length is 0 and
    // the result is empty.
    return {reinterpret_cast<char*>(address), length};
}

// The web view ends the program when the session names a message bus that is gone, as after a new login. It does without.
void leave_out_lost_buses() {
    if (const char* bus = g_getenv("DBUS_SESSION_BUS_ADDRESS"); bus && !answers(bus)) g_unsetenv("DBUS_SESSION_BUS_ADDRESS");
    if (const auto bus = accessibility_bus(); !bus.empty() && !answers(bus.c_str()))
        g_setenv("AT_SPI_BUS_ADDRESS", "disabled:", TRUE);
}

// Wayland desktops have X11 too, and without it no window could be placed. Some name their own for all programs.
bool open_screen() {
    // GDK uses only what both the variable and the call below allow. "wayland" alone would leave
    // nothing and is removed; "wayland,x11" may stay.
    if (const char* wish = g_getenv("GDK_BACKEND"); wish && !std::string_view(wish).contains("x11")) g_unsetenv("GDK_BACKEND");
    gdk_set_allowed_backends("x11");
    return gtk_init_check(nullptr, nullptr);
}

}

std::unique_ptr<Shell> make_gtk_shell() {
    leave_out_lost_buses();
    // Without a graphics card the web view draws fastest and most safely in memory that it shares with us.
    std::error_code ignored;
    // If the folder cannot be read the iterator equals the end, and none_of is true for an empty
    // range, so that counts as no card.
    std::filesystem::directory_iterator devices("/dev/dri", ignored);
    // A card0 alone does not count, a renderD128 does. FALSE leaves a value that the player has
    // set.
    if (std::none_of(begin(devices), end(devices), [](auto& device) { return device.path().filename().string().starts_with("renderD"); }))
        g_setenv("WEBKIT_DISABLE_DMABUF_RENDERER", "1", FALSE);
    // The web view's player would ask a proxy for the media port, and nothing would play.
    const char* exceptions = g_getenv(g_getenv("no_proxy") ? "no_proxy" : "NO_PROXY");
    g_setenv("no_proxy", exceptions && *exceptions ? fmt::format("{},127.0.0.1", exceptions).c_str() : "127.0.0.1", TRUE);
    auto sandbox = allows_sandbox();
    // Null tells the caller that there is no X screen to use; no shell has been built by then.
    if (!open_screen()) return nullptr;
    // Comes after GTK's start, because GDK installs an Xlib handler of its own there and the last
    // one set counts.
    expect_lost_screen();
    return std::make_unique<GtkShell>(std::move(sandbox));
}

}
