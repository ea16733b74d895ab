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
    const auto root = xcb_setup_roots_iterator(xcb_get_setup(x.get())).data->root;
    const auto take = []<class T>(T* reply) { return std::unique_ptr<T, decltype(&std::free)>(reply, std::free); };
    const auto atom = [&](std::string_view name) {
        const auto asked = xcb_intern_atom(x.get(), false, std::uint16_t(name.size()), name.data());
        return take(xcb_intern_atom_reply(x.get(), asked, nullptr))->atom;
    };
    comes([&] {                                               // the last test's has ended
        const auto asked = xcb_get_window_attributes(x.get(), root);
        const auto state = take(xcb_get_window_attributes_reply(x.get(), asked, nullptr));
        return !(state->all_event_masks & XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT);
    });
    Program manager("openbox", {});

    // Until it tells how wide it would frame a window, it still looks for those that were there.
    xcb_client_message_event_t question = {};
    question.response_type = XCB_CLIENT_MESSAGE;
    question.format = 32;
    question.window = xcb_generate_id(x.get());
    question.type = atom("_NET_REQUEST_FRAME_EXTENTS");
    xcb_create_window(x.get(), XCB_COPY_FROM_PARENT, question.window, root, 0, 0, 1, 1, 0,
                      XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, 0, nullptr);
    const auto extents = atom("_NET_FRAME_EXTENTS");
    comes([&] {
        xcb_send_event(x.get(), false, root, XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT,
                       reinterpret_cast<const char*>(&question));
        const auto asked = xcb_get_property(x.get(), false, question.window, extents, XCB_ATOM_CARDINAL, 0, 4);
        return take(xcb_get_property_reply(x.get(), asked, nullptr))->value_len == 4;
    });
    return manager;
}

// For Python. `more` runs once its window shows.
inline std::string window_script(const std::string& title, const std::string& more = "") {
    return R"(
from ctypes import CDLL, c_void_p
gtk = CDLL('libgtk-3.so.0')
gtk.gtk_window_new.restype = c_void_p
gtk.gtk_init(None, None)
window = c_void_p(gtk.gtk_window_new(0))
gtk.gtk_window_set_title(window, b')" + title + R"(')
gtk.gtk_window_set_default_size(window, 400, 300)
gtk.gtk_widget_show(window)
)" + more + "\ngtk.gtk_main()";
}

// Its program's words end with the last argument.
inline Program open_window(const std::string& title, const std::string& more = "", const std::string& last_word = "") {
    return {"python3", {"-c", window_script(title, more), last_word}};
}

inline void type(std::vector<std::string> words) {
    Program typing("xdotool", std::move(words));
    comes([&] { return typing.process.has_ended(); });
}
