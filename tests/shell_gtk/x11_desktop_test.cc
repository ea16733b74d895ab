/*
 * Tests on a live X server how other programs' windows are found, focused, asked to close and
 * filmed, and how key combinations are heard. Most tests build a Screen, which starts a window
 * manager and then a desktop; play puts a small GTK game behind a shell into it and returns once
 * its window is listed. A game reports through files in a temporary folder, through its exit code
 * or by staying alive. The effects cross several processes, so they are mostly awaited with comes,
 * and a test brings the right window to the front before it types.
 */
#include "app/load.h"
#include "launch/tracking.h"
#include "platform/x11_connection.h"
#include "shell_gtk/programs.h"
#include "support/folder.h"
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
belongs = lambda question: gtk.gtk_window_set_transient_for(question, window)
def ask():
    question = new_window()
    def answer(_, event, __):
        key = chr(c_uint.from_address(event + 28).value)
        if key == 'y': open('save', 'w').write('level 9') and gtk.gtk_main_quit()
        if key == 'n': gtk.gtk_widget_destroy(question)
        return 1
    connect(question, b'key-press-event', answer)
    connect(question, b'delete-event', lambda *_: open('closed', 'w').close())
    gtk.gtk_window_set_title(question, b'Save?')
    gtk.gtk_window_set_modal(question, 1)
    belongs(question)
    gtk.gtk_widget_show(question)
    return 1
)";

// The order of the members matters: the window manager is started before the desktop, and changes
// is declared ahead of the desktop so that it outlives it, since the callback that counts into it
// may still run while the desktop is being destroyed.
struct Screen {
    Program manager = manage_windows();
    std::atomic<int> changes = 0;                             // of the window in front; told until the desktop's end
    std::unique_ptr<Desktop> desktop = x11_desktop();
    std::atomic<int> presses = 0;

