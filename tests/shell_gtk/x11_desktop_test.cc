#include "app/load.h"
#include "launch/tracking.h"
#include "marketplace/previews/play.h"
#include "platform/desktop.h"
#include "shell_gtk/programs.h"
#include "support/profile.h"
#include <algorithm>
#include <atomic>
#include <csignal>
#include <doctest/doctest.h>
#include <thread>
#include <xcb/xcb.h>

using namespace platform;
using namespace std::chrono_literals;

namespace {

// For `Screen::play`: whether to save, which is answered by a key.
constexpr const char* asking = R"(
def ask():
    question = new_window()
    def answer(_, event, __):
        key = chr(c_uint.from_address(event + 28).value)
        if key == 'y': open('save', 'w').write('level 9') and gtk.gtk_main_quit()
        if key == 'n': gtk.gtk_widget_destroy(question)
        return 1
    connect(question, b'key-press-event', answer)
    gtk.gtk_window_set_title(question, b'Save?')
    gtk.gtk_window_set_transient_for(question, window)
    gtk.gtk_widget_show(question)
    return 1
)";

struct Screen {
    Program manager = manage_windows();
    std::atomic<int> changes = 0;                             // of the window in front; told until the desktop's end
    std::unique_ptr<Desktop> desktop = x11_desktop();
    std::atomic<int> presses = 0;

