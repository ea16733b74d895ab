/*
 * Keeps a chosen title on a window of another process, which is found by its process number among
 * the windows below the root. Xlib's error handlers are replaced first, so that neither a vanished
 * window nor a lost screen ends this program. After that all work goes through `watch`: it empties
 * the event queue, looks for the window until one is found, and writes the title when the one
 * shown differs. A null `screen`, from the start or after a loss, turns the calls into no-ops.
 */
#include "platform/window_title.h"
#include "base/freed_by.h"
#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <memory>
#include <span>

namespace platform {
namespace {

Display* display_of(void* screen) { return static_cast<Display*>(screen); }

template <class T> using Answer = std::unique_ptr<T, FreedBy<XFree>>;

// A property's items; none when it is missing or of another type. A format of 32 bits comes as longs.
template <class Item>
std::pair<Answer<Item>, std::size_t> property(Display* display, Window window, const char* name, Atom type) {
    Atom found_type;
    int format;
    // Both start empty because Xlib writes nothing here when the request fails, as it does once
    // the window is gone.
    unsigned long count = 0, rest;
    unsigned char* items = nullptr;
    XGetWindowProperty(display, window, XInternAtom(display, name, False), 0, 4096, False, type, &found_type, &format,
                       &count, &rest, &items);
    return {Answer<Item>(reinterpret_cast<Item*>(items)), found_type == type ? count : 0};
}

bool is_shown_by(Display* display, Window window, std::uint32_t pid) {
    const auto [owner, count] = property<unsigned long>(display, window, "_NET_WM_PID", XA_CARDINAL);
    XWindowAttributes attributes;
    // The count is tested first, since without an item `owner` is null. Menus and tooltips usually
    // bypass the window manager and are passed over by the last test.
    return count == 1 && *owner == pid && XGetWindowAttributes(display, window, &attributes) &&
           attributes.map_state == IsViewable && !attributes.override_redirect;
}

// Window managers put a frame or two around it.
Window find_window(Display* display, Window parent, std::uint32_t pid, int depth = 3) {
    Window root, above, *below = nullptr;
    unsigned count = 0;
    // With a depth of 3 the children, grandchildren and great-grandchildren of the root are
    // searched; at 0 the server is not even asked.
    if (!depth || !XQueryTree(display, parent, &root, &above, &below, &count)) return 0;
    const Answer<Window> owner(below);
    for (const Window window : std::span(below, count)) {
        if (is_shown_by(display, window, pid)) return window;
        if (const Window found = find_window(display, window, pid, depth - 1)) return found;
    }
    return 0;
}

}

WindowTitle::WindowTitle(std::uint32_t pid) : screen(XOpenDisplay(nullptr)), pid(pid) {
    // When the player logs out, the screen may go first. Xlib would end this program, which has more to do.
    const auto lost = [](Display*, void* self) { static_cast<WindowTitle*>(self)->screen = nullptr; };
    // This handler may return, as Xlib then calls the exit handler of the display, which is
    // replaced below because the default one ends the process.
    XSetIOErrorHandler([](Display*) { return 0; });
    if (screen) XSetIOErrorExitHandler(display_of(screen), lost, this);
    XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });               // the window may be gone at any moment
}
WindowTitle::~WindowTitle() { if (screen) XCloseDisplay(display_of(screen)); }

int WindowTitle::descriptor() const { return screen ? ConnectionNumber(display_of(screen)) : -1; }
bool WindowTitle::awaits_window() const { return screen && !window; }

void WindowTitle::set(std::string text) {
    title = std::move(text);
    watch();
}

void WindowTitle::watch() {
    Display* const display = display_of(screen);
    if (!display) return;
    do {
        for (XEvent event; XPending(display);) XNextEvent(display, &event);
        // Changes are asked for before the title is read below, so none can slip in between
        // unnoticed.
        if (!window && (window = find_window(display, DefaultRootWindow(display), pid)))
            XSelectInput(display, window, PropertyChangeMask);
        if (!window || title.empty()) return;
        const Atom text = XInternAtom(display, "UTF8_STRING", False);
        const auto [shown, length] = property<char>(display, window, "_NET_WM_NAME", text);
        // Our own write is reported as a change too. Writing only when the titles differ lets the
        // next pass end the loop.
        if (std::string_view(shown.get(), length) != title)
            XChangeProperty(display, window, XInternAtom(display, "_NET_WM_NAME", False), text, 8, PropModeReplace,
                            reinterpret_cast<const unsigned char*>(title.data()), int(title.size()));
    } while (XPending(display));                              // read already: the descriptor tells no more of it
}

}
