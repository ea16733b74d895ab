#include "platform/closing.h"
#include "platform/desktop.h"
#include "platform/x11_connection.h"
#include <algorithm>
#include <span>

namespace platform {
namespace {

class Closing {
public:
    bool ask(xcb_window_t window) {
        if (!listens(window)) return false;
        xcb_client_message_event_t wish = {.response_type = XCB_CLIENT_MESSAGE, .format = 32};
        wish.window = window;
        wish.type = protocols;
        wish.data.data32[0] = close;
        const auto* told = reinterpret_cast<const char*>(&wish);
        // Its answer is awaited: what the server has not read when the connection ends can be lost.
        const auto sent = xcb_send_event_checked(x, false, window, XCB_EVENT_MASK_NO_EVENT, told);
        return !Answer<xcb_generic_error_t>(xcb_request_check(x, sent));
    }

private:
    // The connection of one that does not would be cut off.
    bool listens(xcb_window_t window) {
        const auto asked = xcb_get_property(x, false, window, protocols, XCB_ATOM_ATOM, 0, 64);
        const Answer<xcb_get_property_reply_t> answer(xcb_get_property_reply(x, asked, nullptr));
        if (!answer || answer->format != 32) return false;
        const auto* first = static_cast<const xcb_atom_t*>(xcb_get_property_value(answer.get()));
        return std::ranges::count(std::span(first, answer->value_len), close) > 0;
    }

    X11Connection x;
    const xcb_atom_t protocols = x.atom("WM_PROTOCOLS"), close = x.atom("WM_DELETE_WINDOW");
};

}

bool ask_windows_to_close(const std::function<bool(std::uint32_t pid)>& is_meant) {
    const auto windows = x11_desktop()->windows();            // none without a screen
    if (windows.empty()) return false;
    Closing closing;
    const auto ask = [&](bool owned) {
        return std::ranges::count_if(windows, [&](const ForeignWindow& window) {
            return window.is_owned == owned && is_meant(window.pid) && closing.ask(xcb_window_t(window.id));
        }) > 0;
    };
    return ask(false) || ask(true);                           // some programs have a hidden window own the one that shows
}

}