    bool shows_in_front(const Program& program) {
        return comes([&] { auto front = desktop->front(); return front && front->pid == program.pid() && front->visible; });
    }
    // A game behind a script. Its window answers its title bar with `closed`; 1: it stays.
    Process play(const TemporaryFolder& folder, const std::string& closed, const std::string& more = "") {
        const std::string script = window_script("Harbour", R"(
from ctypes import CFUNCTYPE, c_int, c_uint
new_window = lambda: c_void_p(gtk.gtk_window_new(0))
kept = []
def connect(window, signal, act):
    kept.append(CFUNCTYPE(c_int, c_void_p, c_void_p, c_void_p)(act))
    gtk.g_signal_connect_data(window, signal, kept[-1], None, None, 0)
)" + more + R"(
connect(window, b'delete-event', lambda *_: )" + closed + R"()
gtk.gtk_window_set_title(window, b'Open sea')
)");
        const auto before = count("Open sea");
        auto game = Process::start({"/bin/sh", {"-c", "python3 -c \"$0\" & wait", script}, folder.path}).value();
        REQUIRE(comes([&] { return count("Open sea") > before; }));           // listed a moment after it has the focus
        return game;
    }
    std::ptrdiff_t count(std::string_view title) {
        return std::ranges::count(desktop->windows(), title, &ForeignWindow::title);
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
    const char* saves = "open('save', 'w').write('level 9') and gtk.gtk_main_quit()";
    auto saving = screen.play(folder, saves);
    CHECK(saving.ask_to_end(60s));
    CHECK(saving.ask_to_end(60s));                            // pressed twice
    CHECK(comes([&] { return saving.has_ended(); }));
    CHECK(text_in(folder / "save") == "level 9");

    // Some programs have a hidden window own the one that shows.
    std::filesystem::remove(folder / "save");
    auto owned = screen.play(folder, saves, R"(
owner = new_window()
gtk.gtk_widget_realize(owner)
gtk.gtk_window_set_transient_for(window, owner)
)");
    CHECK(owned.ask_to_end(60s));
    CHECK(comes([&] { return owned.has_ended(); }));
    CHECK(text_in(folder / "save") == "level 9");

    auto hanging = screen.play(folder, "(lambda: __import__('time').sleep(99))", R"(
tools = new_window()
gtk.gtk_window_set_title(tools, b'Tools')
gtk.gtk_window_set_transient_for(tools, window)
gtk.gtk_widget_show(tools)
)");
    REQUIRE(comes([&] { return screen.count("Tools") == 1; }));          // what came later would be a question
    CHECK(hanging.ask_to_end(300ms));
    CHECK_FALSE(hanging.has_ended());
    CHECK(comes([&] { return hanging.has_ended(); }));
}

TEST_CASE("a game that asks inside its own window comes to the front, and ends when it is stopped once more") {
    Screen screen;
    TemporaryFolder folder;
    const auto ask = [&](Process& game) {
        const Program launcher = open_window("Harbour");
        REQUIRE(screen.shows_in_front(launcher));
        CHECK(game.ask_to_end(3s));
        REQUIRE(comes([&] { return game.is_asking_player(); }));
        CHECK(comes([&] { auto front = screen.desktop->front(); return front && front->title == "Open sea"; }));
    };
    auto game = screen.play(folder, "1");
    ask(game);
    {
        const Program launcher = open_window("Harbour");
        REQUIRE(screen.shows_in_front(launcher));
        ::kill(-pid_t(game.id().pid), SIGSTOP);               // it stalls
        REQUIRE(comes([&] { return !game.is_asking_player(); }));
        ::kill(-pid_t(game.id().pid), SIGCONT);
        REQUIRE(comes([&] { return game.is_asking_player(); }));
        std::this_thread::sleep_for(300ms);
        CHECK(screen.desktop->front()->pid == launcher.pid());
    }
    {
        const ClocksAhead later(31s);
        CHECK_FALSE(game.has_ended());
        REQUIRE(comes([&] { return !game.is_asking_player(); }));
        const ClocksAhead much_later(6s);
        CHECK_FALSE(game.has_ended());
        CHECK_FALSE(game.is_ending());                        // he plays on
    }
    ask(game);
    const auto asked = steady_now();
    CHECK(comes([&] { return type({"key", "n"}), let_pass(200), !game.is_asking_player(); }));       // he plays on
    CHECK(steady_now() - asked < 20s);
    ask(game);
    const ClocksAhead later(4s);
    CHECK(game.ask_to_end(3s));
    CHECK_FALSE(game.has_ended());
    CHECK(comes([&] { return game.has_ended(); }));
}

TEST_CASE("a game that asks its player whether to save waits for the answer, and goes on if he cancels") {
    Screen screen;
    TemporaryFolder folder;
    const auto is_asked = [&] {
        return comes([&] { auto front = screen.desktop->front(); return front && front->title == "Save?"; });
    };
    auto game = screen.play(folder, "ask()", asking);
    const Program launcher = open_window("Harbour");          // where the player stops the game
    REQUIRE(screen.shows_in_front(launcher));
    const auto place_of_press = *screen.desktop->front();
    CHECK(game.ask_to_end(10ms));
    REQUIRE(is_asked());
    CHECK(comes([&] { return game.is_asking_player(); }));
    for (const auto passed : {2000ms, 3500ms}) {              // pressed again and again
        const ClocksAhead later(passed);
        screen.desktop->focus(place_of_press.id);
        REQUIRE(screen.shows_in_front(launcher));
        CHECK(game.ask_to_end(10ms));
        CHECK(is_asked());
    }
    {
        const ClocksAhead later(60s);
        CHECK_FALSE(game.has_ended());
    }
    type({"key", "n"});
    CHECK(comes([&] { return !game.is_asking_player(); }));
    CHECK_FALSE(game.has_ended());
    CHECK(game.is_ending());                                  // it may be saving
    {
        const ClocksAhead later(6s);
        CHECK_FALSE(game.has_ended());
        CHECK_FALSE(game.is_ending());
    }
    CHECK(game.ask_to_end(10ms));
    REQUIRE(is_asked());
    type({"key", "y"});
    CHECK(comes([&] { return game.has_ended(); }));
    CHECK(text_in(folder / "save") == "level 9");

    std::filesystem::remove(folder / "save");
    auto other = screen.play(folder, "ask()", asking);
    CHECK(other.ask_to_end(60s));
    CHECK(comes([&] { return other.is_asking_player(); }));
    const ClocksAhead later(4s);
    CHECK(other.ask_to_end(60s));
    CHECK(comes([&] { return other.has_ended(); }));
    CHECK_FALSE(std::filesystem::exists(folder / "save"));
}

TEST_CASE("a preview ends with the launcher also while it asks its player something, and a stopped game goes on") {
    Screen screen;
    TemporaryFolder folder;
    Core core = app::load(folder.path).value();
    const auto play = [&](const char* name, launch::Launch::Kind kind) {
        auto process = screen.play(folder, "ask()", asking);
        const ProgramId id = process.id();
        REQUIRE(launch::track(core, name, std::move(process), {.kind = kind}));
        return id;
    };
    const auto preview = play("kites", launch::Launch::Kind::preview), game = play("boats", launch::Launch::Kind::game);
    REQUIRE(launch::stop_game(core, "boats"));
    REQUIRE(comes([&] { return launch::running_game(core, "boats")->process.is_asking_player(); }));
    std::atomic<bool> has_ended = false;
    const std::jthread end([&] { launch::end_sessions(core), has_ended = true; });
    CHECK(comes([&] { return screen.count("Save?") == 2; }));
    CHECK_FALSE(has_ended);
    const ClocksAhead later(12s);
    REQUIRE(comes([&] { return has_ended.load(); }));
    CHECK(comes([&] { return !is_running(preview); }));
    auto left = Process::find(game);
    REQUIRE(left);
    left->stop();
}

TEST_CASE("the launcher ends at once when the player has just chosen to play on") {
    Screen screen;
    TemporaryFolder folder;
    Core core = app::load(folder.path).value();
    REQUIRE(launch::track(core, "boats", screen.play(folder, "ask()", asking), {}));
    auto& game = launch::running_game(core, "boats")->process;
    const ProgramId id = game.id();
    REQUIRE(launch::stop_game(core, "boats"));
    REQUIRE(comes([&] { return game.is_asking_player(); }));
    type({"key", "n"});
    REQUIRE(comes([&] { return !game.is_asking_player(); }));
    const auto begun = steady_now();
    launch::end_sessions(core);
    CHECK(steady_now() - begun < 3s);
    auto left = Process::find(id);
    REQUIRE(left);
    left->stop();
}

TEST_CASE("a preview counts as stopped once it asks its player whether to save") {
    Screen screen;
    Profile player;
    const std::string listing = Uuid::random().text(), publication = Uuid::random().text();
    const previews::Target target = {std::string(32, 'b'), listing, publication, "x64", 1'000, "1.0"};
    {
        const auto core = player.store.lock().value();
        const launch::PreviewOwner owner{target.account_key, core->sessions->identity};
        REQUIRE(launch::track(*core, "private-preview:" + target.publication_id,
                              screen.play(player.folder, "ask()", asking),
                              {.kind = launch::Launch::Kind::preview, .owner = owner}));
    }
    CHECK(previews::stop_preview(player.store, target));
    const auto core = player.store.lock().value();
    auto* left = previews::running_preview(*core, target.publication_id);
    REQUIRE(left);
    CHECK(left->process.is_asking_player());
    left->process.stop();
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