    bool shows_in_front(const Program& program) {
        // Having the focus is not enough here, the window must be visible too. The pid is that of
        // the started program, so this form suits a program that opens its window itself.
        return comes([&] { auto front = desktop->front(); return front && front->pid == program.pid() && front->visible; });
    }
    // A game from play has to be looked for by title: the process that play returns is the shell,
    // while the window belongs to the python child.
    bool shows_in_front(std::string_view title) {
        return comes([&] { auto front = desktop->front(); return front && front->title == title; });
    }
    // A game behind a script. Its window answers its title bar with `closed`; 1: it stays.
    Process play(const TemporaryFolder& folder, const std::string& closed, const std::string& more = "",
                 const std::vector<std::string>& last_words = {}) {
        // The text in more runs before the closing handler is connected, so closed can call what
        // it defines, such as ask(). The callbacks are stored in kept because ctypes holds no
        // reference for GTK, which would otherwise call freed memory. The title changes last, so a
        // window called "Open sea" has its handler already.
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
        // A game may already be open under the same title. With one there, before is 1 and the
        // wait below ends only at two, so the older window can't be taken for the new one.
        const auto before = count("Open sea");
        // The word after the command becomes $0, here the python script, and last_words become
        // "$@", python's own arguments. Running python in the background keeps the shell alive as
        // its parent, and wait passes python's exit status on as the shell's.
        std::vector<std::string> words = {"-c", "python3 -c \"$0\" \"$@\" & wait $!", script};
        words.insert(words.end(), last_words.begin(), last_words.end());
        auto game = Process::start({"/bin/sh", words, folder.path}).value();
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
    // A copy, since the window is to be focused by its id later, when another one is in front. The
    // REQUIRE above makes it fit to dereference.
    const auto window = *screen.desktop->front();
    CHECK(window.title == "Harbour");
    CHECK(window.place.width == 400);
    CHECK(window.place.height == 300);
    CHECK_FALSE(window.minimised);

    auto second = std::make_optional(open_window("Open sea"));
    REQUIRE(screen.shows_in_front(*second));
    // The window that had the focus last is expected at the head of the list. The list can lag
    // behind the focus, hence the wait.
    CHECK(comes([&] { return screen.desktop->windows().at(0).title == "Open sea"; }));
    const auto gone = *screen.desktop->front();
    // Registered only when the second window is already in front, so that its opening isn't
    // counted and the first change has to come from the focus call below.
    screen.desktop->when_front_changes([&] { ++screen.changes; });
    screen.desktop->focus(window.id);
    CHECK(screen.shows_in_front(first));
    CHECK(comes([&] { return screen.changes > 0; }));
    // Ends the second program. Its id and pid were kept in gone, and looking them up must then
    // find nothing.
    second.reset();
    CHECK(comes([&] { return !screen.desktop->find(gone.id, gone.pid); }));
}

TEST_CASE("a game that is asked to end saves as when its window is closed, also behind a script or beside Wayland") {
    TemporaryFolder folder;
    // In Python write returns the number of characters, 7 here, which counts as true, so the part
    // after "and" runs and the main loop ends.
    const char* saves = "open('save', 'w').write('level 9') and gtk.gtk_main_quit()";
    // Some programs have a hidden window own the one that shows.
    const char* hidden_owner = R"(
owner = new_window()
gtk.gtk_widget_realize(owner)
gtk.gtk_window_set_transient_for(window, owner)
)";
    // Type hint 1 is a dialog to GDK. The hint has to be there before the window is shown, so the
    // window is hidden and shown again. The second window then makes the dialog an owner itself.
    const char* dialog_with_tools = R"(
gtk.gtk_widget_hide(window)
gtk.gtk_window_set_type_hint(window, 1)
gtk.gtk_widget_show(window)
tools = new_window()
gtk.gtk_window_set_transient_for(tools, window)
gtk.gtk_widget_show(tools)
)";
    constexpr const char* session = "XDG_SESSION_TYPE";
    // The last case repeats the first one with only the session type changed.
    for (const auto& [more, is_wayland] :
         {std::pair("", false), {hidden_owner, false}, {dialog_with_tools, false}, {"", true}}) {
        CAPTURE(more);
        CAPTURE(is_wayland);
        Screen screen;
        auto game = screen.play(folder, saves, more);
        // Set after the game has started, so the asking sees it and the game does not. It is taken
        // away again right after, before the next case starts.
        if (is_wayland) ::setenv(session, "wayland", true);
        CHECK(game.ask_to_end());
        CHECK(game.ask_to_end());                             // pressed twice
        ::unsetenv(session);
        CHECK(comes([&] { return game.has_ended(); }));
        // Zero means that python came to its own end after the main loop; games ended by force or
        // by a signal give 1 in the tests below.
        CHECK(game.exit_code() == 0);
        CHECK(text_in(folder / "save") == "level 9");
        // The cases share the folder, and a file left here would let the next case pass without
        // having saved.
        std::filesystem::remove(folder / "save");
    }
}

TEST_CASE("a game that stays, or asks inside its own window, comes to the front, and ends only by force") {
    Screen screen;
    TemporaryFolder folder;
    // Each closing adds one dot, so the file counts them. The write returns 1, which tells GTK
    // that the event is dealt with, and the window stays.
    auto game = screen.play(folder, "open('asked', 'a').write('.')");
    // Another closing would be an answer.
    for (int double_click = 0; double_click < 2; ++double_click) {
        // The new window takes the focus from the game, so the check below can only succeed if
        // asking brings the game forward. It closes at the end of each round.
        const Program launcher = open_window("Harbour");      // where the player stops the game
        REQUIRE(screen.shows_in_front(launcher));
        CHECK(game.ask_to_end());
        CHECK(game.ask_to_end());
        CHECK(screen.shows_in_front("Open sea"));
        CHECK(text_in(folder / "asked") == ".");
    }
    {
        // The four calls so far made one dot between them. With the clocks an hour ahead the same
        // call closes the window once more, and the file goes from "." to "..".
        const ClocksAhead later(1h);
        CHECK_FALSE(game.has_ended());
        CHECK(game.ask_to_end());
        CHECK(comes([&] { return text_in(folder / "asked") == ".."; }));
    }
    CHECK(game.stop());
    CHECK(comes([&] { return game.has_ended(); }));
    CHECK(game.exit_code() == 1);
}

