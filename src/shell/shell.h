#pragma once
#include "base/result.h"
#include "platform/desktop.h"
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

// The windows, their pages and what else the desktop gives a program that has a face. One body draws (gtk), the other
// keeps records and lets a test play the player (headless).
namespace shell {

using ::Rectangle;
struct Monitor { Rectangle area, work; double scale = 1; bool primary = false; };       // physical pixels

struct WindowOptions {
    std::string label;
    std::string title;
    std::string page = "/index.html";
    bool has_places = false;                                  // the page's address goes on behind "#"
    int width = 800, height = 600, least_width = 0, least_height = 0;
    bool visible = true, decorated = true, resizable = true;
    bool above_others = false, in_task_bar = true, takes_focus = true;
    bool lies_over_others = false;                            // for `lie_over`: not all window managers lift others
    // Above everything, and with all keys and mice as long as it shows. The game below keeps the focus and hears nothing.
    bool holds_input = false;
    // Above everything, also a game that fills the screen. It never has the keyboard, and clicks go to what lies below
    // until `accept_clicks`.
    bool floating = false;
    std::uint32_t background = 0x0d0d0f;                      // behind the page, red first
};

struct WindowState {
    std::string label, page, title;
    bool visible = false, focused = false, minimised = false, maximised = false, full_screen = false;
    Rectangle place;
    bool decorated = true, resizable = true, above_others = false;
    bool holds_input = false;
    std::optional<bool> accepts_clicks = {};                  // told of floating windows only
};

struct Filter { std::string name; std::vector<std::string> extensions; };               // extensions without a dot
struct FileDialog {
    enum class Kind : std::uint8_t { open_file, open_folder, save_file } kind = Kind::open_file;
    std::string title;
    std::vector<Filter> filters = {};
    std::string file_name = {};                               // proposed when saving
    std::optional<std::filesystem::path> folder = {};
    std::string window = "main";
    std::string not_local = "Choose a local file.";           // said to places that are none of this computer
    bool may_replace = true;                                  // else another name is asked for in place of a taken one
};

// What a page asked. Answer it exactly once, from any thread.
struct Reply { std::string content; bool bytes = false; };    // JSON text, or bytes as they are
struct Call {
    std::string window;
    std::string command;
    std::string arguments;                                    // JSON text
    std::function<void(Result<Reply>)> answer;
};

// A request for an address of one of the program's own media schemes. In the pages' own scheme it starts with the path.
struct MediaRequest {
    std::string window, method, address;
    std::map<std::string, std::string> headers;               // names in lower case
    std::stop_token stop = {};                                // nobody waits for the answer any more
};
struct MediaAnswer { int status = 200; std::map<std::string, std::string> headers; std::string body; };
using MediaHandler = std::function<void(const MediaRequest&, std::function<void(MediaAnswer)> answer)>;

struct TrayClick { enum class Button : std::uint8_t { left, right } button; int x, y; };

// What the program does about what happens. Called on the window thread, so nothing here may wait.
class Listener {
public:
    virtual ~Listener() = default;
    virtual void called(Call call) = 0;                       // a command of the program's own
    virtual bool may_close(const std::string& /*window*/) { return true; }
    virtual void destroyed(const std::string& /*window*/) {}
    virtual void focused(const std::string& /*window*/, bool /*has_focus*/) {}
    virtual void placed(const WindowState&) {}                // moved or sized, by whomever
    virtual void tray_clicked(TrayClick) {}
    virtual void exiting() {}                                 // the last call, before the loop ends
    virtual void screen_lost() {}                             // the process ends as soon as this returns
};

// Every operation may be called from any thread; those that answer something wait for the window thread.
// The window thread itself never waits for another.
class Shell {
public:
    virtual ~Shell() = default;

    virtual void listen(Listener& listener) = 0;              // before `run`
    virtual void serve(std::string scheme, MediaHandler handler) = 0;      // or a folder beside the pages; before `run`
    virtual int run() = 0;                                    // the window thread's loop, until `quit`
    virtual void quit(int code = 0) = 0;
    virtual void say_last(const std::string& /*text*/) {}     // in place of `run`: waits until the player has read it
    virtual void post(std::function<void()> job) = 0;         // runs it on the window thread

    virtual Result<> open_window(const WindowOptions& options) = 0;
    virtual void prepare_window(const WindowOptions& /*options*/) {}        // it opens soon: its page may begin already
    virtual std::vector<WindowState> windows() = 0;
    std::optional<WindowState> window(std::string_view label) {
        for (auto& window : windows()) if (window.label == label) return window;
        return std::nullopt;
    }
    virtual void show(const std::string& window) = 0;         // un-minimised where it was, but not brought to the front
    virtual void hide(const std::string& window) = 0;
    virtual void focus(const std::string& window) = 0;        // and to the front
    virtual void close(const std::string& window) = 0;        // asks the listener, as the player's click would
    virtual void destroy(const std::string& window) = 0;      // asks nobody
    virtual void place(const std::string& window, const Rectangle& place) = 0;
    virtual void minimise(const std::string& window, bool on) = 0;
    virtual void maximise(const std::string& window, bool on) = 0;
    virtual void full_screen(const std::string& window, bool on) = 0;
    virtual void drag(const std::string& window) = 0;         // follows the pressed button
    virtual void drag_edge(const std::string& window, std::string_view edge) = 0;       // "NorthWest" and its like
    virtual void keep_above(const std::string& window, bool on) = 0;        // all others
    // Directly above a window of another program, also while that fills the screen. `focus` then takes the focus from
    // whoever has it. 0 ends it.
    virtual void lie_over(const std::string& window, std::uint64_t foreign) = 0;
    // Of a floating window: then the player can move it too. False when there is no such window.
    virtual bool accept_clicks(const std::string& window, bool on) = 0;
    // Of a floating window: how much of its background covers what lies below, of 1. What stands on it stays as it is,
    // and below that it ends, unless it accepts clicks.
    virtual void set_ground(const std::string& window, double opacity) = 0;
    virtual void set_title(const std::string& window, std::string title) = 0;
    virtual void toggle_inspector(const std::string& /*window*/) {}         // the developer tools of its page
    virtual std::vector<Monitor> monitors() = 0;
    std::optional<Monitor> monitor_at(double x, double y);
    std::optional<Monitor> primary_monitor();
    virtual std::optional<std::pair<int, int>> cursor() = 0;  // nothing where it cannot be told

    virtual platform::Desktop& desktop() = 0;                 // the other programs on it

    // To every page, or to the pages of one window. The payload is JSON text.
    virtual void emit(std::string_view event, std::string_view payload = "null", std::optional<std::string_view> window = {}) = 0;

    // Waits for the player; nothing when they cancelled. Never on the window thread.
    Result<std::optional<std::filesystem::path>> pick(const FileDialog& dialog) {
        auto chosen = ask_for_path(dialog);
        if (chosen && !chosen->is_absolute()) return fail(dialog.not_local);
        return chosen;
    }
    // Hands a link, a file or a folder to the desktop. False when it could not.
    virtual bool open(const std::string& link_or_path) = 0;

    // The icon is there whenever the desktop has a place for it, which may come and go.
    virtual void show_tray(std::string tooltip) = 0;
    virtual bool has_tray() = 0;

protected:
    virtual std::optional<std::filesystem::path> ask_for_path(const FileDialog& dialog) = 0;
};

}
