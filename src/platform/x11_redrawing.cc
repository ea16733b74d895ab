/*
 * Shows a redrawn copy of a game's window in a window of its own, laid right over the game and
 * open to no input. After `open` has succeeded, the caller asks `has_news`, which reads the
 * waiting X events and tells whether `draw` is due. `draw` names the game's offscreen pixmap,
 * binds it as an OpenGL texture, lets the painter draw it and swaps buffers. The pixmap is kept
 * from one drawing to the next until the game's window changes; `picture` being 0 means that a new
 * one must be taken.
 */
#include "platform/x11_redrawing.h"
#include "base/freed_by.h"
#include "base/rectangle.h"
#include "platform/painter.h"
#include <X11/Xatom.h>
#include <X11/Xutil.h>
#include <X11/extensions/Xcomposite.h>
#include <X11/extensions/Xdamage.h>
#include <epoxy/glx.h>
#include <span>

namespace platform {
namespace {

using images::Size;

template <class T> using Freed = std::unique_ptr<T, FreedBy<XFree>>;

// The window can be gone at any moment: then calls fail quietly, and what they answer tells it.
class X11Redrawing final : public Redrawing {
public:
    X11Redrawing(::Window game, std::shared_ptr<void> whole) : game(game), whole(std::move(whole)) {}
    ~X11Redrawing() override;
    Result<> open(bool in_step);

    int descriptor() const override { return ConnectionNumber(x); }
    bool has_news() override;
    std::optional<Sizes> draw(const images::Look& look) override;
    void hide() override;

private:
    void choose_configurations(int depth);
    void make_window();
    void heard(const XEvent& event);
    bool take_picture();
    void drop_picture();
    ::Window frame_of_game();
    bool lies_right_above(::Window frame);
    void follow_game();

