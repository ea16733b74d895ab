#include "platform/desktop.h"
#include "shell_gtk/programs.h"
#include "support/folder.h"
#include <algorithm>
#include <atomic>
#include <doctest/doctest.h>
#include <xcb/xcb.h>

using namespace platform;

namespace {

struct Screen {
    Program manager = manage_windows();
    std::atomic<int> changes = 0;                             // of the window in front; told until the desktop's end
    std::unique_ptr<Desktop> desktop = x11_desktop();
    std::atomic<int> presses = 0;

    bool shows_in_front(const Program& program) {
        return comes([&] { auto front = desktop->front(); return front && front->pid == program.pid() && front->visible; });
    }
};

}

TEST_CASE("other programs' windows are found, with the program that has them, and take the focus when they are to") {
    Screen screen;
    REQUIRE(screen.desktop->is_available());
    const Program first = open_window("Harbour");
    REQUIRE(screen.shows_in_front(first));
    const auto window = *screen.desktop->front();
    CHECK(window.title == "Harbour");
    CHECK(window.place.width == 400);
    CHECK(window.place.height == 300);
    CHECK_FALSE(window.minimised);

    auto second = std::make_optional(open_window("Open sea"));
    REQUIRE(screen.shows_in_front(*second));
    CHECK(comes([&] { return screen.desktop->windows().at(0).title == "Open sea"; }));
    const auto gone = *screen.desktop->front();
    screen.desktop->when_front_changes([&] { ++screen.changes; });
    screen.desktop->focus(window.id);
    CHECK(screen.shows_in_front(first));
    CHECK(comes([&] { return screen.changes > 0; }));
    second.reset();
    CHECK(comes([&] { return !screen.desktop->find(gone.id, gone.pid); }));
}

TEST_CASE("a game that is asked to end saves as when its window is closed, also behind a script") {
    Screen screen;
    TemporaryFolder folder;
    const auto play = [&](const std::string& closed, const std::string& more = "") {
        const std::string script = window_script("Harbour", more + R"(
from ctypes import CFUNCTYPE, c_int
closed = CFUNCTYPE(c_int, c_void_p, c_void_p, c_void_p)(lambda *_: )" + closed + R"()
gtk.g_signal_connect_data(window, b'delete-event', closed, None, None, 0)
gtk.gtk_window_set_title(window, b'Open sea')
)");
        auto game = Process::start({"/bin/sh", {"-c", "python3 -c \"$0\" & wait", script}, folder.path}).value();
        REQUIRE(comes([&] {                                   // the manager lists it a moment after it has the focus
            return std::ranges::count(screen.desktop->windows(), "Open sea", &ForeignWindow::title) > 0;
        }));
        return game;
    };
    auto saving = play("open('save', 'w').write('level 9') and gtk.gtk_main_quit()");
    CHECK(saving.ask_to_end(std::chrono::seconds(60)));
    CHECK(saving.ask_to_end(std::chrono::seconds(60)));      // pressed twice
    CHECK(comes([&] { return saving.has_ended(); }));
    CHECK(text_in(folder / "save") == "level 9");

    // Some programs have a hidden window own the one that shows.
    std::filesystem::remove(folder / "save");
    auto owned = play("open('save', 'w').write('level 9') and gtk.gtk_main_quit()", R"(
owner = c_void_p(gtk.gtk_window_new(0))
gtk.gtk_widget_realize(owner)
gtk.gtk_window_set_transient_for(window, owner)
)");
    CHECK(owned.ask_to_end(std::chrono::seconds(60)));
    CHECK(comes([&] { return owned.has_ended(); }));
    CHECK(text_in(folder / "save") == "level 9");

    auto staying = play("1");                                 // a question that nobody answers, say
    CHECK(staying.ask_to_end(std::chrono::milliseconds(300)));
    CHECK_FALSE(staying.has_ended());
    CHECK(comes([&] { return staying.has_ended(); }));
}

TEST_CASE("a combination is heard once for each press, also while a game has the keyboard for itself") {
    Screen screen;
    std::vector<std::string> heard;                           // read after the presses only
    const auto listen_for = [&](const char* keys, Desktop::Use use) {
        return screen.desktop->listen_for(keys, use, [&, keys] { heard.emplace_back(keys), ++screen.presses; });
    };
    REQUIRE(listen_for("ctrl-shift-k", Desktop::Use::own));
    REQUIRE(listen_for("f12", Desktop::Use::shared));
    const Program other = open_window("Harbour");
    REQUIRE(screen.shows_in_front(other));

    // The modifiers are let go first.
    type({"key", "ctrl+shift+k"});
    CHECK(comes([&] { return screen.presses == 1; }));
    type({"key", "k", "ctrl+k", "alt+ctrl+shift+k", "F12"});
    CHECK(comes([&] { return screen.presses == 2; }));

    const Program game = open_window("Jealous", R"(
from time import sleep
x = CDLL('libX11.so.6')
x.XOpenDisplay.restype = c_void_p
screen = c_void_p(x.XOpenDisplay(None))
while x.XGrabKeyboard(screen, x.XDefaultRootWindow(screen), 1, 1, 1, 0): sleep(.01)
x.XSync(screen, 0)
gtk.gtk_window_set_title(window, b'Has the keyboard')
)");
    REQUIRE(comes([&] { auto front = screen.desktop->front(); return front && front->title == "Has the keyboard"; }));
    type({"key", "ctrl+shift+k"});
    CHECK(comes([&] { return screen.presses == 3; }));

    screen.desktop->forget("ctrl-shift-k");
    type({"key", "ctrl+shift+k", "shift+F12"});
    CHECK(comes([&] { return screen.presses == 4; }));
    screen.desktop->forget("f12");
    CHECK(heard == std::vector<std::string>{"ctrl-shift-k", "f12", "ctrl-shift-k", "f12"});
}

