#pragma once
#include "platform/x11_connection.h"
#include <map>
#include <optional>
#include <set>
#include <vector>
#include <xcb/xinput.h>

namespace platform {

// The keyboards and mice themselves, for when a game has the keys or the pointer for itself. The server gives it
// nothing of a device that is held here, and gives all devices back when this goes, or the process ends.
class HeldDevices {
public:
    HeldDevices() = default;
    ~HeldDevices();                                           // has given them back when it returns
    HeldDevices(const HeldDevices&) = delete;

    enum class Kind : std::uint8_t { keyboard, mouse };
    struct Event {
        Kind kind = Kind::mouse;
        bool is_pressed = false, is_released = false;         // neither: the mouse was moved
        std::uint32_t code = 0;                               // of the key or the button
        std::uint32_t time = 0;
        int x = 0, y = 0;                                     // on the screen, of a mouse
        std::uint32_t held = 0;                               // modifiers and buttons, as the server counts them
        std::uint8_t layout = 0;                              // of the keyboard
    };

    // Mice begin at this place. One that another program holds by itself stays out.
    void hold(Kind kind, int x = 0, int y = 0);
    // Holds no keyboard yet, but the next key comes here, with all that follow until none is down. Whoever wants the
    // keyboard meanwhile gets it.
    void await_key();
    bool holds(Kind kind) const;
    void cut_off() const;                                     // for good; any thread may ask for it
    bool is_any_down() const { return !down.empty(); }

    int descriptor() const { return xcb_get_file_descriptor(x); }             // to wait for events
    std::optional<Event> next();                              // nothing when all have been read

private:
    std::vector<xcb_input_device_id_t> find(xcb_input_device_type_t type);
    std::optional<Event> read(const xcb_input_button_press_event_t& event);

    std::map<xcb_input_device_id_t, Kind> held;
    std::set<std::pair<xcb_input_device_id_t, std::uint32_t>> down;           // keys and buttons
    std::uint32_t modifiers = 0;                              // of the last key
    X11Connection x;
};

}
