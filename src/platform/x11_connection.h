#pragma once
#include "base/freed_by.h"
#include "base/workers.h"
#include "platform/desktop.h"
#include <cstdlib>
#include <memory>
#include <string_view>
#include <xcb/xcb.h>

namespace platform {

template <class T> using Answer = std::unique_ptr<T, FreedBy<std::free>>;

// A connection to the server of the screen. Any thread may ask by it.
class X11Connection {
public:
    explicit X11Connection(Sessions sessions = Sessions::x11);
    ~X11Connection();
    X11Connection(const X11Connection&) = delete;
    operator xcb_connection_t*() const { return x; }
    xcb_window_t root() const { return top; }
    // A request of an extension that the server lacks would end the connection.
    bool has(xcb_extension_t& extension) const;
    // The one that tells of keyboards and mice, and of keys even while another program has them for itself.
    bool has_input() const;
    xcb_atom_t atom(std::string_view name) const;             // the server's number for a name

    // Calls `event` with what the server tells, on a thread of its own. False where programs hear nothing of each other.
    bool hear(std::string thread, std::function<void(const xcb_generic_event_t&)> event);
    bool is_heard() const { return listener.running(); }

private:
    xcb_connection_t* const x = xcb_connect(nullptr, nullptr);
    xcb_window_t top = 0, bell = 0;                           // the bell takes the message that ends the thread
    Worker listener;
};

}