TEST_CASE("a combination is heard in every layout, whatever other programs say meanwhile") {
    Screen screen;
    const auto listen = [&] {
        return screen.desktop->listen_for("ctrl-shift-k", Desktop::Use::own, [&] { ++screen.presses; });
    };
    const auto lay_out = [](const char* layout) {
        Program change("setxkbmap", {layout});
        comes([&] { return change.process.has_ended(); });
    };
    REQUIRE(listen());
    xcb_client_message_event_t greeting = {.response_type = XCB_CLIENT_MESSAGE, .format = 32};       // of a panel, say
    greeting.window = xcb_setup_roots_iterator(xcb_get_setup(stays)).data->root;
    xcb_send_event(stays, false, greeting.window, 0xff'ffff, reinterpret_cast<const char*>(&greeting));
    xcb_flush(stays);
    type({"key", "ctrl+shift+k"});
    CHECK(comes([&] { return screen.presses == 1; }));

    const std::string key = "ctrl+shift+45";                  // it has no Latin letter now
    lay_out("ru");
    type({"key", key});
    CHECK(comes([&] { return screen.presses == 2; }));
    screen.desktop->forget("ctrl-shift-k");
    CHECK(listen());
    type({"key", key});
    CHECK(comes([&] { return screen.presses == 3; }));
    lay_out("us");
    CHECK(screen.desktop->is_available());
}

TEST_CASE("a combination belongs to one program") {
    const auto one = x11_desktop(), other = x11_desktop();
    REQUIRE(one->listen_for("alt-shift-k", Desktop::Use::own, [] {}));
    CHECK_FALSE(other->listen_for("alt-shift-k", Desktop::Use::own, [] {}));
    CHECK(other->listen_for("alt-shift-k", Desktop::Use::shared, [] {}));
    other->forget("alt-shift-k");
    one->forget("alt-shift-k");
    CHECK(comes([&] { return other->listen_for("alt-shift-k", Desktop::Use::own, [] {}); }));
}

TEST_CASE("who films a window that is kept whole sees all of it, and nothing of what lies over it") {
    constexpr std::uint32_t blue = 0xff, red = 0xff0000;
    const std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)> x(xcb_connect(nullptr, nullptr), xcb_disconnect);
    const auto* screen = xcb_setup_roots_iterator(xcb_get_setup(x.get())).data;
    const auto show = [&](std::int16_t at, std::uint16_t side, std::uint32_t colour) {
        const auto window = xcb_generate_id(x.get());
        const std::uint32_t values[] = {colour, true};
        xcb_create_window(x.get(), XCB_COPY_FROM_PARENT, window, screen->root, at, at, side, side, 0,
                          XCB_WINDOW_CLASS_INPUT_OUTPUT, screen->root_visual,
                          XCB_CW_BACK_PIXEL | XCB_CW_OVERRIDE_REDIRECT, values);
        xcb_map_window(x.get(), window);
        return window;
    };
    const auto game = show(0, 100, blue);
    show(20, 30, red);
    const auto count = [&](std::uint32_t colour) {
        const auto asked = xcb_get_image(x.get(), XCB_IMAGE_FORMAT_Z_PIXMAP, game, 0, 0, 100, 100, ~0u);
        const std::unique_ptr<xcb_get_image_reply_t, decltype(&std::free)> image(
            xcb_get_image_reply(x.get(), asked, nullptr), std::free);
        REQUIRE(image);
        const auto* pixels = reinterpret_cast<const std::uint32_t*>(xcb_get_image_data(image.get()));
        return std::count_if(pixels, pixels + 10'000, [&](std::uint32_t pixel) { return (pixel & 0xffffff) == colour; });
    };
    CHECK(comes([&] { return count(blue) == 9'100; }));

    const auto desktop = x11_desktop();
    auto whole = desktop->keep_whole(game);
    REQUIRE(whole);
    CHECK(count(red) == 0);
    CHECK(comes([&] { return count(blue) == 10'000; }));
    whole.reset();
    CHECK(comes([&] { return count(blue) == 9'100; }));
}
