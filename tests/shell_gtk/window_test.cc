/*
 * Runs a shell with its GTK windows and WebKit pages on a real X screen, and checks from outside
 * what pages, windows, the tray and file boxes do. The tests share one Desktop, made on first use,
 * so windows, answers and the record of events pass from one test to the next, and a test that
 * compares that record empties it first. Most steps start something and then wait with comes,
 * which lets the shell's loop run meanwhile. Calls that block until the player acts are therefore
 * made from a second thread. Quitting is tested at the end, because it takes the main window away.
 */
#include "base/clock.h"
#include "shell/configuration.h"
#include "shell_gtk/desktop.h"
#include "shell_gtk/gtk_shell.h"
#include "shell_gtk/programs.h"
#include "shell_gtk/ref.h"
#include "shell_gtk/view.h"
#include "support/folder.h"
#include "support/web_server.h"
#include <atomic>
#include <doctest/doctest.h>
#include <fmt/format.h>
#include <thread>
#include <X11/extensions/Xfixes.h>
#include <X11/extensions/shape.h>
#include <gdk/gdkx.h>

using namespace shell;

namespace {

// A program that answers some calls at once, from a thread of its own. The others wait for the test, those of the page's
// own scripts for ever.
struct Core : Listener {
    // Replies that are ready beforehand, by command. Tests assign the whole map, so what an
    // earlier one prepared is gone.
    std::map<std::string, Result<Reply>> answers;
    // Calls without a ready reply, kept so that a test can answer them later. emplace keeps the
    // first call of a name: a hundred calls of "unanswered" leave one entry, and a test that waits
    // for a name needs one not used before.
    std::map<std::string, Call> calls;
    // What the shell reported, in order. It grows over the tests, hence the clear() before a
    // comparison.
    std::vector<std::string> told;
    void tray_clicked(TrayClick click) override {
        told.push_back(fmt::format("{} click at {}, {}", click.button == TrayClick::Button::left ? "left" : "right", click.x, click.y));
    }
    void called(Call call) override {
        // The thread is a temporary, so it is joined at the end of this statement. The reply comes
        // from another thread, yet call and found outlive it. For the same reason answer must not
        // wait for the thread that is in here.
        if (auto found = answers.find(call.command); found != answers.end()) std::jthread([&] { call.answer(found->second); });
        else calls.emplace(call.command, call);
    }
    // Closing "main" is refused, which makes the shell ask its page instead; other windows go at
    // once.
    bool may_close(const std::string& window) override { return window != "main"; }
    void exiting() override { told.push_back("exiting"); }
    void destroyed(const std::string& window) override { told.push_back("destroyed " + window); }
};

// The sample film in pieces, as the media schemes give it.
void give_film(const MediaRequest& asked, std::function<void(MediaAnswer)> answer) {
    // Read once and kept, since a playing film asks many times.
    static const std::string film = text_in(SAMPLE_FILM);
    std::size_t from = 0;
    // Without a match from stays 0, and an end given in the range is ignored. "bytes=25000-" sets
    // from to 25000, so a long enough film gives bytes 25000 to 34999. The start must lie within
    // the film, as substr throws beyond its end, and at() throws when there is no range header.
    std::sscanf(asked.headers.at("range").c_str(), "bytes=%zu-", &from);
    const std::string piece = film.substr(from, 10'000);
    // The last byte is counted from the piece and not from the 10,000 asked for, because the piece
    // at the film's end is shorter.
    answer({206, {{"content-type", "video/mp4"}, {"etag", "\"film\""},
                  {"content-range", fmt::format("bytes {}-{}/{}", from, from + piece.size() - 1, film.size())}}, piece});
}

// A program that fills the screen, takes the pointer and the keys for itself as this says, and counts in its title what
// it hears.
Program play_full_screen(std::string_view taken) {
    // The title stays "0" until the first key or button press, then counts them. taken goes into
    // the script twice: as the devices to grab, and as the condition for grabbing at all, so "0"
    // takes nothing. take returns true while the grab fails, which makes the timer try again 10 ms
    // later, and false ends it. The pointer functions get a restype because ctypes would otherwise
    // cut their results to an int. Further braces in the script would have to be doubled for fmt.
    return open_window("0", fmt::format(R"(
from ctypes import CFUNCTYPE, c_int
gtk.gtk_window_fullscreen(window)
events = []
def count(*_): events.append(1), gtk.gtk_window_set_title(window, b'%d' % len(events))
heard = CFUNCTYPE(None, c_void_p, c_void_p, c_void_p)(count)
gtk.gtk_widget_add_events(window, 1 << 8)
for event in (b'key-press-event', b'button-press-event'):
    gtk.g_signal_connect_data(window, event, heard, None, None, 0)
for function in (gtk.gtk_widget_get_window, gtk.gdk_display_get_default, gtk.gdk_display_get_default_seat):
    function.restype = c_void_p
seat = c_void_p(gtk.gdk_display_get_default_seat(c_void_p(gtk.gdk_display_get_default())))
surface = c_void_p(gtk.gtk_widget_get_window(window))
take = CFUNCTYPE(c_int, c_void_p)(lambda _: gtk.gdk_seat_grab(seat, surface, {}, 1, None, None, None, None) != 0)
if {}: gtk.g_timeout_add(10, take, None)
)", taken, taken));
}

// One screen for all tests, as GTK wants it.
struct Desktop {
    // The order of the members matters twice. They are destroyed from the last to the first, so
    // the shell goes before the core it reports to, and the folder goes last. The tests also
    // unpack them by position as home, bus, core and shell.
    TemporaryFolder home;
    Ref<GTestDBus> bus{g_test_dbus_new(G_TEST_DBUS_NONE)};    // a session of its own
    Core core;
    std::unique_ptr<Shell> shell;

    Desktop() {
        // Set before the shell is made, so that what it stores lands in the temporary folder and
        // not with the user who runs the tests.
        for (auto name : {"XDG_DATA_HOME", "XDG_CACHE_HOME"}) setenv(name, (home / name).c_str(), 1);
        setenv("GSETTINGS_BACKEND", "memory", 1);
        setenv("AT_SPI_BUS_ADDRESS", "unix:path=/nonexistent/at-spi/bus_0", 1);           // one that is gone
        // The helpers below ask GDK for X11 window numbers, so the tests work only if the shell
        // opens the X screen in spite of this.
        setenv("GDK_BACKEND", "wayland", 1);                                              // for all programs
        // Copied, since g_test_dbus_up removes the variable that the pointer from getenv belongs
        // to. DISPLAY must be set: a string can't be made from null.
        const std::string screen = getenv("DISPLAY");
        // From here a critical message ends the whole run, not just one test.
        g_log_set_always_fatal(G_LOG_LEVEL_CRITICAL);         // what GTK says of a fault in our calls
        g_test_dbus_up(bus.get());                            // forgets the screen
        setenv("DISPLAY", screen.c_str(), 1);
        shell = make_gtk_shell();
        REQUIRE(shell);
        shell->serve("raradu-private", give_film);
        // Sends back the window, method and range it was given, so that a page can read what the
        // shell passed on. The origin header lets the page read an answer from a scheme that isn't
        // its own.
        shell->serve("raradu-media", [](const MediaRequest& asked, auto answer) {
            answer({206, {{"content-type", "text/plain"}, {"access-control-allow-origin", "*"}}, asked.window + ' ' + asked.method + ' ' + asked.headers.at("range")});
        });
        // Here a path of the pages' own address is served, not a scheme. The address comes back as
        // the body, with its query.
        shell->serve("/pictures/", [](const MediaRequest& asked, auto answer) { answer({.body = asked.address}); });
        shell->listen(core);
        REQUIRE(shell->open_window(main_window));
    }
    ~Desktop() { g_test_dbus_stop(bus.get()); }
};
// Made by whichever test comes first, so a single test can also run alone.
Desktop& desktop() { static Desktop one; return one; }

std::string run(std::string_view script) { return run_script(find_view(main_window.title), script); }

// Waits for two things in turn: the end of loading, and then the object __tolvu that the page's
// scripts need. Tests begin with it because the one before may have left the page loading anew.
bool loads() {
    desktop();
    return comes([] { return !webkit_web_view_is_loading(find_view(main_window.title)); }) && comes([] { return run("return typeof __tolvu") == "object"; });
}

// Hands a press and a release straight to GTK. The real pointer doesn't move, and a window that
// covers the view makes no difference; x and y count from the view's corner. GTK's modal grabs
// still apply in gtk_main_do_event, which the test of the open file dialog relies on.
void click(WebKitWebView* view, int x, int y) {
    GdkWindow* surface = gtk_widget_get_window(GTK_WIDGET(view));
    for (auto type : {GDK_BUTTON_PRESS, GDK_BUTTON_RELEASE}) {
        GdkEvent* event = gdk_event_new(type);
        // The event owns a reference to its window, which gdk_event_free gives back; without this
        // one the view's window would lose a reference with each event.
        event->button.window = GDK_WINDOW(g_object_ref(surface));
        event->button.x = x;
        event->button.y = y;
        event->button.button = 1;
        // The state tells what was down before the event, so the button shows up in the release
        // and not in the press.
        event->button.state = type == GDK_BUTTON_RELEASE ? GDK_BUTTON1_MASK : 0;
        gdk_event_set_device(event, find_pointer());
        gtk_main_do_event(event);
        gdk_event_free(event);
    }
}

bool is_below_pointer(std::string_view title) {
    // Null when the pointer is over another program's window. A window that lets clicks through
    // isn't found here either, which is what the tests of floating windows look for.
    GdkWindow* found = gdk_device_get_window_at_position(find_pointer(), nullptr, nullptr);
    GtkWidget* window = gtk_widget_get_toplevel(GTK_WIDGET(find_view(title)));
    // The window found may be a child, so the outermost windows are compared.
    return found && gdk_window_get_toplevel(found) == gtk_widget_get_window(window);
}

::Window number_of(std::string_view title) {
    // The window must have been realized, since a widget has no X window before that.
    return gdk_x11_window_get_xid(gtk_widget_get_window(gtk_widget_get_toplevel(GTK_WIDGET(find_view(title)))));
}

bool is_cut_to_nothing(std::string_view title) {
    Display* screen = gdk_x11_get_default_xdisplay();
    // A window without a shape of its own gives its full rectangle, so a count of 0 means that it
    // was cut to nothing on purpose.
    const XserverRegion shape = XFixesCreateRegionFromWindow(screen, number_of(title), ShapeBounding);
    int count = 0;
    XFree(XFixesFetchRegion(screen, shape, &count));
    XFixesDestroyRegion(screen, shape);
    return count == 0;
}

bool says_opaque(std::string_view title) {
    Display* screen = gdk_x11_get_default_xdisplay();
    int count = 0;
    const Atom* all = XListProperties(screen, number_of(title), &count);
    // It is enough that the property exists; what it contains isn't read. Without properties the
    // count is 0, the search ends at once and the answer is no.
    const bool says = std::find(all, all + count, XInternAtom(screen, "_NET_WM_OPAQUE_REGION", False)) != all + count;
    XFree(const_cast<Atom*>(all));
    return says;
}

// Null if there is no dialog, and the last in GTK's list if there are several. File choosers count
// too, as they are dialogs. A box may be found before it is on the screen.
GtkDialog* find_box() {                                       // of the desktop
    GtkDialog* box = nullptr;
    GList* windows = gtk_window_list_toplevels();
    for (GList* window = windows; window; window = window->next) if (GTK_IS_DIALOG(window->data)) box = GTK_DIALOG(window->data);
    // Frees the list alone; the windows belong to GTK.
    g_list_free(windows);
    return box;
}

void answer_box(int response) {                               // as soon as there is one
    REQUIRE(comes([] { return find_box() != nullptr; }));
    gtk_dialog_response(find_box(), response);
}

// Goes in front of a script, to call a command as the pages do. The name is encoded because it
// becomes part of a path: "plugin:a|b" travels as "plugin%3Aa%7Cb". The key can be replaced to try
// a wrong one. Where this is passed to fmt it is an argument and not the format, so its braces
// stay as they are.
constexpr char ask[] = "const ask = (name, key = __tolvu.key) => fetch('/ipc/' + encodeURIComponent(name), "
                       "{method: 'POST', headers: {'x-tolvu-key': key}, body: '{\"a\":1}'});";

}

TEST_CASE("a click on the page reaches the core, and its answer changes the page") {
    auto& [home, bus, core, shell] = desktop();
    REQUIRE(loads());
    run(std::string(ask) + "const button = document.createElement('button'); button.textContent = 'Play';"
        "button.style = 'position: fixed; left: 200px; top: 200px; width: 100px; height: 40px';"
        "button.onclick = async () => button.textContent = await (await ask('plugin:a|b')).json(); document.body.append(button)");
    // The button covers 200 to 300 across and 200 to 240 down, so this is its middle.
    click(find_view(main_window.title), 250, 220);
    REQUIRE(comes([&] { return core.calls.contains("plugin:a|b"); }));
    const Call& call = core.calls["plugin:a|b"];
    CHECK(call.window == "main");
    CHECK(call.arguments == R"({"a":1})");
    // The text must be JSON, with its own quotes, since the page reads it with json(). The
    // ellipsis shows that more than ASCII gets through.
    call.answer(Reply{R"("Playing …")"});
    CHECK(comes([] { return run("return document.querySelector('button[style]').textContent") == "Playing …"; }));
}

TEST_CASE("a call is answered with JSON, with bytes or with a sentence, and only for pages that know the key") {
    auto& [home, bus, core, shell] = desktop();
    REQUIRE(loads());
    // The length is given for the bytes because the string would otherwise end at the zero. The
    // true after it marks the reply as bytes, which turns the content type into
    // application/octet-stream. A refusal carries a sentence, a code and what it is about.
    core.answers = {{"text", Reply{R"({"a":"ü"})"}}, {"bytes", Reply{std::string("\0\xff", 2), true}},
                    {"refused", fail("Library \"busy\".", "file", "Dätá/one two")}};
    struct Case { const char* script; const char* answer; };
    // Each script is the body of an async function, and String joins an array with commas: status
    // 200, its type and the bytes 0 and 255 read "200,application/octet-stream,0,255". The path in
    // the refusal has to be decoded, as a header can't hold such letters plainly. The hundred
    // calls without an answer show that waiting ones don't hold up the next. A wrong key and no
    // key at all both end in 403.
    for (auto [script, answer] : {
             Case{"const a = await ask('text'); return [a.status, a.headers.get('content-type'), (await a.json()).a]", "200,application/json,ü"},
             Case{"const a = await ask('bytes'); return [a.status, a.headers.get('content-type'), new Uint8Array(await a.arrayBuffer())]",
                  "200,application/octet-stream,0,255"},
             Case{"for (let i = 0; i < 100; ++i) ask('unanswered'); return (await ask('text')).status", "200"},
             Case{"const a = await ask('refused'); return [a.status, await a.json(), a.headers.get('x-tolvu-code'), "
                  "decodeURIComponent(a.headers.get('x-tolvu-about'))]",
                  "400,Library \"busy\".,file,Dätá/one two"},
             Case{"const a = await ask('text', 'guess'); return [a.status, await a.text()]", "403,This page may not call the launcher."},
             Case{"const a = await fetch('/ipc/text'); return a.status", "403"},
             Case{"const a = await fetch('/nowhere.html'); return a.status", "404"},
             Case{"const a = await fetch('raradu-media://localhost/x', {headers: {range: 'bytes=0-1'}}); return [a.status, await a.text()]",
                  "206,main GET bytes=0-1"},
             Case{"const a = await fetch('/pictures/doom/card?1'); return a.text()", "/pictures/doom/card?1"},
         }) CHECK(run(fmt::format("{} return String(await (async () => {{ {} }})())", ask, script)) == answer);
}

TEST_CASE("a page plays a film of the program's own schemes, and jumps about in it") {
    REQUIRE(loads());
    // The listener for "playing" is added before play() is called, since the arguments are
    // evaluated in order. The jumps go forward and back, so the film is asked for from different
    // places, in pieces of 10,000 bytes. The video is removed because later tests use the same
    // page.
    CHECK(run(R"(
        const video = document.createElement('video');
        const is = name => new Promise(done => video.addEventListener(name, done, {once: true}));
        video.src = __tolvu.media + 'raradu-private/film';
        video.muted = true;
        document.body.append(video);
        await Promise.all([is('playing'), video.play()]);
        const places = [];
        for (const second of [9, 1, 11, 4]) {
            video.currentTime = second;
            await is('seeked');
            places.push(Math.floor(video.currentTime));
        }
        video.remove();
        return [video.videoWidth, video.duration.toFixed(), places].join())") == "640,12,9,1,11,4");
}

TEST_CASE("the core speaks to the pages by events") {
    auto& [home, bus, core, shell] = desktop();
    REQUIRE(loads());
    // The page hears the name with "tolvu:" before it, and finds the JSON already read in detail.
    run("addEventListener('tolvu:tolvu-tray-error', event => document.title = event.detail)");
    // The temporary thread is joined right here, while the loop stands still, so emit has to
    // return without waiting for the loop. The apostrophe and the quotes would break a script that
    // they were pasted into unescaped.
    std::jthread([&] { shell->emit("tolvu-tray-error", R"("It's \"full\".")"); });
    CHECK(comes([] { return run("return document.title") == "It's \"full\"."; }));
}

TEST_CASE("a page comes back after its process died, and answers for the old one do no harm") {
    auto& [home, bus, core, shell] = desktop();
    REQUIRE(loads());
    // isOld lives in the document, so a page that lacks it was loaded anew. The tests below use
    // the same mark.
    run(std::string(ask) + "window.isOld = true; ask('slow')");
    // The call must have arrived before the process is ended, or there would be no old answer to
    // give.
    REQUIRE(comes([&] { return core.calls.contains("slow"); }));
    webkit_web_view_terminate_web_process(find_view(main_window.title));
    CHECK(comes([] { return run("return !window.isOld && typeof __tolvu") == "object"; }));
    // The page that asked is gone. The next check shows that the new one still gets "2" for its
    // own question and not this "1".
    core.calls["slow"].answer(Reply{"1"});
    core.answers = {{"next", Reply{"2"}}};
    CHECK(run(std::string(ask) + "return (await ask('next')).text()") == "2");
}

TEST_CASE("a page that hangs with a film comes back, but one that asks something or has no film any more is left in peace") {
    auto& shell = *desktop().shell;
    REQUIRE(loads());
    for (auto title : {"Hanging", "Slow"}) {
        REQUIRE(shell.open_window({.label = title, .title = title, .page = "/friends-chat.html"}));
        REQUIRE(comes([&] { return run_script(find_view(title), "return typeof __tolvu") == "object"; }));
    }
    WebKitWebView *asking = find_view(main_window.title), *hanging = find_view("Hanging"), *slow = find_view("Slow");
    // All three pages stop answering after the click: one waits in a box, one loops for ever, and
    // one loops for 12 seconds. The last first reports a film and then none, so it differs from a
    // page that never had one. The await makes sure that the number has arrived before the click.
    for (auto [view, films, clicked] : {std::tuple(asking, 1, "confirm('Remove it?')"), std::tuple(hanging, 1, "for (;;);"),
                                        std::tuple(slow, 0, "const end = Date.now() + 12000; while (Date.now() < end);")})
        CHECK(run_script(view, fmt::format(
            "__tolvu.showsFilms(1); await __tolvu.showsFilms({});"
            "addEventListener('mousedown', () => {{ {} }}, {{once: true}}); return window.isOld = true", films, clicked)) == "true");

    bool has_ended = false;
    // The plus turns the lambda into a plain function pointer, which G_CALLBACK needs.
    const auto ended = +[](WebKitWebView*, WebKitWebProcessTerminationReason, gpointer has) { *static_cast<bool*>(has) = true; };
    const auto handler = g_signal_connect(hanging, "web-process-terminated", G_CALLBACK(ended), &has_ended);
    for (auto* view : {asking, slow, hanging}) click(view, 5, 5);         // what happens to the last happens to the others before
    CHECK(comes([&] { return has_ended; }));
    // The handler points at a local variable, so it must go before the test ends.
    g_signal_handler_disconnect(hanging, handler);
    // The question is still open, which shows that its page was left alone. Until it is answered
    // that page can't run the script below.
    answer_box(GTK_RESPONSE_OK);
    CHECK(run("return window.isOld") == "true");
    // This answer comes when the page's 12 seconds are over.
    CHECK(run_script(slow, "return window.isOld") == "true");
    CHECK(comes([&] { return run_script(hanging, "return !window.isOld && typeof __tolvu") == "object"; }));
    for (auto title : {"Hanging", "Slow"}) shell.destroy(title);
}

TEST_CASE("a window shows only its own page, and tells nobody else by trying") {
    std::atomic<int> heard = 0;
    // Port 0 lets the system choose a free one, which is read back below. The server counts
    // whatever request reaches it.
    support::WebServer stranger(support::Authority(), 0, [&](auto&) { return ++heard, support::Reply{}; });
    REQUIRE(loads());
    run(fmt::format("window.isMine = true; window.stranger = 'http://127.0.0.1:{}/?secret'", stranger.port()));
    // The page tries another page of its own, a strange address, a new window and a form that is
    // sent away.
    for (auto elsewhere : {"location = '/overlay.html'", "location = stranger", "open('/overlay.html')",
                           "const form = document.createElement('form'); form.action = stranger; form.method = 'POST'; "
                           "document.body.append(form); form.submit()"}) {
        run(elsewhere);
        // Success here means that nothing happens, which can't be waited for, so a wrong move gets
        // time to show itself. isMine would vanish with the document.
        let_pass(200);
        CHECK(run("return isMine") == "true");
    }
    CHECK(heard == 0);
}

TEST_CASE("windows are opened, placed, hidden and closed from any thread") {
    auto& [home, bus, core, shell] = desktop();
    REQUIRE(loads());
    WindowOptions chat = {.label = "friends-chat", .title = "Chat", .page = "/friends-chat.html", .width = 560, .height = 760,
                          .least_width = 420, .least_height = 520, .visible = false, .decorated = false};
    // Written by the posted function and read by comes, both in the loop's thread, so a plain bool
    // will do.
    bool is_done = false;
    core.told.clear();
    run("addEventListener('tolvu:close-requested', () => window.isAsked = true)");
    // This thread has a name so that it isn't joined at once: the loop must run while it waits for
    // its results.
    std::jthread other([&] {
        CHECK(shell->open_window(chat));
        // The label is taken, so the second window is refused.
        CHECK(!shell->open_window(chat));
        CHECK(!shell->window("friends-chat")->visible);
        shell->place("friends-chat", {30, 40, 500, 600});
        shell->show("friends-chat");
        CHECK(shell->window("friends-chat")->visible);
        CHECK(shell->window("friends-chat")->place == Rectangle{30, 40, 500, 600});
        CHECK(shell->monitors().at(0).area == Rectangle{0, 0, 1280, 1024});
        // The core doesn't let "main" close, so its page hears close-requested and the window
        // stays. The other one is destroyed, and is the one entry in told.
        shell->close("main");
        shell->close("friends-chat");
        CHECK(!shell->window("friends-chat"));
        CHECK(shell->window("main"));
        // Posted after the last check, so is_done also means that the checks above are through.
        shell->post([&] { is_done = true; });
    });
    CHECK(comes([&] { return is_done; }));
    CHECK(core.told == std::vector<std::string>{"destroyed friends-chat"});
    CHECK(comes([] { return run("return window.isAsked") == "true"; }));
}

TEST_CASE("for larger text a window grows with its page, as far as the screen has room") {
    auto& [home, bus, core, shell] = desktop();
    REQUIRE(loads());
    const auto set_text_size = [](double times) {
        // The setting counts in 1024ths of a dot per inch: 1.5 times 96 times 1024 is 147456, and
        // 96 dots stand for a scale of 1.
        g_object_set(gtk_settings_get_default(), "gtk-xft-dpi", int(times * 96 * 1024), nullptr);
    };
    set_text_size(1.5);
    CHECK(shell->monitors().at(0).scale == 1.5);
    // At a scale of 1.5 the width becomes 750, and the page still sees 500. The height would be
    // 1350 and the least height 1200, but the screen has 1024, so both give way to it.
    REQUIRE(shell->open_window({.label = "friends-chat", .title = "Chat", .page = "/friends-chat.html", .width = 500,
                                .height = 900, .least_height = 800, .decorated = false}));
    CHECK(comes([] { return run_script(find_view("Chat"), "return innerWidth") == "500"; }));
    CHECK(shell->window("friends-chat")->place.height == 1024);
    shell->destroy("friends-chat");
    // Later tests place windows and count pixels at a scale of 1.
    set_text_size(1);
}

TEST_CASE("what a page holds with a lock is known in the other windows until its own is gone") {
    auto& [home, bus, core, shell] = desktop();
    REQUIRE(loads());
    REQUIRE(shell->open_window({.label = "friends-chat", .title = "Chat", .page = "/friends-chat.html"}));
    REQUIRE(comes([] { return run_script(find_view("Chat"), "return typeof __tolvu") == "object"; }));
    // The inner promise is never fulfilled, so the lock lasts as long as its page. The script
    // doesn't wait for it and returns at once.
    run_script(find_view("Chat"), "navigator.locks.request('a text', () => new Promise(() => {}))");
    const auto held = [] { return run("return String((await navigator.locks.query()).held.map(({name}) => name))"); };
    CHECK(comes([&] { return held() == "a text"; }));
    shell->destroy("friends-chat");
    CHECK(comes([&] { return held() == ""; }));
}

TEST_CASE("alert and confirm are boxes of the desktop, and files are picked in one") {
    auto& [home, bus, core, shell] = desktop();
    REQUIRE(loads());
    for (int response : {GTK_RESPONSE_OK, GTK_RESPONSE_CANCEL}) {
        // The delay lets run return first. A confirm inside the script itself would hold it up
        // before the test could answer the box.
        run("setTimeout(() => document.title = confirm('Remove it?'), 50)");
        answer_box(response);
        CHECK(comes([&] { return run("return document.title") == (response == GTK_RESPONSE_OK ? "true" : "false"); }));
    }

    write_text(home / "game.zip", "");
    bool is_done = false;
    std::optional<std::filesystem::path> picked;
    // pick blocks its caller until the player has chosen, so it can't be called from the thread
    // that runs the loop.
    std::jthread other([&] {
        // The star takes the result out, which is itself optional: empty means that the player
        // cancelled. It is stored before the post, so it is there once is_done is true.
        picked = *shell->pick({.title = "Pick a game", .filters = {{"Games", {"zip"}}}, .folder = home.path});
        shell->post([&] { is_done = true; });
    });
    answer_box(GTK_RESPONSE_CANCEL);
    CHECK(comes([&] { return is_done; }));
    CHECK(!picked);
}

TEST_CASE("an open file dialog holds up its own window, and no other") {
    auto& [home, bus, core, shell] = desktop();
    REQUIRE(loads());
    REQUIRE(shell->open_window({.label = "friends-chat", .title = "Chat", .page = "/friends-chat.html"}));
    REQUIRE(comes([] { return run_script(find_view("Chat"), "return typeof __tolvu") == "object"; }));
    WebKitWebView *asking = find_view(main_window.title), *other = find_view("Chat");
    for (auto* view : {asking, other})
        run_script(view, "window.clicks = 0; addEventListener('mousedown', () => ++window.clicks)");
    bool is_done = false;
    std::jthread player([&] {
        (void)shell->pick({.title = "Open", .folder = home.path});
        shell->post([&] { is_done = true; });
    });
    // The box must be on the screen and not just made, since it holds up its window from then on.
    REQUIRE(comes([] { return find_box() && gtk_widget_get_mapped(GTK_WIDGET(find_box())); }));
    // The window that is held up is clicked first. When the click on the other one has arrived,
    // the first has had its chance as well.
    for (auto* view : {asking, other}) click(view, 5, 5);
    CHECK(comes([&] { return run_script(other, "return window.clicks") == "1"; }));
    CHECK(run_script(asking, "return window.clicks") == "0");
    answer_box(GTK_RESPONSE_CANCEL);
    CHECK(comes([&] { return is_done; }));
    shell->destroy("friends-chat");
}

// Says yes to whatever the boxes ask.
struct Agreeing {
    int questions = 0;                                        // besides the one for a name
    // Runs every 20 ms and answers at most one box each time. A box may stay open after its
    // answer, as a save box does while the question about replacing is asked, so answered ones are
    // marked "told" and passed over.
    static gboolean answer(gpointer self) {
        GList* windows = gtk_window_list_toplevels();
        for (GList* window = windows; window; window = window->next) {
            auto* widget = GTK_WIDGET(window->data);
            if (!GTK_IS_DIALOG(widget) || !gtk_widget_get_mapped(widget) || g_object_get_data(G_OBJECT(widget), "told")) continue;
            if (!GTK_IS_FILE_CHOOSER(widget)) ++static_cast<Agreeing*>(self)->questions;
            else if (g_autofree char* name = gtk_file_chooser_get_filename(GTK_FILE_CHOOSER(widget)); !name) continue;
            g_object_set_data(G_OBJECT(widget), "told", self);
            // A box without a button to accept, such as a mere notice, is dismissed instead.
            const bool may_agree = gtk_dialog_get_widget_for_response(GTK_DIALOG(widget), GTK_RESPONSE_ACCEPT);
            gtk_dialog_response(GTK_DIALOG(widget), may_agree ? GTK_RESPONSE_ACCEPT : GTK_RESPONSE_CANCEL);
            // The answer may have destroyed windows, which makes the rest of the list unreliable.
            break;
        }
        g_list_free(windows);
        return G_SOURCE_CONTINUE;
    }
    // The timer holds the address of this object, so it must not be moved, and the destructor has
    // to remove the timer.
    const guint timer = g_timeout_add(20, answer, this);
    ~Agreeing() { g_source_remove(timer); }
};

TEST_CASE("a file is saved with its extension, and an old one of that name is replaced only when the player says so") {
    auto& [home, bus, core, shell] = desktop();
    REQUIRE(loads());
    const auto films = home / "films";
    std::filesystem::create_directory(films);
    // "new" lies there without an extension, to show that the finished name is compared: "new"
    // becomes "new.mp4", which is free, so there is no question.
    for (const auto* name : {"old.mp4", "new"}) write_text(films / name, "");
    std::optional folder = films;                             // only at first: then the box begins where it was last
    struct Row { const char *typed, *saved; int questions; };
    // ".2027" isn't taken for an extension, so ".mp4" follows it, while ".MP4" counts whatever its
    // case. "old" becomes "old.mp4", which exists, and so brings the one question.
    for (const auto& [typed, saved, questions] : {Row{"new", "new.mp4", 0}, Row{"boats 1.1.2027", "boats 1.1.2027.mp4", 0},
                                                  Row{"Other.MP4", "Other.MP4", 0}, Row{"old", "old.mp4", 1}}) {
        CAPTURE(typed);
        // A new one for each row, so that its count starts at 0.
        const Agreeing player;
        bool is_done = false;
        std::optional<std::filesystem::path> picked;
        std::jthread other([&] {
            picked = *shell->pick({.kind = FileDialog::Kind::save_file, .title = "Save", .filters = {{"Film", {"mp4"}}},
                                  .file_name = typed, .folder = std::exchange(folder, std::nullopt)});
            shell->post([&] { is_done = true; });
        });
        CHECK(comes([&] { return is_done; }));
        CHECK(picked == films / saved);
        CHECK(player.questions == questions);
    }
}

TEST_CASE("where nothing is replaced, a taken name is asked for again") {
    auto& [home, bus, core, shell] = desktop();
    REQUIRE(loads());
    const auto backups = home / "backups";
    std::filesystem::create_directory(backups);
    write_text(backups / "old.tolvu-backup", "");
    // It accepts the name once and then answers the box that says it is taken. The save box is
    // marked by then and stays open.
    const Agreeing player;
    bool is_done = false;
    std::jthread other([&] {
        (void)shell->pick({.kind = FileDialog::Kind::save_file, .title = "Back up", .filters = {{"Backup", {"tolvu-backup"}}},
                           .file_name = "old", .folder = backups, .may_replace = false});
        shell->post([&] { is_done = true; });
    });
    CHECK(comes([&] { return player.questions == 1; }));
    // The taken name didn't end the call; the cancel below does.
    CHECK_FALSE(is_done);
    answer_box(GTK_RESPONSE_CANCEL);
    CHECK(comes([&] { return is_done; }));
}

TEST_CASE("panels that draw the tray icon themselves are told of it whenever they come, and their clicks arrive") {
    auto& [home, bus, core, shell] = desktop();
    core.told.clear();
    shell->show_tray("Tolvu");
    CHECK(!shell->has_tray());                                // nobody is there to show it

    // The panel has a connection of its own, so the launcher meets it as another member of the
    // bus, although both run in this process.
    struct Panel { Ref<GDBusConnection> bus; std::string item; bool shows_items = false; } panel;
    auto flags = GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT | G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
    panel.bus.reset(g_dbus_connection_new_for_address_sync(g_test_dbus_get_bus_address(bus.get()), flags, nullptr, nullptr, nullptr));
    REQUIRE(panel.bus);
    constexpr char name[] = "org.kde.StatusNotifierWatcher";
    GDBusNodeInfo* node = g_dbus_node_info_new_for_xml(
        "<node><interface name='org.kde.StatusNotifierWatcher'><method name='RegisterStatusNotifierItem'>"
        "<arg type='s' direction='in'/></method>"
        "<property name='IsStatusNotifierHostRegistered' type='b' access='read'/></interface></node>", nullptr);
    static constexpr GDBusInterfaceVTable registered = {
        .method_call = [](GDBusConnection*, const char*, const char*, const char*, const char*, GVariant* arguments,
                          GDBusMethodInvocation* call, gpointer panel) {
            const char* name;
            g_variant_get(arguments, "(&s)", &name);
            // Copied, because "&s" lends a pointer into the arguments. The name is later used to
            // call the item back.
            static_cast<Panel*>(panel)->item = name;
            g_dbus_method_invocation_return_value(call, nullptr);
        },
        .get_property = [](GDBusConnection*, const char*, const char*, const char*, const char*, GError**,
                           gpointer panel) {
            return g_variant_new_boolean(static_cast<Panel*>(panel)->shows_items);
        }};
    constexpr char path[] = "/StatusNotifierWatcher";
    // The object is there before the name is taken, so whoever sees the name appear can ask it at
    // once.
    g_dbus_connection_register_object(panel.bus.get(), path, node->interfaces[0], &registered, &panel, nullptr,
                                      nullptr);
    g_dbus_node_info_unref(node);
    const guint owned = g_bus_own_name_on_connection(panel.bus.get(), name, G_BUS_NAME_OWNER_FLAGS_NONE, nullptr,
                                                     nullptr, nullptr, nullptr);
    let_pass(100);
    CHECK(!shell->has_tray());                                // it only keeps the list
    // The changed property isn't announced by itself; the signal makes the launcher look again.
    panel.shows_items = true;
    g_dbus_connection_emit_signal(panel.bus.get(), nullptr, path, name, "StatusNotifierHostRegistered", nullptr,
                                  nullptr);
    REQUIRE(comes([&] { return !panel.item.empty(); }));
    CHECK(shell->has_tray());
    // These calls don't wait for a reply, as the launcher answers from the loop of this same
    // thread. A blocking call would stop the loop it depends on.
    for (auto [method, x] : {std::pair("Activate", 10), std::pair("ContextMenu", 20)})
        g_dbus_connection_call(panel.bus.get(), panel.item.c_str(), "/StatusNotifierItem", "org.kde.StatusNotifierItem",
                               method, g_variant_new("(ii)", x, 5), nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr,
                               nullptr, nullptr);
    CHECK(comes([&] { return core.told.size() == 2; }));
    CHECK(core.told == std::vector<std::string>{"left click at 10, 5", "right click at 20, 5"});

    struct Read { GVariant* properties = nullptr; } read;
    g_dbus_connection_call(
        panel.bus.get(), panel.item.c_str(), "/StatusNotifierItem", "org.freedesktop.DBus.Properties", "GetAll",
        g_variant_new("(s)", "org.kde.StatusNotifierItem"), G_VARIANT_TYPE("(a{sv})"), G_DBUS_CALL_FLAGS_NONE, -1, nullptr,
        [](GObject* bus, GAsyncResult* result, gpointer read) {
            // Null if the call failed, in which case the wait below runs out. Otherwise the test
            // owns the result and releases it at the end.
            static_cast<Read*>(read)->properties = g_dbus_connection_call_finish(G_DBUS_CONNECTION(bus), result, nullptr);
        }, &read);
    REQUIRE(comes([&] { return read.properties != nullptr; }));
    g_autofree char* text = g_variant_print(read.properties, FALSE);
    CHECK(std::string(text).contains("'Tolvu', '')>"));       // the tooltip
    CHECK(std::string(text).contains("'IconPixmap': <[(128, 128, "));
    g_variant_unref(read.properties);

    // The launcher has to notice by itself that the panel is gone.
    g_bus_unown_name(owned);
    CHECK(comes([&] { return !shell->has_tray(); }));
}

TEST_CASE("links and folders are handed to the player's own programs") {
    auto& [home, bus, core, shell] = desktop();
    // Stands in for the real xdg-open. It writes each argument on a line of its own beside itself,
    // and refuses addresses that begin with "nobody:".
    write_text(home / "xdg-open", "#!/bin/sh\nprintf '%s\\n' \"$@\" > \"${0%/*}/opened\"\ncase $1 in nobody:*) exit 3; esac\n");
    std::filesystem::permissions(home / "xdg-open", std::filesystem::perms::owner_all);
    const std::string path = getenv("PATH");
    setenv("PATH", (home.path.string() + ":" + path).c_str(), 1);
    // The address is full of characters that a shell would act on. It must arrive unchanged as one
    // argument: had it been split, the result would have several lines.
    CHECK(shell->open("https://example.org/?a=$(touch x)&b='c d'"));
    CHECK(comes([&] { return text_in(home / "opened") == "https://example.org/?a=$(touch x)&b='c d'\n"; }));
    CHECK(comes([&] { return !shell->open("nobody:knows"); }));               // a slow refusal is missed
    setenv("PATH", "/nowhere", 1);
    CHECK(!shell->open("https://example.org/"));
    // Put back because later tests start programs by name.
    setenv("PATH", path.c_str(), 1);
}

// The last one: it takes the windows with it.
TEST_CASE("a window lies over a game that fills the screen, and has the keyboard there until the game gets it back") {
    REQUIRE(loads());
    auto& shell = *desktop().shell;
    const Program manager = manage_windows();
    const Program game = open_window("Full screen", "gtk.gtk_window_fullscreen(window)");
    // front() is empty while no window is in front, so that is checked first.
    const auto is_in_front = [&] {
        const auto front = shell.desktop().front();
        return front && front->pid == game.pid() && front->place.x == 0 && front->place.width == shell.monitors()[0].area.width;
    };
    REQUIRE(comes(is_in_front));
    const auto number = shell.desktop().front()->id;

    // Made hidden, so that it has its place and the game below it before it is first seen.
    REQUIRE(shell.open_window({.label = "over", .title = "Over", .page = "/index.html", .visible = false, .decorated = false}));
    shell.place("over", {10, 10, 300, 200});
    shell.lie_over("over", number);
    shell.show("over");
    shell.focus("over");
    CHECK(comes([&] { return shell.window("over")->focused; }));
    CHECK(comes([&] { return run_script(find_view("Over"), "return document.hasFocus()") == "true"; }));

    // A key that the launcher listens for everywhere takes the keyboard while it is down.
    REQUIRE(shell.desktop().listen_for("f9", platform::Desktop::Use::own, [] {}));
    type({"keydown", "F9"});
    CHECK(comes([&] { return !gtk_window_is_active(GTK_WINDOW(gtk_widget_get_toplevel(GTK_WIDGET(find_view("Over"))))); }));
    // GTK has just called the window inactive, but the shell must not take the held key for a loss
    // of the focus.
    CHECK(shell.window("over")->focused);
    type({"keyup", "F9"});
    shell.desktop().forget("f9");

    shell.desktop().focus(number);
    CHECK(comes(is_in_front));
    CHECK(comes([&] { return !shell.window("over")->focused; }));
    shell.destroy("over");
}

TEST_CASE("a window gets keys and clicks above a game that keeps the focus, also when that has them for itself") {
    REQUIRE(loads());
    auto& shell = *desktop().shell;
    // The devices that the game grabs, as play_full_screen puts them into its script.
    constexpr std::string_view nothing = "0", pointer = "1", all = "15";
    for (const auto taken : {nothing, pointer, all}) {
        CAPTURE(taken);
        const Program manager = manage_windows();
        const Program game = play_full_screen(taken);
        // Gives an empty window when there is none, so the conditions can read its fields without
        // a check.
        const auto front = [&] { return shell.desktop().front().value_or(platform::ForeignWindow()); };
        REQUIRE(comes([&] { return front().pid == game.pid() && front().is_full_screen; }));
        // This point will lie inside the window, which covers 400 by 300 from the corner, so the
        // later clicks are meant for it.
        type({"mousemove", "200", "150"});

        REQUIRE(shell.open_window({.label = "holds", .title = "Holds", .page = "/index.html", .visible = false,
                                   .decorated = false, .resizable = false, .holds_input = true}));
        shell.place("holds", {0, 0, 400, 300});
        auto* view = find_view("Holds");
        const auto state = [&] { return run_script(view, "return typeof __tolvu + document.readyState"); };
        REQUIRE(comes([&] { return state() == "objectcomplete"; }));
        run_script(view, "window.heard = ''; addEventListener('keydown', event => heard += event.key, true);"
                         "addEventListener('mousedown', () => heard += '!', true)");
        type({"keydown", "w"});                               // a player who walks: it stays the game's
        CHECK(comes([&] { return front().title != "0"; }));
        shell.show("holds");
        // The shell already calls the window focused, but the page gets the keyboard only when "w"
        // is up. Otherwise the game would miss the release and the player would walk on.
        CHECK(shell.window("holds")->focused);
        let_pass(100);
        CHECK(run_script(view, "return document.hasFocus()") == "false");
        type({"keyup", "w"});
        REQUIRE(comes([&] { return run_script(view, "return document.hasFocus()") == "true"; }));
        // From here the count must stand still while the page hears the input.
        std::string told = front().title;
        type({"key", "a", "click", "1", "key", "b"});
        CHECK(comes([&] { return run_script(view, "return heard") == "a!b"; }));
        CHECK(front().pid == game.pid());

        {
            const ClocksAhead long_read(std::chrono::minutes(2));             // what locks the screen may have them now
            let_pass(300);
            type({"key", "e", "key", "f"});
            CHECK(comes([&] { return run_script(view, "return heard") == "a!bef"; }));
            CHECK(front().title == told);
        }

        if (taken == all) {                                   // it hears of Alt+Tab what it would without the window
            type({"keydown", "alt", "key", "Tab", "keyup", "alt"});
            // Alt and Tab are two presses, hence two more.
            CHECK(comes([&] { return front().title == std::to_string(std::stoi(told) + 2); }));
        }
        if (taken == pointer) {                               // nor does the player lose them to a launcher that hangs
            let_pass(300);
            // This sleep stops the shell's loop, as if the launcher hung. The wait below sleeps
            // too instead of using comes, which would bring the loop back to life. The key and the
            // click come from another program, and the game must count both.
            g_usleep(8 * G_USEC_PER_SEC);
            const Program typing("xdotool", {"key", "g", "click", "1"});
            const auto has_both = [&] { return std::stoi(front().title) >= std::stoi(told) + 2; };
            for (int i = 0; i < 500 && !has_both(); ++i) g_usleep(10'000);
            CHECK(has_both());
        }
        if (taken != nothing) {
            CHECK(comes([&] { return !shell.window("holds")->visible; }));
            shell.show("holds");
            const auto hears = [&] {                          // the page may not have noticed that it was gone
                type({"key", "h"});
                return run_script(view, "return heard").ends_with("h");
            };
            REQUIRE(comes(hears));
            // The game heard some of the input in between, so the count is read anew.
            told = front().title;
        }

        type({"keydown", "c"});                               // with this one it is closed
        // "c" is still down while the window goes, comes back and is destroyed. The game must hear
        // none of it, and the "d" after it proves that the keyboard is the game's again.
        shell.hide("holds");
        shell.show("holds");                                  // and back at once, with the mouse on its way
        type({"mousemove_relative", "5", "5"});
        shell.destroy("holds");
        type({"keyup", "c"});
        let_pass(100);
        CHECK(front().title == told);
        type({"key", "d"});
        CHECK(comes([&] { return front().title != told; }));
    }
}

TEST_CASE("a floating window lets clicks through, and follows the pointer once it accepts them") {
    REQUIRE(loads());
    auto& shell = *desktop().shell;
    REQUIRE(shell.open_window({.label = "note", .title = "Note", .page = "/index.html", .width = 300, .height = 200,
                               .visible = false, .decorated = false, .floating = true}));
    shell.place("note", {400, 300, 300, 200});
    shell.show("note");
    REQUIRE(comes([] { return run_script(find_view("Note"), "return typeof __tolvu") == "object"; }));
    const auto note = [&] { return *shell.window("note"); };
    type({"mousemove", "500", "400"});
    CHECK_FALSE(is_below_pointer("Note"));
    CHECK_FALSE(note().focused);
    // The main window isn't a floating one, so this is refused.
    CHECK_FALSE(shell.accept_clicks("main", true));

    CHECK(shell.accept_clicks("note", true));
    CHECK(comes([] { return is_below_pointer("Note"); }));    // its shape changes with the next drawing
    run_script(find_view("Note"), "addEventListener('pointerdown', () => window.isPressed = true)");
    type({"mousedown", "1"});
    // The button has to be down in the page before the drag begins, as it does when a player
    // drags.
    REQUIRE(comes([] { return run_script(find_view("Note"), "return window.isPressed") == "true"; }));
    shell.drag("note");
    type({"mousemove", "530", "360"});
    // The pointer went 30 to the right and 40 up, from 500, 400 to 530, 360, so the window goes
    // from 400, 300 to 430, 260 and keeps its size.
    CHECK(comes([&] { return note().place == Rectangle{430, 260, 300, 200}; }));
    type({"mouseup", "1"});

    shell.hide("note");                                       // and it stays there
    shell.accept_clicks("note", false);
    shell.show("note");
    CHECK(note().place == Rectangle{430, 260, 300, 200});
    CHECK_FALSE(is_below_pointer("Note"));
    shell.destroy("note");
}

TEST_CASE("a page hears of the mouse's buttons for going back and forward") {
    REQUIRE(loads());
    auto& shell = *desktop().shell;
    REQUIRE(shell.open_window({.label = "buttons", .title = "Buttons", .page = "/index.html", .width = 300,
                               .height = 200, .visible = false, .decorated = false, .floating = true}));
    shell.place("buttons", {400, 300, 300, 200});
    shell.show("buttons");
    REQUIRE(shell.accept_clicks("buttons", true));
    auto* view = find_view("Buttons");
    REQUIRE(comes([&] { return run_script(view, "return typeof __tolvu") == "object"; }));
    run_script(view, "window.heard = []; addEventListener('mouseup', event => heard.push(event.button))");
    type({"mousemove", "500", "400"});
    REQUIRE(comes([] { return is_below_pointer("Buttons"); }));
    // X numbers these buttons 8 and 9, and pages know them as 3 and 4.
    type({"click", "8", "click", "9"});
    CHECK(comes([&] { return run_script(view, "return heard.filter(button => button > 2).join()") == "3,4"; }));
    shell.destroy("buttons");
}

TEST_CASE("the ground of a floating window ends below what stands on it, unless the player arranges it") {
    REQUIRE(loads());
    auto& shell = *desktop().shell;
    constexpr std::uint32_t blue = 0x204060;
    REQUIRE(shell.open_window({.label = "ground", .title = "Ground", .page = "/pin.html", .visible = false,
                               .decorated = false, .floating = true, .background = blue}));
    shell.place("ground", {400, 300, 300, 200});
    shell.show("ground");
    // Nothing is drawn yet, so the window must not cover the game with an empty ground.
    CHECK(is_cut_to_nothing("Ground"));
    // Its own script has written by then.
    REQUIRE(comes([] { return run_script(find_view("Ground"), "return typeof __tolvu + document.readyState") == "objectcomplete"; }));
    run_script(find_view("Ground"), "document.body.textContent = 'The door';"
                                    "document.documentElement.style = document.body.style = 'background: #204060'");
    // Reads the screen itself and not the window, so it sees what the player would. The three
    // bytes are put together as in blue: 0x20, 0x40 and 0x60 give 0x204060.
    const auto is_blue = [](int x, int y) {
        const Ref<GdkPixbuf> pixel(gdk_pixbuf_get_from_window(gdk_get_default_root_window(), x, y, 1, 1));
        const guchar* colour = gdk_pixbuf_read_pixels(pixel.get());
        return (colour[0] << 16 | colour[1] << 8 | colour[2]) == blue;
    };
    // The window reaches from 300 to 500 down. 318 is beside the single line of text and 490 near
    // the lower edge; 690 is far enough right to miss the letters.
    const auto is_short = [&] { return is_blue(690, 318) && !is_blue(690, 490); };
    CHECK(comes(is_short));
    CHECK_FALSE(says_opaque("Ground"));                       // compositors would not let the game shine through
    shell.accept_clicks("ground", true);
    CHECK(comes([&] { return is_blue(690, 318) && is_blue(690, 490); }));
    // A note that does not change costs the game nothing.
    GdkFrameClock* clock = gtk_widget_get_frame_clock(GTK_WIDGET(find_view("Ground")));
    // Fewer than three new frames in 200 ms count as still. Drawing without a pause at 60 frames a
    // second would make about twelve.
    const auto is_still = [&] {
        const auto drawn = gdk_frame_clock_get_frame_counter(clock);
        let_pass(200);
        return gdk_frame_clock_get_frame_counter(clock) < drawn + 3;
    };
    CHECK(comes(is_still));
    shell.accept_clicks("ground", false);
    CHECK(comes(is_short));
    CHECK(comes(is_still));
    shell.destroy("ground");
}

TEST_CASE("quitting ends the loop, and nobody goes on waiting for the player") {
    auto& [home, bus, core, shell] = desktop();
    // Begins with a value, so that finding it empty proves that pick came back with nothing.
    std::optional<std::filesystem::path> picked = "not yet";
    std::jthread waiting([&] { picked = *shell->pick({.title = "Pick a game"}); });
    // The timer calls quit from inside the loop that run starts below; the comma then gives back
    // the value that ends the timer.
    g_timeout_add(200, [](gpointer shell) -> gboolean { return static_cast<Shell*>(shell)->quit(3), G_SOURCE_REMOVE; }, shell.get());
    CHECK(shell->run() == 3);
    // Joined before picked is read. If quitting left pick waiting, the test would hang here.
    waiting.join();
    CHECK(!picked);
    CHECK(!shell->window("main"));
    CHECK(core.told.back() == "exiting");
}
