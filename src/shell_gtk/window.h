#pragma once
#include "shell/shell.h"
#include "shell_gtk/held_input.h"
#include <webkit2/webkit2.h>

namespace shell {

// A window of the desktop with a page in it. Places and sizes are physical pixels.
class Window {
public:
    // `close` is what the player's wish to close it calls.
    Window(const WindowOptions& wanted, WebKitWebView* view, Listener& listener, HeldInput& input,
           std::function<void()> close);
    ~Window();
    Window(const Window&) = delete;

    WindowState state() const;
    void place(const Rectangle& place);                       // the corner of the frame, the size inside it
    void show();                                              // where it was hidden, or placed since
    void hide();
    void focus();
    void lie_over(std::uint64_t foreign);
    bool accept_clicks(bool on);                              // false when it is no floating window
    void set_ground(double opacity);
    bool lies_over_another() const { return under != 0; }
    std::uint64_t number() const;                             // by which other programs know it
    void minimise(bool on) { on ? gtk_window_iconify(frame) : gtk_window_deiconify(frame); }
    void maximise(bool on) { on ? gtk_window_maximize(frame) : gtk_window_unmaximize(frame); }
    void full_screen(bool on) { on ? gtk_window_fullscreen(frame) : gtk_window_unfullscreen(frame); }
    void drag(std::optional<GdkWindowEdge> edge = {});        // moves it, or sizes it, as long as the button is down
    void grip(std::optional<GdkWindowEdge> edge);             // the same of a floating one, by hand
    void toggle_inspector();

    const WindowOptions options;
    WebKitWebView* const view;
    GtkWindow* const frame;

private:
    void resize(int width, int height);
    void connect_signals();
    void forget_pointer();
    bool follow_pointer();
    void draw_floating(cairo_t* screen);
    void end_ground(int height);
    bool has_focus() const;

    Listener& listener;
    HeldInput& input;
    const std::function<void()> close;
    std::uint64_t under = 0;                                  // a window of another program
    GdkEvent* press = nullptr;                                // the page's last one
    std::optional<std::pair<int, int>> wanted_size;           // until the window manager has answered
    std::optional<std::pair<int, int>> hidden_at;
    bool accepts_clicks = false;
    double ground = 1;
    static constexpr int uncut = -1;
    int ground_height = uncut;                                // in physical pixels
    struct Grip { std::optional<GdkWindowEdge> edge; int x, y; GdkRectangle place; };
    Grip gripped = {};                                        // where the player took hold of it
};

std::optional<GdkWindowEdge> find_edge(std::string_view name);      // "NorthWest" and its like

}
