#pragma once
#include "platform/processes.h"
#include "shell_gtk/view.h"
#include <xcb/xcb.h>

// Other programs on the tests' screen.

// When its last program leaves, the screen starts anew and turns away whoever comes meanwhile. This one stays to the end.
inline xcb_connection_t* const stays = xcb_connect(nullptr, nullptr);

// Another program, which ends with this value.
struct Program {
    platform::Process process;
    Program(std::filesystem::path program, std::vector<std::string> arguments)
        : process(platform::Process::start({std::move(program), std::move(arguments), "/"}).value()) {}
    Program(Program&&) = default;
    ~Program() { process.stop(); }
    std::uint32_t pid() const { return process.id().pid; }
};

// A window manager. It brings no window to the front that was there before it, and does not start beside another.
inline Program manage_windows() {
    const std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)> x(xcb_connect(nullptr, nullptr), xcb_disconnect);
    const auto is_managed = [&] {
        const auto root = xcb_setup_roots_iterator(xcb_get_setup(x.get())).data->root;
        const std::unique_ptr<xcb_get_window_attributes_reply_t, decltype(&std::free)> state(
            xcb_get_window_attributes_reply(x.get(), xcb_get_window_attributes(x.get(), root), nullptr), std::free);
        return state && state->all_event_masks & XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT;
    };
    comes([&] { return !is_managed(); });                     // the last test's has ended
    Program manager("openbox", {});
    comes(is_managed);
    return manager;
}

// `more` runs once its window shows. Its program's words end with the last argument.
inline Program open_window(const std::string& title, const std::string& more = "", const std::string& last_word = "") {
    return {"python3", {"-c", R"(
from ctypes import CDLL, c_void_p
gtk = CDLL('libgtk-3.so.0')
gtk.gtk_window_new.restype = c_void_p
gtk.gtk_init(None, None)
window = c_void_p(gtk.gtk_window_new(0))
gtk.gtk_window_set_title(window, b')" + title + R"(')
gtk.gtk_window_set_default_size(window, 400, 300)
gtk.gtk_widget_show(window)
)" + more + "\ngtk.gtk_main()", last_word}};
}

inline void type(std::vector<std::string> words) {
    Program typing("xdotool", std::move(words));
    comes([&] { return typing.process.has_ended(); });
}