TEST_CASE("a game's question is left to its player and comes to the front, however often the game is stopped") {
    Screen screen;
    TemporaryFolder folder;
    // Added after asking, this replaces its belongs; ask() looks the name up when it is called, so
    // the later one counts. The question then has no owner and is known only by its dialog hint.
    const std::string as_dialog = "belongs = lambda question: gtk.gtk_window_set_type_hint(question, 1)\n";
    struct Case { std::string more; std::vector<const char*> answers; };
    // In the first case "n" destroys the question and the game goes on, so the second round must
    // raise a new one, and "y" saves and quits. The script reads the key at byte 28 of the event,
    // where a 64-bit GdkEventKey has its keyval.
    for (auto& [more, answers] : {Case{asking, {"n", "y"}}, {asking + as_dialog, {"y"}}}) {
        auto game = screen.play(folder, "ask()", more);
        for (const char* answer : answers) {
            const Program launcher = open_window("Harbour");
            REQUIRE(screen.shows_in_front(launcher));
            CHECK(game.ask_to_end());
            // The second asking has to meet a question that is already open. It must neither raise
            // another nor close this one, which would leave the file "closed".
            REQUIRE(comes([&] { return screen.count("Save?") == 1; }));
            CHECK(game.ask_to_end());
            CHECK(screen.shows_in_front("Save?"));
            CHECK_FALSE(std::filesystem::exists(folder / "closed"));
            CHECK_FALSE(game.has_ended());
            // The keys go to whichever window has the focus, so the question must have come to the
            // front before.
            type({"key", answer});
            REQUIRE(comes([&] { return screen.count("Save?") == 0; }));
        }
        CHECK(comes([&] { return game.has_ended(); }));
        CHECK(text_in(folder / "save") == "level 9");
        std::filesystem::remove(folder / "save");
    }
}

TEST_CASE("a game whose window knows no closing gets a signal, but no other game in Wine's virtual desktop ends with it") {
    Screen screen;
    TemporaryFolder folder;
    // This handler would keep the window open if a closing were sent. The end of the game below
    // must therefore come from elsewhere.
    auto game = screen.play(folder, "1");
    const auto window = screen.desktop->windows().at(0).id;
    // The 12 is the length of the name, which xcb wants without a terminator.
    const auto asked = xcb_intern_atom(stays, false, 12, "WM_PROTOCOLS");
    const Answer<xcb_intern_atom_reply_t> protocols(xcb_intern_atom_reply(stays, asked, nullptr));
    // Without this property the window no longer announces that it understands a request to close.
    // The checked call waits for the server, so the property is gone before the game is asked; a
    // null error means success.
    const auto changed = xcb_delete_property_checked(stays, xcb_window_t(window), protocols->atom);
    REQUIRE_FALSE(Answer<xcb_generic_error_t>(xcb_request_check(stays, changed)));
    CHECK(game.ask_to_end());
    CHECK(comes([&] { return game.has_ended(); }));
    CHECK(game.exit_code() == 1);

    // No Wine is needed: the two words are merely arguments that python ignores, but they stand in
    // the command lines of the shell and of python. Such a game may be brought to the front and
    // must keep running until stop() is called.
    auto in_wine = screen.play(folder, "gtk.gtk_main_quit", "", {"explorer.exe", "/desktop"});
    const Program launcher = open_window("Harbour");
    REQUIRE(screen.shows_in_front(launcher));
    CHECK(in_wine.ask_to_end());
    CHECK(screen.shows_in_front("Open sea"));
    CHECK_FALSE(in_wine.has_ended());
    CHECK(in_wine.stop());
}

