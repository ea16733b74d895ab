/*
 * Opens a connection to the X server, answers small questions over it and runs the thread that
 * hears its events. `top` stays 0 when there is no usable server, and `has` and `hear` then report
 * false. An invisible window of our own, the bell, exists so that the destructor can wake the
 * thread.
 */
#include "platform/x11_connection.h"
#include <xcb/xinput.h>

namespace platform {

X11Connection::X11Connection(Sessions sessions) {
    const char* session = std::getenv("XDG_SESSION_TYPE");
    const bool is_wayland = session && std::string_view(session) == "wayland";
    // Leaving here keeps `top` at 0, which marks the connection as unusable although it is still
    // disconnected at the end.
    if (xcb_connection_has_error(x) || (is_wayland && sessions == Sessions::x11)) return;
    top = xcb_setup_roots_iterator(xcb_get_setup(x)).data->root;
    bell = xcb_generate_id(x);
    xcb_create_window(x, 0, bell, top, 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY, 0, 0, nullptr);
}

X11Connection::~X11Connection() {
    // The thread may be blocked waiting for an event, so it is sent one. It must have stopped
    // before the disconnect, which frees what it waits on.
    if (is_heard()) {
        const xcb_client_message_event_t end = {.response_type = XCB_CLIENT_MESSAGE, .format = 32, .window = bell};
        xcb_send_event(x, false, bell, 0, reinterpret_cast<const char*>(&end));
        xcb_flush(x);
    }
    listener.stop();
    xcb_disconnect(x);
}

bool X11Connection::has(xcb_extension_t& extension) const {
    const auto* known = top ? xcb_get_extension_data(x, &extension) : nullptr;
    return known && known->present;
}

bool X11Connection::has_input() const {
    if (!has(xcb_input_id)) return false;
    const auto asked = xcb_input_xi_query_version(x, 2, 2);   // earlier ones are silent then
    return Answer<xcb_input_xi_query_version_reply_t>(xcb_input_xi_query_version_reply(x, asked, nullptr)) != nullptr;
}

xcb_atom_t X11Connection::atom(std::string_view name) const {
    const auto asked = xcb_intern_atom(x, false, std::uint16_t(name.size()), name.data());
    const Answer<xcb_intern_atom_reply_t> answer(xcb_intern_atom_reply(x, asked, nullptr));
    return answer ? answer->atom : xcb_atom_t(XCB_ATOM_NONE);
}

bool X11Connection::hear(std::string thread, std::function<void(const xcb_generic_event_t&)> event) {
    return top && listener.keep(std::move(thread), [this, event = std::move(event)](std::stop_token) {
        // The wait yields null once the connection is broken, which ends the loop as well.
        while (const Answer<xcb_generic_event_t> next{xcb_wait_for_event(x)}) {
            // Any program may send messages, to the root window say.
            const bool is_message = (next->response_type & 0x7f) == XCB_CLIENT_MESSAGE;
            if (!is_message) event(*next);
            else if (reinterpret_cast<const xcb_client_message_event_t&>(*next).window == bell) return;
        }
    }, std::chrono::milliseconds(100));
}

}