    const ::Window game;
    // Never read here. Members go after the destructor's body, so it is let go once the connection
    // is closed.
    const std::shared_ptr<void> whole;
    Display* const x = XOpenDisplay(nullptr);
    // Must stay below `x`: members are initialised in the order of their declaration. It is 0 if
    // the display could not be opened, which `open` then reports.
    const ::Window root = x ? DefaultRootWindow(x) : 0;
    int damage_event = 0;
    Damage damage = 0;
    GLXFBConfig of_window = nullptr, of_picture = nullptr;
    int first_row_is_upper = 1;                               // of the pictures
    GLXContext context = nullptr;
    std::optional<Painter> painter;
    ::Window window = 0, frame = 0;                           // ours, and what the window manager put around the game's
    Rectangle place;                                          // of our window
    Pixmap pixmap = 0;
    GLXPixmap picture = 0;                                    // the same, as OpenGL knows it
    Size size;                                                // that it has
    // `is_new` begins as true, so that the first drawing does not wait for the game to change
    // something.
    bool is_shown = false, is_new = true;
};

// Also runs after an `open` that failed halfway, so each part may be missing. The painter goes
// while its context is still current, and the context is made no longer current before it is
// destroyed.
X11Redrawing::~X11Redrawing() {
    if (!x) return;
    drop_picture();
    painter.reset();
    if (context) {
        glXMakeContextCurrent(x, 0, 0, nullptr);
        glXDestroyContext(x, context);
    }
    XCloseDisplay(x);                                         // the rest goes with it
}

// Finds one configuration for our window, with the screen's depth, and one for the game's pixmap,
// with the game's depth. The two can differ: a game's window of depth 32 on a screen of depth 24
// needs a visual of 32 for its picture only. What finds no match stays null, and `open` fails on
// it.
void X11Redrawing::choose_configurations(int depth) {
    const int for_window[] = {GLX_DRAWABLE_TYPE, GLX_WINDOW_BIT, GLX_RENDER_TYPE, GLX_RGBA_BIT, GLX_DOUBLEBUFFER, True,
                              GLX_RED_SIZE, 8, GLX_GREEN_SIZE, 8, GLX_BLUE_SIZE, 8, GLX_ALPHA_SIZE, 0, None};
    const int for_picture[] = {GLX_DRAWABLE_TYPE, GLX_PIXMAP_BIT, GLX_BIND_TO_TEXTURE_RGB_EXT, True, None};
    const auto choose = [&](const int* wanted, int wanted_depth) -> GLXFBConfig {
        int count = 0;
        const Freed<GLXFBConfig> all(glXChooseFBConfig(x, DefaultScreen(x), wanted, &count));
        for (const GLXFBConfig one : std::span(all.get(), std::size_t(count))) {
            const Freed<XVisualInfo> visual(glXGetVisualFromFBConfig(x, one));
            if (visual && visual->depth == wanted_depth) return one;
        }
        return nullptr;
    };
    of_window = choose(for_window, DefaultDepth(x, DefaultScreen(x)));
    of_picture = choose(for_picture, depth);
    if (of_picture) glXGetFBConfigAttrib(x, of_picture, GLX_Y_INVERTED_EXT, &first_row_is_upper);
}

void X11Redrawing::make_window() {
    const Freed<XVisualInfo> visual(glXGetVisualFromFBConfig(x, of_window));
    XSetWindowAttributes attributes = {};
    // Window managers leave such a window alone: it gets no frame, and `follow_game` alone decides
    // where it lies.
    attributes.override_redirect = True;
    // A window whose visual is not its parent's needs a colormap of that visual, and a border
    // pixel too, or the server refuses to create it.
    attributes.colormap = XCreateColormap(x, root, visual->visual, AllocNone);
    attributes.event_mask = ExposureMask;                     // what lay over it went: that part is to be drawn again
    window = XCreateWindow(x, root, 0, 0, 16, 16, 0, visual->depth, InputOutput, visual->visual,
                           CWOverrideRedirect | CWColormap | CWBorderPixel | CWEventMask, &attributes);
    XStoreName(x, window, "Tolvu Neural Upscaler");
    // Xlib reads properties of format 32 as an array of `long`, even where that has 64 bits, so a
    // 32-bit type would be wrong here.
    const long extents[] = {0, 0, 0, 0};                      // of its own shadow: compositors cast none around the game
    XChangeProperty(x, window, XInternAtom(x, "_GTK_FRAME_EXTENTS", False), XA_CARDINAL, 32, PropModeReplace,
                    reinterpret_cast<const unsigned char*>(extents), int(std::size(extents)));
    // With an empty input region, clicks and pointer movements go through our window to the game
    // beneath.
    const XserverRegion nowhere = XFixesCreateRegion(x, nullptr, 0);
    XFixesSetWindowShapeRegion(x, window, 2 /* ShapeInput */, 0, 0, nowhere);
    XFixesDestroyRegion(x, nowhere);
}

// The context must be current before the painter prepares itself. It is current for the calling
// thread only, so `draw` has to be called on that same thread.
Result<> X11Redrawing::open(bool in_step) {
    int errors = 0;
    XWindowAttributes state = {};
    if (!x || !XDamageQueryExtension(x, &damage_event, &errors))
        return fail("Could not initialize Direct3D 11 GPU device: the screen's server does not support it.");
    if (!XGetWindowAttributes(x, game, &state)) return fail("Target browser or game window is no longer valid.");
    choose_configurations(state.depth);
    if (of_window && of_picture) context = glXCreateNewContext(x, of_window, GLX_RGBA_TYPE, nullptr, True);
    if (!context) return fail("Direct3D 11 device unavailable.");
    make_window();
    if (!glXMakeContextCurrent(x, window, window, context)) return fail("Direct3D 11 immediate context unavailable.");
    TRY(painter.emplace().prepare());
    // Drivers without it draw by the processor, and never wait for the screen.
    if (epoxy_has_glx_extension(x, DefaultScreen(x), "GLX_EXT_swap_control")) glXSwapIntervalEXT(x, window, in_step);
    XSelectInput(x, game, StructureNotifyMask);
    // Tells once when the damage stops being empty, then stays silent until `draw` subtracts it. A
    // hundred changes between two drawings thus make one event.
    damage = XDamageCreate(x, game, XDamageReportNonEmpty);
    return {};
}

// ---- what the game's window shows

bool X11Redrawing::take_picture() {
    XWindowAttributes state = {};
    // Only a viewable window has a pixmap that can be named.
    if (!XGetWindowAttributes(x, game, &state) || state.map_state != IsViewable) return false;
    const int of_texture[] = {GLX_TEXTURE_TARGET_EXT, GLX_TEXTURE_2D_EXT, GLX_TEXTURE_FORMAT_EXT,
                              GLX_TEXTURE_FORMAT_RGB_EXT, None};
    pixmap = XCompositeNameWindowPixmap(x, game);
    // The game may have changed its size meanwhile: the picture's own counts.
    ::Window top = 0;
    int left = 0, upper = 0;
    unsigned width = 0, height = 0, border = 0, depth = 0;
    // Naming the pixmap gives a number without waiting for the server, so this is the first call
    // to show whether it exists. If not, the number is forgotten, lest `drop_picture` free it.
    if (!XGetGeometry(x, pixmap, &top, &left, &upper, &width, &height, &border, &depth)) return pixmap = 0, false;
    size = {width, height};
    picture = glXCreatePixmap(x, of_picture, pixmap, of_texture);
    return true;
}

// The GLX pixmap goes before the X pixmap it was made from. Both are set to 0, so a second call
// does nothing.
void X11Redrawing::drop_picture() {
    if (picture) glXDestroyPixmap(x, std::exchange(picture, 0));
    if (pixmap) XFreePixmap(x, std::exchange(pixmap, 0));
}

// Takes what has arrived without waiting for more. The answer stays true until a drawing succeeds,
// however often it is asked.
bool X11Redrawing::has_news() {
    while (XPending(x)) {
        XEvent event;
        XNextEvent(x, &event);
        heard(event);
    }
    return is_new;
}

void X11Redrawing::heard(const XEvent& event) {
    if (event.type == damage_event + XDamageNotify || event.type == Expose) return void(is_new = true);
    const bool is_game = event.xany.window == game;
    // A mere move keeps the picture: a game of 1280 by 720 going from x 0 to x 100 still has the
    // same size, and only our window follows. Anything else told of the game's window, such as
    // mapping or a new size, drops it.
    const bool has_size = event.type == ConfigureNotify &&
                          Size{unsigned(event.xconfigure.width), unsigned(event.xconfigure.height)} == size;
    if (is_game && !has_size) drop_picture(), is_new = true;  // it has another one after each change of these
    if (is_shown) follow_game();
}

// ---- where ours lies

::Window X11Redrawing::frame_of_game() {
    // Climbs from the game to the ancestor that is a child of the root. Without a frame that is
    // the game itself; 0 means that a window on the way is gone.
    for (::Window child = game;;) {
        ::Window top = 0, parent = 0, *children = nullptr;
        unsigned count = 0;
        if (!XQueryTree(x, child, &top, &parent, &children, &count)) return 0;
        const Freed<::Window> list(children);
        if (parent == root || !parent) return child;
        child = parent;
    }
}

bool X11Redrawing::lies_right_above(::Window below) {
    ::Window top = 0, parent = 0, *children = nullptr;
    unsigned count = 0;
    if (!XQueryTree(x, root, &top, &parent, &children, &count)) return false;
    const Freed<::Window> list(children);
    // The server lists children from the lowest to the topmost. With {other, frame, ours} the
    // frame is at 1 and ours at 2, so the answer is true. Writing `i + 1 < count` also holds for
    // an empty list, where `count - 1` would wrap around.
    for (unsigned i = 0; i + 1 < count; ++i) if (children[i] == below) return children[i + 1] == window;
    return false;
}

// Window managers raise the game's frame when it gets the focus, and when it fills the screen. Ours lies right above it
// then, not above everything: that would cover notes, menus and dialogs.
void X11Redrawing::follow_game() {
    const ::Window around = frame_of_game();
    // Raising or moving the game is often done to its frame, so that is listened to as well. The
    // game itself was selected in `open`.
    if (around != frame && around != game) XSelectInput(x, around, StructureNotifyMask);
    frame = around;
    ::Window child = 0;
    Rectangle wanted = {0, 0, int(size.width), int(size.height)};
    // The game's own position is relative to its parent, so its corner is translated to the root,
    // where our window lies.
    XTranslateCoordinates(x, game, root, 0, 0, &wanted.x, &wanted.y, &child);
    const bool is_right = lies_right_above(frame);
    if (!frame || (is_right && wanted == place)) return;
    const Rectangle before = std::exchange(place, wanted);
    XWindowChanges change = {wanted.x, wanted.y, wanted.width, wanted.height, 0, frame, Above};
    // The sibling must have the same parent as our window, which is why it is the frame and not
    // the game. If the order is right already, only place and size are sent.
    XConfigureWindow(x, window, CWX | CWY | CWWidth | CWHeight | (is_right ? 0 : CWSibling | CWStackMode), &change);
    // Drivers look at a window's size when they have shown a picture.
    if (before.width != wanted.width || before.height != wanted.height) glXSwapBuffers(x, window);
}

std::optional<Redrawing::Sizes> X11Redrawing::draw(const images::Look& look) {
    // Asked before `take_picture` and the mapping below change both answers.
    const bool is_other = !picture || !is_shown;
    // `is_new` is left true here, so `has_news` goes on asking for a drawing until the game can be
    // seen again.
    if (!picture && !take_picture()) return hide(), std::nullopt;
    // Comes before the mapping, so that our window first appears in its right place.
    if (is_other) follow_game();
    if (!std::exchange(is_shown, true)) XMapWindow(x, window);
    // Must precede the binding: what the game changes from here on makes a new event. Subtracted
    // after the drawing, such a change would be lost.
    XDamageSubtract(x, damage, 0, 0);
    is_new = false;
    glBindTexture(GL_TEXTURE_2D, painter->picture());
    glXBindTexImageEXT(x, picture, GLX_FRONT_LEFT_EXT, nullptr);
    painter->draw(size, !first_row_is_upper, look);
    glXSwapBuffers(x, window);
    // The painter may have bound another texture meanwhile, and the release works on the one that
    // is bound.
    glBindTexture(GL_TEXTURE_2D, painter->picture());
    glXReleaseTexImageEXT(x, picture, GLX_FRONT_LEFT_EXT);
    return Sizes{size, size};
}

// Keeps the picture for later. The flush is needed because no other request may follow to carry
// the unmapping to the server.
void X11Redrawing::hide() {
    if (!std::exchange(is_shown, false)) return;
    XUnmapWindow(x, window);
    XFlush(x);
}

}

Result<std::unique_ptr<Redrawing>> redraw_x11_window(std::uint64_t window, std::shared_ptr<void> whole, bool in_step) {
    auto redrawing = std::make_unique<X11Redrawing>(::Window(window), std::move(whole));
    TRY(redrawing->open(in_step));
    return redrawing;
}

}