TEST_CASE("a preview ends with the launcher also while it asks its player something, and a stopped game goes on") {
    Screen screen;
    TemporaryFolder folder;
    Core core = app::load(folder.path).value();
    const auto play = [&](const char* name, launch::Launch::Kind kind) {
        auto process = screen.play(folder, "ask()", asking);
        // Taken before the process is moved into the core, as the test needs it to look for the
        // process afterwards.
        const ProgramId id = process.id();
        REQUIRE(launch::track(core, name, std::move(process), {.kind = kind}));
        return id;
    };
    const auto preview = play("kites", launch::Launch::Kind::preview), game = play("boats", launch::Launch::Kind::game);
    // The game is stopped first and its question stays unanswered. The session's end then raises
    // the preview's question as well, which makes two.
    REQUIRE(launch::stop_game(core, "boats"));
    std::atomic<bool> has_ended = false;
    // Ending the sessions blocks while the preview asks, so it runs on a thread of its own and the
    // test can look on. The flag and the core are declared earlier and so outlive the thread,
    // which joins when destroyed.
    const std::jthread end([&] { launch::end_sessions(core), has_ended = true; });
    CHECK(comes([&] { return screen.count("Save?") == 2; }));
    CHECK_FALSE(has_ended);
    // Eleven seconds further on, the waiting must be over and the preview ended without an answer,
    // while the stopped game is still found by its id and has to be cleared away by hand.
    const ClocksAhead later(11s);
    REQUIRE(comes([&] { return has_ended.load(); }));
    CHECK(comes([&] { return !is_running(preview); }));
    auto left = Process::find(game);
    REQUIRE(left);
    left->stop();
}

TEST_CASE("the launcher does not wait for a game that it leaves to its player") {
    Screen screen;
    TemporaryFolder folder;
    Core core = app::load(folder.path).value();
    // The handler returns 1, so this game stays open however it is closed, and waiting for its end
    // would take forever.
    REQUIRE(launch::track(core, "boats", screen.play(folder, "1"), {}));
    const ProgramId id = launch::running_game(core, "boats")->process.id();
    REQUIRE(launch::stop_game(core, "boats"));
    const auto begun = steady_now();
    launch::end_sessions(core);
    CHECK(steady_now() - begun < 3s);
    // Finding it proves that the quick return didn't come from the game having ended.
    auto left = Process::find(id);
    REQUIRE(left);
    left->stop();
}

TEST_CASE("a combination is heard once for each press, also while a game has the keyboard for itself") {
    Screen screen;
    std::vector<std::string> heard;                           // read after the presses only
    const auto listen_for = [&](const char* keys, Desktop::Use use) {
        // The callback outlives this call, so keys is captured by value; a reference to the
        // parameter would dangle. The name is stored before the atomic counter goes up, so whoever
        // has seen the count may read the list.
        return screen.desktop->listen_for(keys, use, [&, keys] { heard.emplace_back(keys), ++screen.presses; });
    };
    REQUIRE(listen_for("ctrl-shift-k", Desktop::Use::own));
    REQUIRE(listen_for("f12", Desktop::Use::shared));
    const Program other = open_window("Harbour");
    REQUIRE(screen.shows_in_front(other));

    // The modifiers are let go first.
    type({"key", "ctrl+shift+k"});
    CHECK(comes([&] { return screen.presses == 1; }));
    // Of these four only the last may count, taking presses from 1 to 2: a combination with a
    // modifier too few or too many, such as alt here, is a different one.
    type({"key", "k", "ctrl+k", "alt+ctrl+shift+k", "F12"});
    CHECK(comes([&] { return screen.presses == 2; }));

    // XGrabKeyboard returns 0 on success, so the loop tries until the grab holds. Only then does
    // the title change, so waiting for that title means waiting for the grab.
    const Program game = open_window("Jealous", R"(
from time import sleep
x = CDLL('libX11.so.6')
x.XOpenDisplay.restype = c_void_p
screen = c_void_p(x.XOpenDisplay(None))
while x.XGrabKeyboard(screen, x.XDefaultRootWindow(screen), 1, 1, 1, 0): sleep(.01)
x.XSync(screen, 0)
gtk.gtk_window_set_title(window, b'Has the keyboard')
)");
    REQUIRE(screen.shows_in_front("Has the keyboard"));
    type({"key", "ctrl+shift+k"});
    CHECK(comes([&] { return screen.presses == 3; }));

    screen.desktop->forget("ctrl-shift-k");
    // The forgotten combination must stay silent. The shared f12 is heard with shift held as well,
    // which makes the count 4, not 5.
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
        // Waits until setxkbmap has ended, so that no key is typed while the layout is still being
        // changed.
        Program change("setxkbmap", {layout});
        comes([&] { return change.process.has_ended(); });
    };
    REQUIRE(listen());
    xcb_client_message_event_t greeting = {.response_type = XCB_CLIENT_MESSAGE, .format = 32};       // of a panel, say
    // Sent to the root window with a wide event mask, so it also reaches clients that merely watch
    // the root. The listener must pass over it and still hear the key.
    greeting.window = xcb_setup_roots_iterator(xcb_get_setup(stays)).data->root;
    xcb_send_event(stays, false, greeting.window, 0xff'ffff, reinterpret_cast<const char*>(&greeting));
    xcb_flush(stays);
    type({"key", "ctrl+shift+k"});
    CHECK(comes([&] { return screen.presses == 1; }));

    // Given by the key's number, as the letter k can't be relied on under the Russian layout.
    const std::string key = "ctrl+shift+45";                  // it has no Latin letter now
    lay_out("ru");
    type({"key", key});
    CHECK(comes([&] { return screen.presses == 2; }));
    // The first registration was made under the old layout. This one is made under "ru", so
    // finding the key for "k" has to work there too.
    screen.desktop->forget("ctrl-shift-k");
    CHECK(listen());
    type({"key", key});
    CHECK(comes([&] { return screen.presses == 3; }));
    // The layout belongs to the whole display and would otherwise stay for the tests that follow.
    lay_out("us");
    CHECK(screen.desktop->is_available());
}

TEST_CASE("a combination belongs to one program") {
    const auto one = x11_desktop(), other = x11_desktop();
    REQUIRE(one->listen_for("alt-shift-k", Desktop::Use::own, [] {}));
    // Own is exclusive: a second claim is refused while the first one holds, though sharing the
    // same keys is still granted. Once both have let go, the other may own them.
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
    // The values follow the order of their mask bits: background first, then override-redirect,
    // which keeps the window manager from moving or framing the window.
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
        // Reading a window's pixels from the server also yields whatever covers it on the screen,
        // which is why the red square shows up in the game's image.
        const auto asked = xcb_get_image(x.get(), XCB_IMAGE_FORMAT_Z_PIXMAP, game, 0, 0, 100, 100, ~0u);
        const std::unique_ptr<xcb_get_image_reply_t, decltype(&std::free)> image(
            xcb_get_image_reply(x.get(), asked, nullptr), std::free);
        REQUIRE(image);
        const auto* pixels = reinterpret_cast<const std::uint32_t*>(xcb_get_image_data(image.get()));
        // The top byte of a pixel carries no colour and is masked off. The image has 100 times 100
        // pixels, hence 10'000.
        return std::count_if(pixels, pixels + 10'000, [&](std::uint32_t pixel) { return (pixel & 0xffffff) == colour; });
    };
    // The red square covers 30 times 30 pixels, so 10'000 less 900 are left.
    CHECK(comes([&] { return count(blue) == 9'100; }));

    const auto desktop = x11_desktop();
    auto whole = desktop->keep_whole(game);
    REQUIRE(whole);
    // The red must be gone at once, whereas the blue beneath it may take a moment to be painted,
    // so only that is awaited.
    CHECK(count(red) == 0);
    CHECK(comes([&] { return count(blue) == 10'000; }));
    // Giving up the handle ends the keeping, and the square covers its 900 pixels again.
    whole.reset();
    CHECK(comes([&] { return count(blue) == 9'100; }));
}
